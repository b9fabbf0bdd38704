/*
 * Serves the actions of one session from tracked hands, and steps aside for a hand that uses a
 * controller. Each sync chooses between bare hand and controller for either hand, turns recent
 * tracking frames into pinch, grasp and ready values, and settles which source a pose follows. The
 * getters then read that snapshot, join it with the runtime's answers for other subaction paths,
 * and compare the outcome with that of the sync before. The state they share is guarded by mutex_.
 */
#include "api-layer/HandInteraction.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "common/Config.h"
#include "common/Logging.h"
#include "common/Names.h"

namespace Zorvalith::OpenXR {
namespace {

// XrTime and XrDuration count nanoseconds.
constexpr XrDuration kMillisecond = 1'000'000;
// A hand whose last frame is older than this counts as lost. The same span limits how far back a
// change is dated and how long a missing palm is tolerated.
constexpr XrDuration kOldestFrame = 100 * kMillisecond;
// The least time between two samples of a controller from which its movement is judged.
constexpr XrDuration kMotionTime = 250 * kMillisecond;
constexpr float kHeldDistance = 0.14f;  // from the palm to a controller in the hand, in metres
constexpr float kTrackingRange = 2.5f;  // of the camera, in metres

// A press starts at on and ends only below off, so a strength that wavers about one threshold
// doesn't flicker. A pinch begins at 0.65, holds at 0.4 and ends at 0.29.
struct Strength {
  HandValue value;
  float VESK_HAND::*strength;
  float on;
  float off;
};
constexpr Strength kStrengths[] = {{HandValue::Pinch, &VESK_HAND::pinch_strength, 0.62f, 0.3f},
                                   {HandValue::Grasp, &VESK_HAND::grab_strength, 0.93f, 0.55f}};

std::vector<XrPath> UsersOf(const std::vector<ActionPath>& bindings) {
  std::vector<XrPath> users;
  for (const ActionPath& binding : bindings) users.push_back(binding.topLevel);
  return users;
}

/// The first value that a hand shows is news to nobody.
template <typename State, typename T>
void Set(State& state, T value, XrTime time) {
  const bool isNew = value != state.currentState;
  // Reads isActive before it is set below. After a Reset the first value is therefore not
  // announced as a change, though lastChangeTime still takes its time if the value isn't 0.
  state.changedSinceLastSync = isNew && state.isActive;
  state.currentState = value;
  if (isNew) state.lastChangeTime = time;
  state.isActive = XR_TRUE;
}

/// Any of the buttons presses. That has changed when it isn't what it was, whatever the single ones did.
void Add(XrActionStateBoolean& sum, const XrActionStateBoolean& part) {
  if (!part.isActive) return;
  // A state XOR its changed flag gives the state before. If one button was just released (0,
  // changed) and another just pressed (1, changed), that gives 1 | 0 = 1 before and 1 now, so the
  // sum hasn't changed.
  const XrBool32 before =
      (sum.currentState ^ sum.changedSinceLastSync) | (part.currentState ^ part.changedSinceLastSync);
  // With one of them pressed, its time counts. With both pressed, the sum has been so since the
  // earlier press; with neither, since the later release.
  if (sum.currentState != part.currentState)
    sum.lastChangeTime = sum.currentState ? sum.lastChangeTime : part.lastChangeTime;
  else
    sum.lastChangeTime = sum.currentState ? std::min(sum.lastChangeTime, part.lastChangeTime)
                                          : std::max(sum.lastChangeTime, part.lastChangeTime);
  sum.currentState |= part.currentState;
  sum.changedSinceLastSync = sum.currentState ^ before;
  sum.isActive = XR_TRUE;
}

/// The strongest counts. A change of any of them may be one of the sum: perhaps it was the strongest before.
void Add(XrActionStateFloat& sum, const XrActionStateFloat& part) {
  if (!part.isActive) return;
  // Compares sizes but keeps the sign: -0.8 wins over 0.5.
  if (std::abs(part.currentState) >= std::abs(sum.currentState)) sum.currentState = part.currentState;
  sum.changedSinceLastSync |= part.changedSinceLastSync;
  sum.lastChangeTime = std::max(sum.lastChangeTime, part.lastChangeTime);
  sum.isActive = XR_TRUE;
}

}  // namespace

// The setting for controller switching is read here and not at each sync. If the runtime can't
// tell a hand's profile, the constructor throws and no object comes into being.
HandInteraction::HandInteraction(const LayerInstance& instance, const InteractionState& actions,
                                 HandProviders& providers, XrSession session, XrPath profile)
    : TrackingConsumer(instance),
      actions_(actions),
      session_(session),
      profile_(profile),
      changesToControllers_(Config::Current()->feature_hand_interaction_controller_switching) {
  for (const XrHandEXT hand : {XR_HAND_LEFT_EXT, XR_HAND_RIGHT_EXT}) {
    const bool isLeft = hand == XR_HAND_LEFT_EXT;
    Hand& created = hands_[isLeft ? 0 : 1];
    created.hand = hand;
    created.path = instance.StringToPath(isLeft ? "/user/hand/left" : "/user/hand/right");
    created.provider = providers.Get(instance, session, hand);
    if (const XrResult result = ReadRuntimeProfile(created); XR_FAILED(result))
      throw std::runtime_error(fmt::format("Failed to update interaction profiles from runtime: {}", result));
  }
  // ChooseServers pushes an event only when a hand's profile changes, so the start needs one of
  // its own.
  instance_.events.Push(session_);
}

XrResult HandInteraction::ReadRuntimeProfile(Hand& hand) const {
  auto state = NewRecord<XrInteractionProfileState>(XR_TYPE_INTERACTION_PROFILE_STATE);
  const XrResult result = instance_.next.xrGetCurrentInteractionProfile(session_, hand.path, &state);
  // A failure leaves the profile that was last known, and the sync goes on with that.
  if (XR_FAILED(result) || state.interactionProfile == hand.runtimeProfile) return result;
  LAYER_LOG_DEBUG("Interaction profile for {}-hand changed from {} to {}",
                  hand.hand == XR_HAND_LEFT_EXT ? "left" : "right",
                  instance_.PathToString(hand.runtimeProfile),
                  instance_.PathToString(state.interactionProfile));
  hand.runtimeProfile = state.interactionProfile;
  return result;
}

// Null for a path that is neither hand's. Combine and IsRuntimePoseActive use the result
// unchecked, because their paths come from OwnBindings, which lets only the two hands through.
HandInteraction::Hand* HandInteraction::FindHand(XrPath user) {
  const auto found =
      std::find_if(hands_.begin(), hands_.end(), [&](const Hand& hand) { return hand.path == user; });
  return found == hands_.end() ? nullptr : &*found;
}

std::vector<XrPath> HandInteraction::BareHands() {
  const std::lock_guard lock(mutex_);
  std::vector<XrPath> bare;
  for (const Hand& hand : hands_)
    if (!hand.isOnController) bare.push_back(hand.path);
  return bare;
}

std::optional<XrPath> HandInteraction::FindProfile(XrPath user) {
  const std::lock_guard lock(mutex_);
  const Hand* const hand = FindHand(user);
  return hand ? std::optional(ProfileOf(*hand)) : std::nullopt;
}

// Picks the bindings that a bare hand serves now. For an action bound to both hands while the left
// one is on a controller, a null subaction path yields the right hand's binding, and the left path
// yields nothing.
std::vector<ActionPath> HandInteraction::OwnBindings(const std::vector<Binding>& bindings, XrAction action,
                                                     XrPath subactionPath) {
  std::vector<ActionPath> own;
  for (const auto& [bound, path] : bindings) {
    const Hand* const hand = bound == action ? FindHand(path.topLevel) : nullptr;
    if (hand && !hand->isOnController && (subactionPath == XR_NULL_PATH || subactionPath == hand->path))
      own.push_back(path);
  }
  return own;
}

bool HandInteraction::TellsOfEveryProfile() const {
  return !actions_.HasOtherUsers({hands_[0].path, hands_[1].path});
}

// Looks through all bindings of the profile, not just those in active_ from the last sync.
std::vector<ActionPath> HandInteraction::FindBindings(XrAction action) {
  const std::lock_guard lock(mutex_);
  return OwnBindings(actions_.GetBindings(profile_), action, XR_NULL_PATH);
}

void HandInteraction::SyncActions(const std::vector<XrActiveActionSet>& active) {
  // ChooseServers has released mutex_ before the loop body runs. StopHaptics needs that, since it
  // locks again through BareHands.
  for (const Release& release : ChooseServers(active)) StopHaptics(release);
}

std::vector<HandInteraction::Release> HandInteraction::ChooseServers(
    const std::vector<XrActiveActionSet>& active) {
  const std::lock_guard lock(mutex_);
  // Lets CompareWithLast tell a repeated question within one sync from the first one after the
  // next.
  ++syncs_;
  activeSets_ = active;
  active_ = actions_.GetBindings(profile_, active);
  const auto device = GetDevice();
  // Without a device or a clock no frames are fetched, so both hands count as untracked.
  const auto clock = device ? SampleClocks() : std::nullopt;
  const XrTime now = clock.value_or(0);
  if (device && !clock) LAYER_LOG_WARN("Failed to get current XrTime, unable to rebase tracking frames");

  bool hasChanged = false;
  std::vector<Release> released;
  for (Hand& hand : hands_) {
    // Taken before anything below changes the hand: it shows whether the profile has changed, and
    // StopHaptics needs the one that the hand is leaving.
    const XrPath profile = ProfileOf(hand);
    if (const XrResult result = ReadRuntimeProfile(hand); XR_FAILED(result))
      LAYER_LOG_ERROR("Failed to retrieve interaction profiles from runtime: {}", result);

    const auto frames = clock ? device->GetFrames(hand.hand) : std::vector<TrackingFramePtr>();
    const bool isTracked = !frames.empty() && frames.back()->time >= now - kOldestFrame;
    const bool wasOnController = hand.isOnController;
    hand.isOnController = ShouldUseController(hand, isTracked, now);
    // A hand on a controller is reset even while the camera sees it, so no stale pinch is left
    // when it becomes bare again.
    if (isTracked && !hand.isOnController)
      Update(hand, frames, now);
    else
      Reset(hand);

    if (wasOnController && !hand.isOnController) released.push_back({hand.path, profile});
    hasChanged |= ProfileOf(hand) != profile;
  }
  // One event for the session, even if both hands have changed.
  if (hasChanged) instance_.events.Push(session_);
  // Comes after the loop, since it weighs both hands against each other and needs the new state of
  // each.
  FollowPoses();
  return released;
}

// Without switching or without a controller the hand serves, and without a tracked hand the
// controller does. Only when both are there does HoldsController decide, so holdsController keeps
// its last verdict while the hand is out of sight.
bool HandInteraction::ShouldUseController(Hand& hand, bool isTracked, XrTime now) {
  if (!changesToControllers_ || hand.runtimeProfile == XR_NULL_PATH) return false;
  if (!isTracked) return true;
  hand.holdsController = HoldsController(hand, now);
  return hand.holdsController;
}

/// Both are there. The hand takes the controller when that moves near the palm or is pressed there, and keeps
/// it while it stays there.
bool HandInteraction::HoldsController(Hand& hand, XrTime now) {
  const XrSpace base = hand.provider->localSpace();
  const auto controller = LocateController(hand, base, now);
  // A controller that can't be located is kept only if it was held and the application merely left
  // its pose actions out of the last sync. Otherwise it counts as gone.
  if (!controller) return hand.holdsController && HasIdlePoses(hand);
  const LocatedHand located = hand.provider->LocateHandJoints(base, now);
  const Joint& palm = located.joints[XR_HAND_JOINT_PALM_EXT];
  // A hand on a controller stays there. A bare hand stays bare if its palm was last seen 60 ms
  // ago, but goes to the controller after 150 ms.
  if (!located.isActive || !palm.HasPosition())  // only for a moment, when the camera finds the hand anew
    return hand.isOnController || now - hand.lastPalm > kOldestFrame;
  hand.lastPalm = now;

  // Called before the distance is checked, because it also records the sample for the next
  // comparison. Skipping it for distant controllers would leave gaps in that history.
  const bool hasMoved = HasMoved(hand, *controller, now);
  if ((controller->pose.position - palm.pose.position).norm() > kHeldDistance) return false;
  // Being near isn't enough to take it: a controller that lies still beside the hand is ignored
  // until it moves or one of its buttons changes.
  if (!hand.isOnController) return hasMoved || HasPressed(hand);
  // Beyond the camera's range the palm's position no longer speaks for keeping the controller. If
  // the camera itself can't be located, the controller is kept.
  const Location tracker = hand.provider->LocateTracker(base, now);
  return !tracker.HasPosition() || (palm.pose.position - tracker.pose.position).norm() <= kTrackingRange;
}

/// Whether the controller could be located, if only the last sync hadn't left out those action sets.
bool HandInteraction::HasIdlePoses(const Hand& hand) const {
  const auto poses =
      actions_.FindActions(session_, hand.runtimeProfile, hand.path, XR_ACTION_TYPE_POSE_INPUT);
  // Without any pose action the answer is false, as no later sync could make the controller
  // locatable.
  return !poses.empty() && std::none_of(poses.begin(), poses.end(), [&](const BoundAction& pose) {
    return std::any_of(activeSets_.begin(), activeSets_.end(),
                       [&](const XrActiveActionSet& set) { return set.actionSet == pose.actionSet; });
  });
}

bool HandInteraction::HasMoved(Hand& hand, const Controller& controller, XrTime now) {
  // Too early for a new sample of the same controller space. The old one stays, so that slow
  // movement can add up over the whole span.
  if (hand.motion && hand.motion->controller.space == controller.space &&
      now - hand.motion->time < kMotionTime)
    return false;
  const auto before = std::exchange(hand.motion, Motion{now, controller});
  // A first sample, or one of another space, has nothing to be compared with and only starts the
  // history.
  if (!before || before->controller.space != controller.space) return false;
  const float seconds = Seconds(now - before->time);
  const Velocity velocity = VelocityBetween(before->controller.pose, controller.pose, seconds);
  return velocity.linear.norm() / seconds > 0.08f || velocity.angular.norm() / seconds > 0.8f;
}

/// Whether a button of the controller has changed with this sync.
bool HandInteraction::HasPressed(const Hand& hand) const {
  // Works for both state types, with the runtime's function passed in. A release counts as well as
  // a press, and so does a trigger that goes from 0 to 0.1.
  const auto hasChanged = [&](XrActionType type, auto state, auto function) {
    for (const BoundAction& bound : actions_.FindActions(session_, hand.runtimeProfile, hand.path, type)) {
      const XrActionStateGetInfo info{XR_TYPE_ACTION_STATE_GET_INFO, nullptr, bound.action,
                                      bound.subactionPath};
      if (XR_SUCCEEDED(function(session_, &info, &state)) && state.changedSinceLastSync) return true;
    }
    return false;
  };
  return hasChanged(XR_ACTION_TYPE_BOOLEAN_INPUT,
                    NewRecord<XrActionStateBoolean>(XR_TYPE_ACTION_STATE_BOOLEAN),
                    instance_.next.xrGetActionStateBoolean) ||
         hasChanged(XR_ACTION_TYPE_FLOAT_INPUT, NewRecord<XrActionStateFloat>(XR_TYPE_ACTION_STATE_FLOAT),
                    instance_.next.xrGetActionStateFloat);
}

/// By whatever pose of it the application uses, best by its grip.
std::optional<HandInteraction::Controller> HandInteraction::LocateController(const Hand& hand,
                                                                             XrSpace baseSpace, XrTime time) {
  auto poses = actions_.FindActions(session_, hand.runtimeProfile, hand.path, XR_ACTION_TYPE_POSE_INPUT);
  // Moves the grip poses to the front and leaves the order otherwise alone. The first pose that
  // can be located wins, so another one still serves when there is no grip.
  std::stable_partition(poses.begin(), poses.end(), [](const BoundAction& pose) {
    return pose.component && pose.component->pose == HandPoseDataType::Grip;
  });
  for (const BoundAction& pose : poses) {
    const XrSpace space = ControllerSpace(pose, hand);
    auto location = NewRecord<XrSpaceLocation>(XR_TYPE_SPACE_LOCATION);
    if (space != XR_NULL_HANDLE &&
        XR_SUCCEEDED(instance_.next.xrLocateSpace(space, baseSpace, time, &location)) &&
        Location{location.locationFlags, {}}.IsValid())
      return Controller{space, FromXr(location.pose)};
  }
  return {};
}

/// Lives as long as the session. Null when the runtime refuses it.
XrSpace HandInteraction::ControllerSpace(const BoundAction& pose, const Hand& hand) {
  // The null entry goes in before the runtime is asked and stays after a failure. The same pose is
  // thus neither requested nor logged again at each sync.
  const auto [known, isNew] =
      controllerSpaces_.try_emplace({pose.action, pose.subactionPath}, XR_NULL_HANDLE);
  if (!isNew) return known->second;
  auto info = NewRecord<XrActionSpaceCreateInfo>(XR_TYPE_ACTION_SPACE_CREATE_INFO);
  info.action = pose.action;
  info.subactionPath = pose.subactionPath;
  info.poseInActionSpace = ToXr(Pose{});
  if (const XrResult result = instance_.next.xrCreateActionSpace(session_, &info, &known->second);
      XR_FAILED(result)) {
    known->second = XR_NULL_HANDLE;
    LAYER_LOG_ERROR("Failed to create {} controller grip space: {}. Controller switching is disabled...",
                    hand.hand == XR_HAND_LEFT_EXT ? "left" : "right", result);
  }
  return known->second;
}

/// A controller that was let go must not go on trembling. One that is still held must.
void HandInteraction::StopHaptics(const Release& release) {
  for (const BoundAction& bound :
       actions_.FindActions(session_, release.profile, release.hand, XR_ACTION_TYPE_VIBRATION_OUTPUT)) {
    // Stopping with a null path silences the action on all its devices. If the left hand let go
    // while the right is still on its controller, the right path remains after the bare hands are
    // taken out, and the action is left running.
    if (bound.subactionPath == XR_NULL_PATH &&
        !actions_.PathsWithout(BareHands(), bound.action, XR_NULL_PATH).empty())
      continue;
    const XrHapticActionInfo info{XR_TYPE_HAPTIC_ACTION_INFO, nullptr, bound.action, bound.subactionPath};
    if (const XrResult result = instance_.next.xrStopHapticFeedback(session_, &info); XR_FAILED(result))
      LAYER_LOG_ERROR("Stopping haptics for path action {} on top-level path {} failed: {}",
                      actions_.NameOf(bound.action), instance_.PathToString(release.hand), result);
  }
}

// Counts as a sync in which nothing is active, so answers from before aren't repeated. With
// active_ empty, GetValue leaves the caller's state untouched.
void HandInteraction::Reset() {
  const std::lock_guard lock(mutex_);
  ++syncs_;
  active_.clear();
  for (Hand& hand : hands_) Reset(hand);
}

void HandInteraction::Reset(Hand& hand) {
  hand.isActive = false;
  hand.values = {};
}

// Expects at least one frame, ordered from old to new, which isTracked ensures for the count.
void HandInteraction::Update(Hand& hand, const std::vector<TrackingFramePtr>& frames, XrTime now) {
  hand.isActive = true;
  for (const auto& [which, strength, on, off] : kStrengths) {
    // A C++17 lambda can't capture a structured binding by itself, hence the copy under the same
    // name.
    const auto strengthIn = [&, strength = strength](const TrackingFramePtr& frame) {
      return frame->Find(hand.hand)->*strength;
    };
    // The time of the first frame that shows what the last one does.
    const auto since = [&](auto isSame) {
      // Walks back while the frames agree and aren't too old. If a pinch shows 0.5, 0.63 and 0.7
      // at 10, 20 and 30 ms, the press is dated to 20 ms, not to the sync.
      auto first = std::prev(frames.end());
      while (first != frames.begin() && (*std::prev(first))->time >= now - kOldestFrame &&
             isSame(strengthIn(*std::prev(first))))
        --first;
      return (*first)->time;
    };

    auto& [press, amount] = hand.values[static_cast<size_t>(which)];
    const float value = strengthIn(frames.back());
    // Depends on the state of the last sync, so it must be read before Set changes that.
    const float threshold = press.currentState ? off : on;
    const bool isPressed = value >= threshold;
    Set(press, XrBool32{isPressed},
        since([&](float earlier) { return (earlier >= threshold) == isPressed; }));
    Set(amount, value, since([&](float earlier) { return earlier == value; }));
  }

  auto& [press, amount] = hand.values[static_cast<size_t>(HandValue::Ready)];
  const bool isNew = !press.isActive;
  Set(press, XrBool32{XR_TRUE}, frames.back()->time);
  Set(amount, 1.f, frames.back()->time);
  // Overrides what Set has decided: unlike pinch and grasp, a hand that has just become ready is
  // announced as a change, and only in that first sync.
  press.changedSinceLastSync = amount.changedSinceLastSync = isNew;
}

/// A pose that isn't asked for one hand follows one source for as long as that is active.
void HandInteraction::FollowPoses() {
  for (const Binding& binding : active_) {
    const auto action = actions_.FindAction(binding.action);
    if (!action || action->type != XR_ACTION_TYPE_POSE_INPUT) continue;
    const std::vector<XrPath> own = UsersOf(OwnBindings(active_, binding.action, XR_NULL_PATH));
    const auto isActive = [&](XrPath source) {
      // A null source stands for the runtime, and the other sources are the two hands.
      if (source == XR_NULL_PATH) return !action->isDestroyed && IsRuntimePoseActive(binding.action, own);
      return std::find(own.begin(), own.end(), source) != own.end() && FindHand(source)->isActive;
    };
    const XrPath first = own.empty() ? XR_NULL_PATH : own.front();
    XrPath& followed = followed_.try_emplace(binding.action, first).first->second;
    // The present source comes first and is kept while active, even if the other hand appears. If
    // it is lost, the runtime is tried, then left, then right. With none active, the choice falls
    // back to the first hand bound to the action.
    const XrPath sources[] = {followed, XR_NULL_PATH, hands_[0].path, hands_[1].path};
    const auto found = std::find_if(std::begin(sources), std::end(sources), isActive);
    followed = found == std::end(sources) ? first : *found;
  }
}

/// The runtime chooses among all controllers. It must not choose one whose hand the layer serves.
bool HandInteraction::IsRuntimePoseActive(XrAction action, const std::vector<XrPath>& own) {
  // A bare hand may still have a controller known to the runtime, lying somewhere. Asked with a
  // null path, the runtime could pick just that one, so it isn't asked at all.
  for (const XrPath user : own)
    if (FindHand(user)->runtimeProfile != XR_NULL_PATH) return false;
  const XrActionStateGetInfo info{XR_TYPE_ACTION_STATE_GET_INFO, nullptr, action, XR_NULL_PATH};
  auto state = NewRecord<XrActionStatePose>(XR_TYPE_ACTION_STATE_POSE);
  return !actions_.PathsWithout(own, action, XR_NULL_PATH).empty() &&
         XR_SUCCEEDED(instance_.next.xrGetActionStatePose(session_, &info, &state)) && state.isActive;
}

/// Each hand speaks for itself, and the runtime for all that the layer doesn't serve.
template <typename State, typename Function>
void HandInteraction::Combine(Function next, const XrActionStateGetInfo& info,
                              const std::vector<ActionPath>& bindings, State& state) {
  auto sum = NewRecord<State>(state.type);
  sum.next = state.next;
  // Asks path by path and not with a null path, whose answer would mix in controllers of the bare
  // hands. A path that fails is left out of the sum.
  for (const XrPath path : actions_.PathsWithout(UsersOf(bindings), info.action, info.subactionPath)) {
    XrActionStateGetInfo part = info;
    part.subactionPath = path;
    auto answer = NewRecord<State>(state.type);
    if (XR_SUCCEEDED(next(session_, &part, &answer))) Add(sum, answer);
  }
  for (const ActionPath& binding : bindings) {
    // The State type picks the entry: a boolean action gets the press, a float action the amount.
    if (binding.component && binding.component->value)
      Add(sum, std::get<State>(
                   FindHand(binding.topLevel)->values[static_cast<size_t>(*binding.component->value)]));
    else
      LAYER_LOG_ERROR("Requested value for XrPath {}", instance_.PathToString(binding.path));
  }
  state = sum;
}

/// An action also changes when another one serves it than at the last sync: a pinch ends when the hand is
/// lost, even if a controller answers now.
template <typename State>
void HandInteraction::CompareWithLast(const XrActionStateGetInfo& info, State& state) {
  Answer& last = answers_[{info.action, info.subactionPath}];
  const auto value = static_cast<float>(state.currentState);
  // Asked again within the same sync, the action must report the same change and time, even though
  // the value was combined anew.
  if (last.sync == syncs_) {
    state.changedSinceLastSync = last.hasChanged;
    state.lastChangeTime = last.lastChange;
    return;
  }
  // Only the directly preceding sync can be compared, and only if the action was active in both.
  // If a pinch gives way to a controller that is also pressed, the value stays 1 and a change that
  // its source reports is cleared.
  if (last.sync + 1 == syncs_ && last.isActive && state.isActive) {
    const bool hasChanged = value != last.value;
    // The change came from switching sources, which has no time of its own, so the present time
    // stands in.
    if (hasChanged && !state.changedSinceLastSync) state.lastChangeTime = EstimateNow();
    state.changedSinceLastSync = hasChanged;
  }
  last = {syncs_, state.isActive, value, state.changedSinceLastSync, state.lastChangeTime};
}

template <typename State, typename Function>
XrResult HandInteraction::GetValue(Function next, const XrActionStateGetInfo& info, State& state) {
  const std::lock_guard lock(mutex_);
  const bool isBound = std::any_of(active_.begin(), active_.end(),
                                   [&](const Binding& binding) { return binding.action == info.action; });
  if (!isBound) return XR_SUCCESS;
  const std::vector<ActionPath> bindings = OwnBindings(active_, info.action, info.subactionPath);
  // Without a bare hand for the action, state is used as it came in, so the caller must have
  // filled it already.
  if (!bindings.empty()) Combine(next, info, bindings, state);
  CompareWithLast(info, state);
  return XR_SUCCESS;
}

XrResult HandInteraction::GetActionState(const XrActionStateGetInfo& info, XrActionStateBoolean& state) {
  return GetValue(instance_.next.xrGetActionStateBoolean, info, state);
}

XrResult HandInteraction::GetActionState(const XrActionStateGetInfo& info, XrActionStateFloat& state) {
  return GetValue(instance_.next.xrGetActionStateFloat, info, state);
}

XrResult HandInteraction::GetActionState(const XrActionStateGetInfo& info, XrActionStatePose& state) {
  const auto pose = FindPose(info.action, info.subactionPath);
  if (!pose) return XR_SUCCESS;
  if (!pose->component || !pose->component->pose) {
    LAYER_LOG_ERROR("Requested Pose for XrPath {}", instance_.PathToString(pose->path));
    return XR_ERROR_PATH_UNSUPPORTED;
  }
  // Taken only now, because FindPose locks and releases mutex_ itself.
  const std::lock_guard lock(mutex_);
  state.isActive = FindHand(pose->topLevel)->isActive;
  return XR_SUCCESS;
}

std::optional<ActionPath> HandInteraction::FindPose(XrAction action, XrPath subactionPath) {
  const std::lock_guard lock(mutex_);
  const auto followed = followed_.find(action);
  // A pose asked for without a hand goes to the source that FollowPoses chose. If that is the
  // runtime, its null path matches no binding and the result is empty.
  const bool isFree = subactionPath == XR_NULL_PATH && followed != followed_.end();
  for (const ActionPath& binding : OwnBindings(active_, action, subactionPath))
    if (!isFree || binding.topLevel == followed->second) return binding;
  return {};
}

XrResult HandInteraction::Locate(const ActionPath& pose, XrSpace baseSpace, XrTime time,
                                 const Pose& poseInSpace, XrSpaceLocation& location) {
  if (!pose.component || !pose.component->pose) {
    LAYER_LOG_ERROR("xrLocateSpace was called for a non-supported path: {}",
                    instance_.PathToString(pose.path));
    return XR_ERROR_PATH_UNSUPPORTED;
  }
  HandProvider& provider = *FindHand(pose.topLevel)->provider;
  // The joints are located for the requested time, so the pose isn't tied to the frames of the
  // last sync.
  return provider.CopyPose(*pose.component->pose, baseSpace, time, provider.LocateHandJoints(baseSpace, time),
                           poseInSpace, location);
}

// Empty when no bare hand serves the source. For the left hand, the user and profile flags
// together give "Left Hand", and the component flag appends the component's name if there is one.
std::optional<std::string> HandInteraction::FindName(XrPath source, XrInputSourceLocalizedNameFlags parts) {
  const std::lock_guard lock(mutex_);
  for (const auto& [action, path] : actions_.GetBindings(profile_)) {
    const Hand* const hand = path.path == source ? FindHand(path.topLevel) : nullptr;
    if (!hand || hand->isOnController) continue;
    std::vector<std::string_view> name;
    if (parts & XR_INPUT_SOURCE_LOCALIZED_NAME_USER_PATH_BIT)
      name.push_back(hand->hand == XR_HAND_LEFT_EXT ? "Left" : "Right");
    if (parts & XR_INPUT_SOURCE_LOCALIZED_NAME_INTERACTION_PROFILE_BIT) name.push_back("Hand");
    if (parts & XR_INPUT_SOURCE_LOCALIZED_NAME_COMPONENT_BIT && path.component)
      name.push_back(path.component->name);
    return fmt::format("{}", fmt::join(name, " "));
  }
  return {};
}

}  // namespace Zorvalith::OpenXR
