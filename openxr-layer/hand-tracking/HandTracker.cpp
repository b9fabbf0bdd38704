/*
 * Serves an application's joint queries for one hand. Creation checks the chained data sources,
 * then takes the provider that the session shares for that hand. Every query asks this provider
 * for the hand once, copies its joints and velocities out or clears their flags, and derives the
 * pinches, menu gestures and aim pose from the same hand when the aim state is chained and its
 * extension was requested. Between queries only the times of the last pinch and the last open palm
 * are kept, under a mutex, because telling a new pinch from a held one needs them.
 */
#include "hand-tracking/HandTracker.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <set>
#include <vector>

#include "common/Config.h"
#include "common/Logging.h"
#include "common/Names.h"

namespace Zorvalith::OpenXR {
namespace {

/// Checks the data sources that an application asks for. The layer has one: bare hands.
XrResult CheckDataSources(const XrHandTrackingDataSourceInfoEXT& info) {
  if (info.requestedDataSourceCount == 0) {
    LAYER_LOG_VALIDATION("Invalid data source count of 0 for XR_EXT_hand_tracking_data_source");
    return XR_ERROR_VALIDATION_FAILURE;
  }
  const auto* const first = info.requestedDataSources;
  if (!first) {
    LAYER_LOG_VALIDATION("The data sources for XR_EXT_hand_tracking_data_source are NULL.");
    return XR_ERROR_VALIDATION_FAILURE;
  }
  // The set shows repeats by its size, so the same source listed twice gives 1 < 2, and it also
  // answers the lookup below. The null check must come first, because building the set reads the
  // array.
  const std::set<XrHandTrackingDataSourceEXT> sources(first, first + info.requestedDataSourceCount);
  if (sources.size() < info.requestedDataSourceCount) {
    LAYER_LOG_VALIDATION("Duplicate data sources for XR_EXT_hand_tracking_data_source are not allowed.");
    return XR_ERROR_VALIDATION_FAILURE;
  }
  // Other sources may be listed too; only a list without bare hands is refused.
  if (sources.count(XR_HAND_TRACKING_DATA_SOURCE_UNOBSTRUCTED_EXT) == 0) {
    LAYER_LOG_WARN("Hand tracking was without unobstructed as a valid data-source, which is unsupported");
    return XR_ERROR_FEATURE_UNSUPPORTED;
  }
  std::vector<std::string_view> names;
  for (const auto source : sources) names.push_back(Name(source));
  LAYER_LOG_DEBUG("Creating XrHandTrackerEXT with enabled data-sources: {}", fmt::join(names, ", "));
  return XR_SUCCESS;
}

const Eigen::Vector3f& PositionOf(const Joints& joints, int joint) { return joints[joint].pose.position; }

/// How large a hand is, by the bones in its palm; 0 when one of them isn't known.
float HandScale(const Joints& joints) {
  // Bone lengths in metres of a hand of scale 1. Each runs from the metacarpal joint to the next
  // index, which OpenXR gives to the proximal joint of the same finger.
  static constexpr std::pair<int, float> kLengths[] = {{XR_HAND_JOINT_INDEX_METACARPAL_EXT, 0.06812f},
                                                       {XR_HAND_JOINT_MIDDLE_METACARPAL_EXT, 0.0646f},
                                                       {XR_HAND_JOINT_RING_METACARPAL_EXT, 0.058f},
                                                       {XR_HAND_JOINT_LITTLE_METACARPAL_EXT, 0.05369f}};
  float sum = 0;
  for (const auto& [joint, length] : kLengths) {
    // A partial sum would pass for a small hand, so one missing joint gives up the whole scale.
    // PinchStrength takes the 0 as unknown.
    if (!joints[joint].HasPosition() || !joints[joint + 1].HasPosition()) return 0;
    sum += (PositionOf(joints, joint) - PositionOf(joints, joint + 1)).norm() / length;
  }
  // The mean of the four ratios: bones that are all a tenth longer than the table give 1.1.
  return sum / std::size(kLengths);
}

/// 1 where a finger touches the thumb, 0 where it is far away.
float PinchStrength(const Joints& joints, int fingertip, float scale) {
  // An unknown scale would make the divisor below zero.
  if (scale == 0) return 0;
  const float distance =
      (PositionOf(joints, fingertip) - PositionOf(joints, XR_HAND_JOINT_THUMB_TIP_EXT)).norm();
  constexpr float kFar = 0.06f, kNear = 0.022f;
  // A straight ramp between the two distances, which grow with the hand. At scale 1, 0.06 m gives
  // 0, 0.041 m gives -0.019 / -0.038 = 0.5, and anything nearer than 0.022 m is clamped to exactly
  // 1, the value that UpdateAim tests for.
  return std::clamp((distance - kFar * scale) / ((kNear - kFar) * scale), 0.f, 1.f);
}

// In radians, from 0 to pi. Neither vector needs unit length, which FacesHead relies on, and
// unlike an arc cosine this can't leave its domain through rounding when the two are almost
// parallel.
float AngleBetween(const Eigen::Vector3f& a, const Eigen::Vector3f& b) {
  return std::atan2(a.cross(b).norm(), a.dot(b));
}

/// From 0, stretched out, to 1.
float Curl(const Joints& joints, int metacarpal) {
  // In OpenXR, the -Z axis of a joint points along the finger towards its tip.
  const auto ahead = [&](int joint) -> Eigen::Vector3f {
    return joints[joint].pose.orientation * -Eigen::Vector3f::UnitZ();
  };
  float sum = 0;
  // Adds the bends at three joints: metacarpal to proximal, proximal to intermediate, intermediate
  // to distal. The tip isn't used.
  for (int joint = metacarpal; joint < metacarpal + 3; ++joint)
    sum += AngleBetween(ahead(joint), ahead(joint + 1));
  // Half a turn in total counts as fully curled: three bends of 30 degrees make 90 / 180 = 0.5.
  return std::clamp(sum / static_cast<float>(M_PI), 0.f, 1.f);
}

// The counts come from the application's structures, so they must not exceed the joints that a
// LocatedHand holds. HandTracker::jointCount tells callers the right number.
void CopyJoints(const LocatedHand& hand, XrHandJointLocationsEXT& locations) {
  locations.isActive = hand.isActive;
  for (uint32_t i = 0; i < locations.jointCount; ++i) {
    const Joint& joint = hand.joints[i];
    locations.jointLocations[i] = {joint.flags, ToXr(joint.pose), joint.radius};
  }
  auto* const velocities =
      FindInChain<XrHandJointVelocitiesEXT>(locations.next, XR_TYPE_HAND_JOINT_VELOCITIES_EXT);
  if (!velocities) return;
  for (uint32_t i = 0; i < velocities->jointCount; ++i) {
    const Velocity& velocity = hand.velocities[i];
    velocities->jointVelocities[i] = {velocity.flags, ToXr(velocity.linear), ToXr(velocity.angular)};
  }
}

}  // namespace

// Only the flags are reset. Poses, radii and velocities keep what the application's memory held,
// and the zero flags say that they mean nothing.
void ClearLocations(XrHandJointLocationsEXT& locations) {
  locations.isActive = XR_FALSE;
  for (uint32_t i = 0; i < locations.jointCount; ++i) locations.jointLocations[i].locationFlags = 0;
  auto* const velocities =
      FindInChain<XrHandJointVelocitiesEXT>(locations.next, XR_TYPE_HAND_JOINT_VELOCITIES_EXT);
  if (!velocities) return;
  for (uint32_t i = 0; i < velocities->jointCount; ++i) velocities->jointVelocities[i].velocityFlags = 0;
}

XrResult HandTracker::Create(const LayerInstance& instance, HandProviders& providers, XrSession session,
                             const XrHandTrackerCreateInfoEXT& info, std::shared_ptr<HandTracker>& tracker) {
  // Without the extension the chained structure is ignored, and the tracker counts as one made
  // without data sources.
  const auto* const sources = instance.Requested("XR_EXT_hand_tracking_data_source")
                                  ? FindInChain<const XrHandTrackingDataSourceInfoEXT>(
                                        info.next, XR_TYPE_HAND_TRACKING_DATA_SOURCE_INFO_EXT)
                                  : nullptr;
  if (sources)
    if (const XrResult result = CheckDataSources(*sources); XR_FAILED(result)) return result;

  try {
    // Getting the provider may connect to the tracking service and throw. No exception may cross
    // into the application, so each becomes a result code, and `tracker` is left as it was because
    // the assignment comes last.
    tracker = std::make_shared<HandTracker>(instance, providers.Get(instance, session, info.hand), info,
                                            sources != nullptr);
  } catch (const ZorvalithTrackingError& error) {
    LAYER_LOG_ERROR("Failed to create XrHandTrackerEXT: {}: {}", error.what(), error.result);
    return XR_ERROR_RUNTIME_FAILURE;
  } catch (const std::exception&) {
    LAYER_LOG_ERROR("Failed to create XrHandTrackerEXT");
    return XR_ERROR_RUNTIME_FAILURE;
  }
  LAYER_LOG_DEBUG("Created XrHandTracker for {} hand with joint set: {}",
                  info.hand == XR_HAND_LEFT_EXT ? "left" : "right", info.handJointSet);
  return XR_SUCCESS;
}

// The joint set settles the count for good: 26 for the default set, kJointCount for any other.
HandTracker::HandTracker(const LayerInstance& instance, std::shared_ptr<HandProvider> provider,
                         const XrHandTrackerCreateInfoEXT& info, bool hasDataSources)
    : instance_(instance),
      provider_(std::move(provider)),
      hand_(info.hand),
      jointCount_(info.handJointSet == XR_HAND_JOINT_SET_DEFAULT_EXT ? XR_HAND_JOINT_COUNT_EXT : kJointCount),
      hasDataSources_(hasDataSources) {}

XrResult HandTracker::LocateHandJoints(const XrHandJointsLocateInfoEXT& info,
                                       XrHandJointLocationsEXT& locations) {
  if (auto* const state = FindInChain<XrHandTrackingDataSourceStateEXT>(
          locations.next, XR_TYPE_HAND_TRACKING_DATA_SOURCE_STATE_EXT);
      state && instance_.Requested("XR_EXT_hand_tracking_data_source")) {
    // Checked before anything is located, so a refused call leaves the joint locations untouched.
    if (!hasDataSources_) {
      LAYER_LOG_VALIDATION(
          "Attempted to query hand-tracking data-source without specifying it at XrHandTrackerEXT creation "
          "time");
      return XR_ERROR_VALIDATION_FAILURE;
    }
    // This describes the source and not the hand, so it is set even when no hand is seen.
    state->isActive = XR_TRUE;
    state->dataSource = XR_HAND_TRACKING_DATA_SOURCE_UNOBSTRUCTED_EXT;
  }

  // Joints and aim use this one result, so they agree even if a new frame arrives during the call.
  const LocatedHand hand = provider_->LocateHandJoints(info.baseSpace, info.time);
  if (hand.isActive)
    CopyJoints(hand, locations);
  else
    ClearLocations(locations);

  // Runs without a hand as well, since UpdateAim then resets the application's structure. A
  // missing hand is no error: the call still succeeds.
  if (auto* const aim =
          FindInChain<XrHandTrackingAimStateFB>(locations.next, XR_TYPE_HAND_TRACKING_AIM_STATE_FB);
      aim && instance_.Requested("XR_FB_hand_tracking_aim"))
    UpdateAim(hand, info, *aim);
  return XR_SUCCESS;
}

void HandTracker::UpdateAim(const LocatedHand& hand, const XrHandJointsLocateInfoEXT& info,
                            XrHandTrackingAimStateFB& aim) {
  struct Finger {
    int tip;
    float XrHandTrackingAimStateFB::*strength;
    XrHandTrackingAimFlagsFB pinching;
  };
  using Aim = XrHandTrackingAimStateFB;
  // Ties each fingertip to the field and the flag that report its pinch, so that one loop serves
  // all four fingers.
  static constexpr Finger kFingers[] = {
      {XR_HAND_JOINT_INDEX_TIP_EXT, &Aim::pinchStrengthIndex, XR_HAND_TRACKING_AIM_INDEX_PINCHING_BIT_FB},
      {XR_HAND_JOINT_MIDDLE_TIP_EXT, &Aim::pinchStrengthMiddle, XR_HAND_TRACKING_AIM_MIDDLE_PINCHING_BIT_FB},
      {XR_HAND_JOINT_RING_TIP_EXT, &Aim::pinchStrengthRing, XR_HAND_TRACKING_AIM_RING_PINCHING_BIT_FB},
      {XR_HAND_JOINT_LITTLE_TIP_EXT, &Aim::pinchStrengthLittle, XR_HAND_TRACKING_AIM_LITTLE_PINCHING_BIT_FB}};

  aim.status = 0;
  if (!hand.isActive) {
    aim.aimPose = ToXr(Pose{});
    for (const Finger& finger : kFingers) aim.*finger.strength = 0;
    return;
  }

  const bool rightIsDominant = Config::Current()->right_hand_dominant;
  // Equal on both sides means dominant: right-handed and the right hand, or left-handed and the
  // left hand.
  if (rightIsDominant == (hand_ == XR_HAND_RIGHT_EXT))
    aim.status |= XR_HAND_TRACKING_AIM_DOMINANT_HAND_BIT_FB;
  if (hand.joints[XR_HAND_JOINT_THUMB_TIP_EXT].HasPosition()) {
    const float scale = HandScale(hand.joints);
    for (const Finger& finger : kFingers) {
      aim.*finger.strength = PinchStrength(hand.joints, finger.tip, scale);
      // Only the clamped maximum counts as a pinch; 0.99 sets no flag.
      if (aim.*finger.strength == 1) aim.status |= finger.pinching;
    }
  }

  // Must follow the code above, because MenuGesture reads the dominant-hand and index-pinch flags
  // from the status.
  if (FacesHead(hand, info)) aim.status = MenuGesture(aim.status, info.time);
  // During a system gesture the aim pose is not computed, and its computed and valid flags stay
  // off.
  if (aim.status & XR_HAND_TRACKING_AIM_SYSTEM_GESTURE_BIT_FB) return;

  auto location = NewRecord<XrSpaceLocation>(XR_TYPE_SPACE_LOCATION);
  provider_->CopyPose(HandPoseDataType::Aim, info.baseSpace, info.time, hand, {}, location);
  if (location.locationFlags == 0) return;
  aim.status |= XR_HAND_TRACKING_AIM_COMPUTED_BIT_FB | XR_HAND_TRACKING_AIM_VALID_BIT_FB;
  aim.aimPose = location.pose;
}

/// An open palm, held before the eyes.
bool HandTracker::FacesHead(const LocatedHand& hand, const XrHandJointsLocateInfoEXT& info) const {
  constexpr float kOpen = 0.75f;
  constexpr float kThirtyDegrees = 0.5235988f;
  // Index finger and thumb are left out, so the hand can pinch while its palm still counts as
  // open.
  for (const int finger : {XR_HAND_JOINT_MIDDLE_METACARPAL_EXT, XR_HAND_JOINT_RING_METACARPAL_EXT,
                           XR_HAND_JOINT_LITTLE_METACARPAL_EXT})
    if (Curl(hand.joints, finger) >= kOpen) return false;

  // Located for the same base space and time as the hand; otherwise the two positions could not be
  // subtracted.
  auto head = NewRecord<XrSpaceLocation>(XR_TYPE_SPACE_LOCATION);
  provider_->CopyPose(HandPoseDataType::View, info.baseSpace, info.time, hand, {}, head);
  if (head.locationFlags == 0) return false;
  const Pose& palm = hand.joints[XR_HAND_JOINT_PALM_EXT].pose;
  // The +Y axis of the OpenXR palm joint leaves through the back of the hand, so -Y points out of
  // the palm.
  const Eigen::Vector3f out = palm.orientation * -Eigen::Vector3f::UnitY();
  return AngleBetween(out, FromXr(head.pose.position) - palm.position) < kThirtyDegrees;
}

/// The palm before the eyes calls the system's menu; a new pinch with the other hand than the dominant one
/// presses the application's. A pinch that is held means nothing.
XrHandTrackingAimFlagsFB HandTracker::MenuGesture(XrHandTrackingAimFlagsFB status, XrTime time) {
  // Threads may query the same tracker at once, and the two times must change together.
  const std::lock_guard lock(mutex_);
  const bool pinches = status & XR_HAND_TRACKING_AIM_INDEX_PINCHING_BIT_FB;
  if (!pinches || status & XR_HAND_TRACKING_AIM_DOMINANT_HAND_BIT_FB) {
    // Queries may come with times out of order, so the record only moves forward.
    lastOpenPalm_ = std::max(lastOpenPalm_, time);
    return status | XR_HAND_TRACKING_AIM_SYSTEM_GESTURE_BIT_FB;
  }
  // A time that was already judged, or an earlier one, changes no record and can't press the menu
  // again.
  if (time <= lastPinch_) return status | XR_HAND_TRACKING_AIM_SYSTEM_GESTURE_BIT_FB;
  const XrTime previous = std::exchange(lastPinch_, time);
  // The pinch is new only if the palm was open without one since the previous pinching query. Open
  // at 10 and pinching at 20 presses, as 10 >= 0. Still pinching at 30 doesn't, as 10 < 20. Open
  // at 40 and pinching at 50 presses again, as 40 >= 30.
  if (lastOpenPalm_ < previous) return status;
  return status | XR_HAND_TRACKING_AIM_SYSTEM_GESTURE_BIT_FB | XR_HAND_TRACKING_AIM_MENU_PRESSED_BIT_FB;
}

}  // namespace Zorvalith::OpenXR
