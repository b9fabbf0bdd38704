/*
 * Turns tracking frames of one hand into joints in a base space that the application chooses, at
 * the time it asks for. LocateHandJoints takes the two frames around that time, TransformHand
 * places each through the head-mounted tracker, and Interpolate and Filter make one hand of them.
 * CopyPose then derives a single pose and its velocity from such a hand, so it is called with the
 * result for the same space and time. Placed frames are kept by time in a history for each base
 * space, behind the provider's mutex. HandProviders shares one provider for each session and hand
 * under a lock of its own.
 */
#include "hand-tracking/HandProvider.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "common/Config.h"
#include "common/Logging.h"
#include "common/Names.h"
#include "common/PlatformContext.h"
#include "geometry/PackedVectors.h"

namespace Zorvalith::OpenXR {
namespace {

constexpr XrDuration kMillisecond = 1'000'000;
// How far past the newer frame a hand may be predicted. A request 151 ms after it gets no hand.
constexpr XrDuration kLongestPrediction = 150 * kMillisecond;
// Must stay longer than kVelocityTime, or CopyPose finds no frame old enough to measure a velocity
// over.
constexpr XrDuration kKeptTime = 150 * kMillisecond;
constexpr XrDuration kVelocityTime = 55 * kMillisecond;
constexpr XrDuration kUnusedTime = 1000 * kMillisecond;

/// The joints as the camera sees them, each with the bone that it starts.
Joints JointsOf(const VESK_HAND& hand, const Pose& tracker, XrSpaceLocationFlags flags) {
  Joints joints;
  // Takes a joint from the tracker's millimetres to metres in the base space. The width is a
  // diameter in millimetres, so the factor halves it as well: 39.248 becomes a radius of 0.019624
  // m.
  const auto place = [&](int joint, VESK_VECTOR millimetres, VESK_QUATERNION q, float width) {
    joints[joint] = {{flags,
                      {(tracker.orientation * unpacked(q)).normalized(),
                       tracker * (0.001f * unpacked(millimetres)).eval()}},
                     width * 0.0005f};
  };
  const auto start = [&](int joint, const VESK_BONE& bone, float width) {
    place(joint, bone.prev_joint, bone.rotation, width);
  };

  // In millimetres, from the root of a finger to its tip. The thumb has no joint at the wrist.
  static constexpr float kThumbWidths[] = {39.248f, 24.53f, 24.53f, 24.53f};
  static constexpr float kWidths[][5] = {{34.32f, 21.45f, 21.45f, 18.70f, 18.70f},
                                         {33.44f, 20.90f, 20.90f, 18.45f, 18.45f},
                                         {31.84f, 19.90f, 19.90f, 17.15f, 17.15f},
                                         {28.56f, 17.85f, 17.85f, 16.05f, 16.05f}};
  // Counts on through the joints in the order of the OpenXR enumeration, in which the fingers
  // follow each other without a gap. The thumb takes four numbers and each other finger five, so
  // the order of the calls below matters.
  int joint = XR_HAND_JOINT_THUMB_METACARPAL_EXT;
  const auto finger = [&](const VESK_DIGIT& digit, int firstBone, const float* widths) {
    for (int bone = firstBone; bone < 4; ++bone) start(joint++, digit.bones[bone], *widths++);
    // The tip starts no bone, so it takes the end and the rotation of the last one, and the width
    // that is left over.
    place(joint++, digit.distal.next_joint, digit.distal.rotation, *widths);
  };
  finger(hand.digits[0], 1, kThumbWidths);
  for (int i = 0; i < 4; ++i) finger(hand.digits[i + 1], 0, kWidths[i]);

  // Only the position and radius of the wrist are final here. AlignPalmAndArm turns it later, for
  // which the middle finger must be in place.
  place(XR_HAND_JOINT_WRIST_EXT, hand.arm.next_joint, hand.arm.rotation, 45.98f);
  start(XR_HAND_FOREARM_JOINT_ELBOW_ZORVALITH, hand.arm, 59.774f);
  // The palm has no pose yet. Until AlignPalmAndArm has run, its flags promise more than it holds.
  joints[XR_HAND_JOINT_PALM_EXT].flags = flags;
  joints[XR_HAND_JOINT_PALM_EXT].radius = 0.011495f;
  return joints;
}

/// The palm lies in the middle of the hand's middle bone; wrist and elbow look back along the arm.
void AlignPalmAndArm(Joints& joints) {
  const auto up = [](const Joint& joint) -> Eigen::Vector3f {
    return joint.pose.orientation * Eigen::Vector3f::UnitY();
  };
  const Joint& middle = joints[XR_HAND_JOINT_MIDDLE_METACARPAL_EXT];
  Joint& palm = joints[XR_HAND_JOINT_PALM_EXT];
  Joint& wrist = joints[XR_HAND_JOINT_WRIST_EXT];
  Joint& elbow = joints[XR_HAND_FOREARM_JOINT_ELBOW_ZORVALITH];

  // Overwrites whatever pose the palm had, so a change to the palm alone is lost here. To move the
  // hand, move the middle finger's joints too.
  palm.pose.orientation = middle.pose.orientation;
  palm.pose.position = (middle.pose.position + joints[XR_HAND_JOINT_MIDDLE_PROXIMAL_EXT].pose.position) / 2;
  wrist.pose.orientation = LookRotation(wrist.pose.position - middle.pose.position, up(middle));
  elbow.pose.orientation = LookRotation(elbow.pose.position - wrist.pose.position, up(elbow));
}

/// From a to b, and beyond. The palm goes on as it went; what the fingers do relative to it comes to rest
/// half a step beyond b.
Joints Interpolate(const Joints& a, const Joints& b, float share) {
  // Up to b the share is taken as it is; beyond, it nears 1.5 without passing it. A share of 1.5
  // becomes about 1.36, and 2 becomes about 1.48.
  const float bounded = share <= 1 ? share : 1 + 0.5f * std::erf(1.5f * (share - 1));
  const auto blend = [](const Joint& from, const Joint& to, float t) -> Joint {
    return {{t < 0.5f ? from.flags : to.flags,
             {Nlerp(from.pose.orientation, to.pose.orientation, t),
              Lerp(from.pose.position, to.pose.position, t)}},
            Lerp(from.radius, to.radius, t)};
  };

  Joints joints;
  const Eigen::Vector3f palmMove =
      b[XR_HAND_JOINT_PALM_EXT].pose.position - a[XR_HAND_JOINT_PALM_EXT].pose.position;
  for (size_t i = 0; i < kJointCount; ++i) {
    // The palm and the elbow use the full share, every other joint the bounded one.
    const bool isLoose = i != XR_HAND_JOINT_PALM_EXT && i != XR_HAND_FOREARM_JOINT_ELBOW_ZORVALITH;
    joints[i] = blend(a[i], b[i], isLoose ? bounded : share);
    // Makes up for the part of the palm's way that the bound cut off, so that the fingers don't
    // fall behind. If the whole hand moves 10 mm between a and b, a share of 2 gives a finger 14.8
    // mm from the blend and 5.2 mm here, 20 mm in all like the palm. Up to b this adds nothing.
    if (isLoose) joints[i].pose.position += palmMove * (share - bounded);
  }
  return joints;
}

}  // namespace

// The settings are read when a history is made, so changed ones count only for later histories.
// The filters of the joints stay empty until Filter needs them.
HandProvider::History::History(const Config& config)
    : palmFilters{OneEuroFilter(config.hand_filter_1euro_min_cut_off, config.hand_filter_1euro_beta),
                  OneEuroFilter(config.hand_filter_1euro_min_cut_off, config.hand_filter_1euro_beta),
                  OneEuroFilter(config.hand_filter_1euro_min_cut_off, config.hand_filter_1euro_beta)},
      headFilter(config.head_filter_moving_average_passes, config.head_filter_moving_average_window_size) {}

// Throws when the runtime refuses either space. CreateSpace reads the instance and the session, so
// both must be initialised before the spaces. Whether the head is filtered is settled here for the
// provider's whole life.
HandProvider::HandProvider(const LayerInstance& instance, XrSession session, XrHandEXT hand)
    : TrackingConsumer(instance),
      session_(session),
      hand_(hand),
      filtersHead_(instance.runtime == RuntimeKind::Meta ||
                   Config::Current()->head_filter_moving_average_force_enabled),
      viewSpace_(
          CreateSpace(XR_REFERENCE_SPACE_TYPE_VIEW, {}, "Failed to to create VIEW reference space: {}")),
      localSpace_(
          CreateSpace(XR_REFERENCE_SPACE_TYPE_LOCAL, {}, "Failed to to create LOCAL reference space: {}")) {
  if (filtersHead_) {
    const auto config = Config::Current();
    LAYER_LOG_DEBUG("Enabling head pose filtering (Passes: '{}', Window Size: '{}')",
                    config->head_filter_moving_average_passes,
                    config->head_filter_moving_average_window_size);
  }
}

// `failure` is a format string with one place for the result. It is parsed at run time, so the
// compiler doesn't check it. Failure is logged and thrown, so callers get a usable handle or none.
XrSpace HandProvider::CreateSpace(XrReferenceSpaceType type, const Pose& pose, const char* failure) const {
  auto info = NewRecord<XrReferenceSpaceCreateInfo>(XR_TYPE_REFERENCE_SPACE_CREATE_INFO);
  info.referenceSpaceType = type;
  info.poseInReferenceSpace = ToXr(pose);
  XrSpace space = XR_NULL_HANDLE;
  const XrResult result = instance_.next.xrCreateReferenceSpace(session_, &info, &space);
  if (XR_SUCCEEDED(result)) return space;
  const std::string message = fmt::format(fmt::runtime(failure), result);
  LAYER_LOG_CRITICAL("{}", message);
  throw std::runtime_error(message);
}

void HandProvider::OnDeviceChanged(const ZorvalithTrackingDevice& device) {
  const auto known = device.GetPose();
  const Pose pose = known ? *known : PlatformContext::GetDefaultTrackerPose();
  if (known)
    LAYER_LOG_DEBUG("Creating XrHandTrackerEXT reference space from device pose: {}", pose);
  else
    LAYER_LOG_DEBUG("Creating XrHandTrackerEXT reference space from default configured pose: {}", pose);

  // The tracker hangs on the VIEW space and so follows the head. The new space is made before the
  // old one is given up: if this throws, the old one stays in use.
  const XrSpace space = CreateSpace(XR_REFERENCE_SPACE_TYPE_VIEW, pose,
                                    "Failed to to create new XrHandTrackerEXT reference space: {}");
  const XrSpace old = std::exchange(trackerSpace_, space);
  if (old == XR_NULL_HANDLE) return;
  if (const XrResult result = instance_.next.xrDestroySpace(old); XR_FAILED(result))
    LAYER_LOG_CRITICAL("Failed to destroy XrHandTrackerEXT reference space: {}", result);
}

XrResult HandProvider::Locate(XrSpace space, XrSpace baseSpace, XrTime time, Location& location) const {
  auto located = NewRecord<XrSpaceLocation>(XR_TYPE_SPACE_LOCATION);
  const XrResult result = instance_.next.xrLocateSpace(space, baseSpace, time, &located);
  // On failure the location is emptied, so nothing from an earlier call stays in it.
  location = XR_SUCCEEDED(result) ? Location{located.locationFlags, FromXr(located.pose)} : Location{};
  return result;
}

Location HandProvider::LocateTracker(XrSpace baseSpace, XrTime time) {
  const std::lock_guard lock(mutex_);
  Location tracker;
  // The result is ignored, because a failure leaves the location as empty as a missing tracker
  // space does.
  if (trackerSpace_ != XR_NULL_HANDLE) Locate(trackerSpace_, baseSpace, time, tracker);
  return tracker;
}

/// The shoulders lie 10 cm beside and below the head. They follow its turns half the way.
XrResult HandProvider::LocateBody(XrSpace baseSpace, XrTime time, Location& view, Location& shoulder) const {
  if (const XrResult result = Locate(viewSpace_, baseSpace, time, view); XR_FAILED(result)) {
    LAYER_LOG_ERROR("Failed to locate VIEW space: {}", result);
    return result;
  }
  Location local;
  if (const XrResult result = Locate(localSpace_, baseSpace, time, local); XR_FAILED(result)) {
    LAYER_LOG_ERROR("Failed to locate LOCAL space: {}", result);
    return result;
  }
  shoulder = {};
  // The shoulder needs both head and LOCAL space, so it has only the flags that both have. If they
  // don't suffice, that is no error: the shoulder stays empty and the view still counts.
  local.flags &= view.flags;
  if (!local.IsValid()) return XR_SUCCESS;
  const Eigen::Vector3f offset(hand_ == XR_HAND_LEFT_EXT ? -0.1f : 0.1f, -0.1f, 0);
  shoulder.flags = local.flags;
  shoulder.pose.orientation = local.pose.orientation;
  // The mean of the offset turned with the head and the offset turned with the LOCAL space. With
  // LOCAL unturned and the head 90 degrees to the left, the right shoulder's (0.1, -0.1, 0)
  // becomes (0.05, -0.1, -0.05).
  shoulder.pose.position =
      view.pose.position + (view.pose.orientation * offset + local.pose.orientation * offset) / 2;
  return XR_SUCCESS;
}

HandProvider::History& HandProvider::HistoryOf(XrSpace baseSpace, XrTime now) {
  // Clearing up happens on the way, with each use of any history. The wanted one may go too if it
  // has rested for over a second, and then starts afresh with new filters.
  for (auto history = histories_.begin(); history != histories_.end();)
    history = now - history->second.lastUse > kUnusedTime ? histories_.erase(history) : std::next(history);
  History& history = histories_.try_emplace(baseSpace, *Config::Current()).first->second;
  history.lastUse = now;
  return history;
}

void HandProvider::ForgetSpace(XrSpace baseSpace) {
  const std::lock_guard lock(mutex_);
  // Otherwise a new space that gets the same handle could be answered with joints of the old one.
  histories_.erase(baseSpace);
}

void HandProvider::SpacesMove(XrTime time) {
  const std::lock_guard lock(mutex_);
  // Only notes the time. LocateHandJoints acts on it once a later time is asked for, and a second
  // call before that replaces the first.
  nextMove_ = time;
}

HandProvider::Frames::iterator HandProvider::AddFrame(History& history, XrTime time,
                                                      const HandDataFrame& frame) {
  Frames& frames = history.frames;
  // Two frames stay however old they are, so that there is something to measure a velocity
  // against. A frame already stored for this time is kept and the new one dropped.
  while (frames.size() > 2 && frames.rbegin()->first - frames.begin()->first > kKeptTime)
    frames.erase(frames.begin());
  return frames.try_emplace(time, frame).first;
}

const LocatedHand& HandProvider::WithVelocities(const History& history, Frames::iterator frame) {
  LocatedHand& hand = frame->second.located;
  // The first joint's flags stand for all: once set, the velocities have been worked out and are
  // kept in the history. The oldest frame has no predecessor and goes without.
  if (hand.velocities[0].flags != 0 || frame == history.frames.begin()) return hand;
  const auto& [olderTime, older] = *std::prev(frame);
  for (size_t i = 0; i < kJointCount; ++i)
    hand.velocities[i] =
        VelocityBetween(older.located.joints[i].pose, hand.joints[i].pose, Seconds(frame->first - olderTime));
  return hand;
}

LocatedHand HandProvider::LocateHandJoints(XrSpace baseSpace, XrTime time) {
  const std::lock_guard lock(mutex_);
  const XrTime now = SampleClocks().value_or(EstimateNow());
  // Times up to the move are still answered from the old place. With a move at 1000, a request for
  // 1001 sets lastMove_ to 1001 and drops all histories. This must come before HistoryOf, whose
  // reference would not survive it.
  if (time > nextMove_) {
    lastMove_ = std::exchange(nextMove_, std::numeric_limits<XrTime>::max()) + 1;
    histories_.clear();
  }
  History& history = HistoryOf(baseSpace, now);
  if (const auto known = history.frames.find(time); known != history.frames.end())
    return WithVelocities(history, known);

  const auto device = GetDevice();
  const auto [older, newer] =
      device ? device->GetBracketingFrames(time, hand_) : std::pair<TrackingFramePtr, TrackingFramePtr>{};
  const VESK_HAND* const olderHand = older ? older->Find(hand_) : nullptr;
  const VESK_HAND* const newerHand = newer ? newer->Find(hand_) : nullptr;
  // Different ids mean that the hand was lost and found again, and blending would drag it from one
  // place to the other. The joint filters are dropped too, so that the next hand isn't averaged
  // with this one.
  if (!olderHand || !newerHand || olderHand->id != newerHand->id || time - newer->time > kLongestPrediction) {
    history.jointFilters.clear();
    return {};
  }

  // With a typical delay of 20 ms, a newer frame more than 30 ms old is stale. Its joints are
  // still given, but not as tracked.
  const bool isFresh = newer->time > now - device->typicalDelay() * 3 / 2;
  const auto a = TransformHand(history, *olderHand, baseSpace, older->time, isFresh);
  // Two frames of the same time would make the step below zero, which is a divisor. The one hand
  // is then returned as it is, unfiltered and without velocities.
  const bool isSame = older->id == newer->id || older->time == newer->time;
  const auto b = isSame ? std::nullopt : TransformHand(history, *newerHand, baseSpace, newer->time, isFresh);
  if (!a && !b) return {};
  if (!a || !b) return {true, a ? *a : *b, {}};

  const XrDuration step = newer->time - older->time;
  // With frames 10 ms apart, a time 5 ms after the newer gives 1.5, a prediction; a time before
  // the older gives 0. The times are subtracted as integers first, since a float can't hold
  // nanoseconds so large exactly.
  const float share = std::max(0.f, static_cast<float>(time - older->time) / static_cast<float>(step));
  LocatedHand hand{true, Interpolate(*a, *b, share), {}};
  Filter(history, hand.joints, now);
  // Measured between the two placed frames and not from the filtered joints, so the lag of the
  // filters doesn't enter.
  for (size_t i = 0; i < kJointCount; ++i)
    hand.velocities[i] = VelocityBetween((*a)[i].pose, (*b)[i].pose, Seconds(step));
  return hand;
}

std::optional<Joints> HandProvider::TransformHand(History& history, const VESK_HAND& hand, XrSpace baseSpace,
                                                  XrTime frameTime, bool isFresh) {
  // Works on a copy. The history keeps its joints as tracked, because the same frame can be fresh
  // for one request and stale for the next.
  const auto withFreshness = [&](Joints joints) {
    if (!isFresh)
      for (Joint& joint : joints) joint.flags &= ~Location::kTracked;
    return joints;
  };
  if (const auto known = history.frames.find(frameTime); known != history.frames.end())
    return withFreshness(known->second.located.joints);

  // Before the spaces moved, they were elsewhere.
  const XrTime time = std::max(frameTime, lastMove_);
  Location tracker;
  if (const XrResult result = Locate(trackerSpace_, baseSpace, time, tracker); XR_FAILED(result)) {
    LAYER_LOG_ERROR("Failed to locate Zorvalith tracker space: {}", result);
    return {};
  }
  if (!tracker.IsValid()) {
    LAYER_LOG_ERROR("Zorvalith Tracker space bits are invalid, returning empty joints.");
    return {};
  }
  // Takes the frame's own time and not the one clamped to the move: several frames may share that
  // one, and the filter repeats its last result for a time it has seen.
  if (filtersHead_) tracker.pose = history.headFilter.Filter(tracker.pose, frameTime);

  const XrSpaceLocationFlags flags = tracker.flags | Location::kTracked;
  HandDataFrame frame{hand_, {true, JointsOf(hand, tracker.pose, flags), {}}, {}, {}};
  AlignPalmAndArm(frame.located.joints);
  // Nothing is stored on failure, so the next request tries the frame again.
  if (const XrResult result = LocateBody(baseSpace, time, frame.view, frame.shoulder); XR_FAILED(result)) {
    LAYER_LOG_WARN("Failed to locate Zorvalith shoulder space: {}, skipping caching frame...", result);
    return {};
  }
  return withFreshness(AddFrame(history, frameTime, frame)->second.located.joints);
}

void HandProvider::Filter(History& history, Joints& joints, XrTime now) const {
  const auto config = Config::Current();
  const auto palm = [&]() -> Eigen::Vector3f& { return joints[XR_HAND_JOINT_PALM_EXT].pose.position; };

  if (config->hand_filter_1euro_enabled) {
    const bool hasMoved = history.lastFilterTime != 0 && now > history.lastFilterTime;
    Eigen::Vector3f filtered;
    for (int axis = 0; axis < 3; ++axis) {
      // The rate comes from the time between two calls: 11,111,111 ns make 90 Hz. Without the
      // check, a second call at the same `now` would divide by zero.
      if (hasMoved) history.palmFilters[axis].SetRate(1e9 / (now - history.lastFilterTime));
      filtered[axis] = history.palmFilters[axis].Filter(palm()[axis]);
    }
    history.lastFilterTime = std::max(history.lastFilterTime, now);
    const Eigen::Vector3f shift = filtered - palm();
    // All joints move by what the palm moved, so the hand keeps its shape.
    for (Joint& joint : joints) joint.pose.position += shift;
  }

  if (config->hand_filter_moving_average_enabled) {
    if (history.jointFilters.empty())
      history.jointFilters.assign(kJointCount, {config->hand_filter_moving_average_passes,
                                                config->hand_filter_moving_average_window_size});
    // Only movement relative to the palm is smoothed. If the hand glides evenly and the averages
    // trail by 10 mm, they do so for the palm and the finger alike, and subtracting the palm's lag
    // puts the finger back in place.
    const Eigen::Vector3f lag = history.jointFilters[0].Filter(palm(), now) - palm();
    for (size_t i = 1; i < kJointCount; ++i)
      joints[i].pose.position = history.jointFilters[i].Filter(joints[i].pose.position, now) - lag;
  }
  // Needed even with both filters off, because Interpolate blends palm and arm on their own and
  // they must fit the fingers again.
  AlignPalmAndArm(joints);
}

XrResult HandProvider::CopyPose(HandPoseDataType type, XrSpace baseSpace, XrTime time,
                                const LocatedHand& hand, const Pose& poseInSpace, XrSpaceLocation& location) {
  const std::lock_guard lock(mutex_);
  auto* const velocity = FindInChain<XrSpaceVelocity>(location.next, XR_TYPE_SPACE_VELOCITY);
  // Cleared first, so that each early return leaves a location and a velocity that claim nothing.
  location.locationFlags = 0;
  if (velocity) velocity->velocityFlags = 0;
  if (!hand.joints[XR_HAND_JOINT_WRIST_EXT].IsValid()) return XR_SUCCESS;

  History& history = HistoryOf(baseSpace, EstimateNow());
  // A frame stored for this time wins over `hand`, so that all poses asked for at one time come
  // from the same joints. A new one is stored and later serves as the older end of a velocity.
  auto known = history.frames.find(time);
  if (known == history.frames.end()) {
    HandDataFrame frame{hand_, hand, {}, {}};
    if (const XrResult result = LocateBody(baseSpace, time, frame.view, frame.shoulder); XR_FAILED(result))
      return result;
    known = AddFrame(history, time, frame);
  }

  const auto poseIn = [&](const HandDataFrame& frame) {
    Location located = frame.GetPose(type);
    // The application's offset counts in the axes of the hand's pose, hence the order of the
    // product.
    located.pose = located.pose * poseInSpace;
    return located;
  };
  const Location located = poseIn(known->second);
  location.locationFlags = located.flags;
  location.pose = ToXr(located.pose);
  if (!velocity) return XR_SUCCESS;

  // Over a longer time, so that trembling doesn't count.
  auto older = known;
  while (older != history.frames.begin() && time - older->first < kVelocityTime) --older;
  // The search stops at the first frame at least 55 ms back, which is the fifth at 11 ms apart, or
  // at the oldest there is. If that is the frame itself, the pose is returned without a velocity.
  if (older == known) {
    LAYER_LOG_DEBUG("Couldn't find an older than requested in order to calculate velocity. Skipping...");
    return XR_SUCCESS;
  }
  const Location before = poseIn(older->second);
  if (!before.IsValid() || !located.IsValid()) return XR_SUCCESS;
  const Velocity moved = VelocityBetween(before.pose, located.pose, Seconds(time - older->first));
  velocity->velocityFlags = moved.flags;
  velocity->linearVelocity = ToXr(moved.linear);
  velocity->angularVelocity = ToXr(moved.angular);
  return XR_SUCCESS;
}

std::shared_ptr<HandProvider> HandProviders::Get(const LayerInstance& instance, XrSession session,
                                                 XrHandEXT hand) {
  const std::lock_guard lock(mutex_);
  const auto known = providers_.find({session, hand});
  if (known != providers_.end()) return known->second;
  // Made under the lock, so two threads can't each make one for the same hand. If the constructor
  // throws, nothing is stored and the next call tries again.
  const auto provider = std::make_shared<HandProvider>(instance, session, hand);
  providers_.emplace(std::pair(session, hand), provider);
  return provider;
}

void HandProviders::ForgetSession(XrSession session) {
  Providers forgotten;  // destroyed after the lock is released, because that may end the connection
  // Must stay below `forgotten`: locals are destroyed in reverse order, so the lock goes first.
  const std::lock_guard lock(mutex_);
  // Extracting moves the entry out without destroying the provider. A hand that has none gives an
  // empty node, which is skipped.
  for (const XrHandEXT hand : {XR_HAND_LEFT_EXT, XR_HAND_RIGHT_EXT})
    if (auto provider = providers_.extract({session, hand})) forgotten.insert(std::move(provider));
}

/// A copy, because nobody should wait for a hand that is being located.
HandProviders::Providers HandProviders::All() {
  const std::lock_guard lock(mutex_);
  return providers_;
}

void HandProviders::ForgetSpace(XrSpace baseSpace) {
  // The copy also keeps each provider alive while it is called, even if its session is forgotten
  // meanwhile.
  for (const auto& [key, provider] : All()) provider->ForgetSpace(baseSpace);
}

void HandProviders::SpacesMove(XrTime time) {
  for (const auto& [key, provider] : All()) provider->SpacesMove(time);
}

}  // namespace Zorvalith::OpenXR
