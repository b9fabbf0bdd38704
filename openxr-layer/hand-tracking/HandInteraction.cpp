/*
 * Decides for each hand whether the application gets the tracked hand or the runtime's controller,
 * and answers its action queries to match. SyncActions turns tracking frames into pinch, grasp and
 * ready values, which the GetActionState overloads merge into the runtime's answer until the next
 * sync. A wish to change sides is only noted, while states are read, spaces located or profiles
 * changed; SyncActions carries it out, so a hand doesn't change sides between two syncs. The
 * hands' state is guarded by one mutex, and the helpers that work on a hand expect their caller to
 * hold it.
 */
#include "hand-tracking/HandInteraction.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "common/Config.h"
#include "common/Logging.h"
#include "common/Names.h"

namespace Zorvalith::OpenXR {
namespace {

constexpr XrDuration kMillisecond = 1'000'000;
// Serves twice: a hand whose newest frame is older counts as lost, and UpdateValue looks no
// further back than this.
constexpr XrDuration kOldestFrame = 100 * kMillisecond;
// The least time between the two controller poses that ShouldChange compares.
constexpr XrDuration kMotionTime = 250 * kMillisecond;
constexpr float kHeldDistance = 0.14f;  // from the palm to a controller in the hand, in metres
constexpr float kTrackingRange = 2.5f;  // of the camera, in metres

struct Thresholds {
  float on;
  float off;
};
// The gap between the two keeps a wavering hand from flickering: a pinch of 0.5 holds a press but
// can't begin one. Ready needs no entry, since SetReady uses no threshold.
constexpr Thresholds kThresholds[] = {{0.62f, 0.3f}, {0.93f, 0.55f}};  // by HandValue

}  // namespace

HandInteraction::HandInteraction(const LayerInstance& instance, HandProviders& providers, XrSession session,
                                 XrPath profile, std::optional<XrAction> gripAction)
    : TrackingConsumer(instance),
      session_(session),
      profile_(profile),
      leftPath_(instance.StringToPath("/user/hand/left")),
      rightPath_(instance.StringToPath("/user/hand/right")),
      hands_{Hand{XR_HAND_LEFT_EXT, leftPath_, providers.Get(instance, session, XR_HAND_LEFT_EXT)},
             Hand{XR_HAND_RIGHT_EXT, rightPath_, providers.Get(instance, session, XR_HAND_RIGHT_EXT)}} {
  if (const XrResult result = ReadRuntimeProfiles(); XR_FAILED(result))
    throw std::runtime_error(fmt::format("Failed to update interaction profiles from runtime: {}", result));
  // EffectiveProfile gives profile_ for a hand off its controller, so an event is due when the
  // runtime's own profile differs for either hand.
  if (hands_[0].runtimeProfile != profile_ || hands_[1].runtimeProfile != profile_)
    instance_.events.Push(session_);

  if (gripAction && Config::Current()->feature_hand_interaction_controller_switching)
    CreateGripSpaces(*gripAction);
  else
    LAYER_LOG_DEBUG(
        "Controller switching is disabled. Skipping setting up controller grip action space......");
}

void HandInteraction::CreateGripSpaces(XrAction action) {
  // Kept aside until both exist. If either fails, both grips stay as they were, and a null grip
  // keeps LocateActionSpace from asking ShouldChange.
  std::array<XrSpace, 2> spaces{};
  for (size_t i = 0; i < hands_.size(); ++i) {
    auto info = NewRecord<XrActionSpaceCreateInfo>(XR_TYPE_ACTION_SPACE_CREATE_INFO);
    info.action = action;
    info.subactionPath = hands_[i].topLevel;
    info.poseInActionSpace = ToXr(Pose{});
    const XrResult result = instance_.next.xrCreateActionSpace(session_, &info, &spaces[i]);
    if (XR_SUCCEEDED(result)) continue;
    LAYER_LOG_ERROR("Failed to create {} controller grip space: {}. Controller switching is disabled...",
                    i == 0 ? "left" : "right", result);
    return;
  }
  for (size_t i = 0; i < hands_.size(); ++i) hands_[i].grip = spaces[i];
  LAYER_LOG_DEBUG(
      "Controller grip set up and cached ready for on demand controller switching in Hand Interaction.");
}

XrResult HandInteraction::ReadRuntimeProfiles() {
  for (Hand& hand : hands_) {
    auto state = NewRecord<XrInteractionProfileState>(XR_TYPE_INTERACTION_PROFILE_STATE);
    const XrResult result = instance_.next.xrGetCurrentInteractionProfile(session_, hand.topLevel, &state);
    if (XR_FAILED(result)) return result;
    hand.runtimeProfile = state.interactionProfile;
  }
  return XR_SUCCESS;
}

HandInteraction::Hand* HandInteraction::FindHand(XrPath topLevel) {
  for (Hand& hand : hands_)
    if (hand.topLevel == topLevel) return &hand;
  LAYER_LOG_ERROR("Requested action state for a non-hand path: {}", instance_.PathToString(topLevel));
  return nullptr;
}

bool HandInteraction::IsOnController(XrPath topLevel) {
  const std::lock_guard lock(mutex_);
  return HandOrRight(topLevel).isOnController;
}

XrPath HandInteraction::EffectiveProfile(XrPath topLevel) {
  const std::lock_guard lock(mutex_);
  const Hand& hand = HandOrRight(topLevel);
  return hand.isOnController ? hand.runtimeProfile : profile_;
}

void HandInteraction::Reset() {
  const std::lock_guard lock(mutex_);
  for (Hand& hand : hands_) Reset(hand);
}

// Leaves isOnController and wantsChange alone, so a hand that is lost keeps its side and its
// pending wish. Clearing Ready as well makes the next SetReady report it as new.
void HandInteraction::Reset(Hand& hand) {
  hand.isActive = false;
  hand.values = {};
}

std::vector<HandInteraction::Release> HandInteraction::SyncActions() {
  const std::lock_guard lock(mutex_);
  const auto device = GetDevice();
  // One sample of the clocks serves both hands. Without a device or a time, hands off their
  // controllers are reset below, and none keeps a press from an earlier sync.
  const auto now = device ? SampleClocks() : std::nullopt;
  if (device && !now) LAYER_LOG_WARN("Failed to get current XrTime, unable to rebase tracking frames");

  // The hands that let go of their controllers in this very sync, each with the runtime profile it
  // had there.
  std::vector<Release> released;
  for (Hand& hand : hands_) {
    // Also without a camera: controllers must still work then.
    if (ChangeWhereWanted(hand) && !hand.isOnController)
      released.push_back({hand.topLevel, hand.runtimeProfile});
    // ChangeWhereWanted cleared the values when the hand took its controller; skipping the update
    // keeps them so, and ActiveValues finds nothing to mix into the controller's state.
    if (hand.isOnController) continue;
    if (now)
      UpdateHand(hand, device->GetFrames(hand.hand), *now);
    else
      Reset(hand);
  }
  return released;
}

bool HandInteraction::ChangeWhereWanted(Hand& hand) {
  // Taking the wish away while reading it makes one wish flip the hand once, however many calls
  // have asked for it.
  if (!std::exchange(hand.wantsChange, false)) return false;
  hand.isOnController = !hand.isOnController;
  // Otherwise a pinch held at this moment would live on beside the controller's buttons.
  if (hand.isOnController) Reset(hand);
  instance_.events.Push(session_);
  return true;
}

void HandInteraction::UpdateHand(Hand& hand, const std::vector<TrackingFramePtr>& frames, XrTime now) {
  // The last frame is the newest. The empty test must come first, as back() needs an element.
  if (frames.empty() || frames.back()->time < now - kOldestFrame) return Reset(hand);
  UpdateValue(hand, HandValue::Pinch, &VESK_HAND::pinch_strength, frames, now);
  UpdateValue(hand, HandValue::Grasp, &VESK_HAND::grab_strength, frames, now);
  SetReady(hand, frames.back()->time);
  // Set last, because UpdateValue still reads the flag as the previous sync left it: after a
  // reset, the first values are taken over without being reported as changes.
  hand.isActive = true;
}

void HandInteraction::UpdateValue(Hand& hand, HandValue which, float VESK_HAND::*strength,
                                  const std::vector<TrackingFramePtr>& frames, XrTime now) {
  // Find's result is used without a test for null, so each frame passed in must contain this hand.
  const auto amountIn = [&](const TrackingFramePtr& frame) { return frame->Find(hand.hand)->*strength; };
  Value& value = hand.values[static_cast<size_t>(which)];
  const Thresholds& thresholds = kThresholds[static_cast<size_t>(which)];
  const float amount = amountIn(frames.back());
  // Cleared before the early returns, so that a change is reported for one sync only.
  value.amountChanged = value.pressChanged = false;
  if (amount == value.amount) return;

  // The change is as old as the first frame that shows it.
  auto first = std::prev(frames.end());
  while (first != frames.begin() && (*std::prev(first))->time >= now - kOldestFrame &&
         amountIn(*std::prev(first)) != amount)
    --first;

  value.amount = amount;
  value.amountTime = (*first)->time;
  value.amountChanged = hand.isActive;
  // A held pinch of 0.3 stays pressed and 0.29 releases it; a new press needs 0.62.
  const bool isPressed = value.isPressed ? amount >= thresholds.off : amount >= thresholds.on;
  if (isPressed == value.isPressed) return;
  value.isPressed = isPressed;
  value.pressTime = value.amountTime;
  value.pressChanged = hand.isActive;
}

// A hand is ready for as long as it is active, so the value is set once after a reset and then
// keeps its time. Unlike pinch and grasp, it reports a change in that first sync too.
void HandInteraction::SetReady(Hand& hand, XrTime time) {
  Value& ready = hand.values[static_cast<size_t>(HandValue::Ready)];
  const bool isNew = !ready.isPressed;
  ready.pressChanged = ready.amountChanged = isNew;
  if (!isNew) return;
  ready.isPressed = true;
  ready.amount = 1;
  ready.pressTime = ready.amountTime = time;
}

/// Keeps the runtime's answer only where it speaks for a hand on its controller.
template <typename State>
void HandInteraction::KeepControllers(XrPath subactionPath, State& state) {
  // A button pressed on a controller that lies in the hand asks for the controller.
  Hand& hand = HandOrRight(subactionPath);
  // Only a wish: this query is still answered for the hand as it is now, and the next SyncActions
  // switches.
  if (!hand.isOnController && state.changedSinceLastSync && hand.controllerDistance < kHeldDistance)
    hand.wantsChange = true;

  // Without a subaction path the runtime's answer covers both hands at once, so it is kept as soon
  // as either is on its controller.
  const bool meansBoth = subactionPath == XR_NULL_PATH;
  if (hand.isOnController || (meansBoth && (hands_[0].isOnController || hands_[1].isOnController))) return;
  // Leaves a neutral state, into which the overloads below merge the hands' values with |=, max
  // and a comparison of strengths.
  state.isActive = state.changedSinceLastSync = XR_FALSE;
  state.currentState = 0;
  state.lastChangeTime = 0;
}

// The pointers lead into hands_, so they may be used only while the mutex is held. An inactive
// hand is passed over silently, a binding that has no value with an error in the log.
std::vector<const HandInteraction::Value*> HandInteraction::ActiveValues(
    const std::vector<ActionPath>& bindings) {
  std::vector<const Value*> values;
  for (const ActionPath& binding : bindings) {
    const Hand* const hand = FindHand(binding.topLevel);
    if (!hand) continue;
    if (!binding.component || !binding.component->value)
      LAYER_LOG_ERROR("Requested value for XrPath {}", instance_.PathToString(binding.path));
    else if (hand->isActive)
      values.push_back(&hand->values[static_cast<size_t>(*binding.component->value)]);
  }
  return values;
}

XrResult HandInteraction::GetActionState(XrPath subactionPath, const std::vector<ActionPath>& bindings,
                                         XrActionStateBoolean& state) {
  const std::lock_guard lock(mutex_);
  KeepControllers(subactionPath, state);
  for (const Value* value : ActiveValues(bindings)) {
    state.isActive = XR_TRUE;
    // Several bindings act as one button: pressed when one of them is, changed when one of them
    // has, as of the latest change.
    state.currentState |= XrBool32{value->isPressed};
    state.changedSinceLastSync |= XrBool32{value->pressChanged};
    state.lastChangeTime = std::max(state.lastChangeTime, value->pressTime);
  }
  return XR_SUCCESS;
}

XrResult HandInteraction::GetActionState(XrPath subactionPath, const std::vector<ActionPath>& bindings,
                                         XrActionStateFloat& state) {
  const std::lock_guard lock(mutex_);
  KeepControllers(subactionPath, state);
  for (const Value* value : ActiveValues(bindings)) {
    state.isActive = XR_TRUE;
    // An equal amount goes through and replaces the one before. So a hand at 0 still fills in its
    // change flag and time over the cleared state.
    if (std::abs(value->amount) < std::abs(state.currentState)) continue;  // the strongest counts
    state.currentState = value->amount;
    state.changedSinceLastSync = value->amountChanged;
    state.lastChangeTime = value->amountTime;
  }
  return XR_SUCCESS;
}

// A pose can't be merged, so the first binding alone decides; the list must not be empty.
XrResult HandInteraction::GetActionState(XrPath, const std::vector<ActionPath>& bindings,
                                         XrActionStatePose& state) {
  const std::lock_guard lock(mutex_);
  const ActionPath& binding = bindings.front();
  const Hand* const hand = FindHand(binding.topLevel);
  if (!hand) return XR_ERROR_PATH_UNSUPPORTED;
  // The state already holds the runtime's answer, which is right for a controller.
  if (hand->isOnController) return XR_SUCCESS;
  if (!binding.component || !binding.component->pose) {
    LAYER_LOG_ERROR("Requested Pose for XrPath {}", instance_.PathToString(binding.path));
    return XR_ERROR_PATH_UNSUPPORTED;
  }
  state.isActive = hand->isActive;
  return XR_SUCCESS;
}

XrResult HandInteraction::LocateActionSpace(XrSpace space, XrSpace baseSpace, XrTime time,
                                            const ActionPath& binding, const Pose& poseInSpace,
                                            XrSpaceLocation& location) {
  const std::lock_guard lock(mutex_);
  Hand* const hand = FindHand(binding.topLevel);
  if (!hand) return XR_ERROR_PATH_UNSUPPORTED;
  // Located even for a hand on its controller, because ShouldChange needs the palm to tell when
  // the two part.
  const LocatedHand located = hand->provider->LocateHandJoints(baseSpace, time);
  // A standing wish isn't asked about again, so a later call in the same frame can't withdraw it
  // before the next sync.
  if (hand->grip != XR_NULL_HANDLE && !hand->wantsChange)
    hand->wantsChange = ShouldChange(*hand, located, baseSpace, time);
  if (hand->isOnController) return instance_.next.xrLocateSpace(space, baseSpace, time, &location);

  if (!binding.component || !binding.component->pose) {
    LAYER_LOG_ERROR("xrLocateSpace was called for a non-supported path: {}",
                    instance_.PathToString(binding.path));
    return XR_ERROR_PATH_UNSUPPORTED;
  }
  hand->provider->CopyPose(*binding.component->pose, baseSpace, time, located, poseInSpace, location);
  return XR_SUCCESS;
}

/// Whether a hand should take its controller, or let go of it. It takes the controller when that moves near
/// the palm, or when it alone is seen.
bool HandInteraction::ShouldChange(Hand& hand, const LocatedHand& located, XrSpace baseSpace,
                                   XrTime time) const {
  auto grip = NewRecord<XrSpaceLocation>(XR_TYPE_SPACE_LOCATION);
  const XrResult result = instance_.next.xrLocateSpace(hand.grip, baseSpace, time, &grip);
  // The result says whether to change, not which side is wanted. A controller that can't be
  // located is let go of: true for a hand on it, false for one that is off it already.
  if (XR_FAILED(result) || !Location{grip.locationFlags, {}}.IsValid()) return hand.isOnController;
  const Joint& palm = located.joints[XR_HAND_JOINT_PALM_EXT];
  // Here the controller alone is seen, so the answer is the reverse: a hand off its controller
  // takes it, one on it stays.
  if (!located.isActive || !palm.HasPosition()) return !hand.isOnController;

  const Pose controller = FromXr(grip.pose);
  // Remembered for KeepControllers, which has no pose at hand when a button is pressed.
  hand.controllerDistance = (controller.position - palm.pose.position).norm();
  // The first pose only starts the measurement, as there is nothing to compare it with.
  if (!hand.motion) {
    hand.motion = {time, controller};
    return false;
  }
  const bool isDue = time - hand.motion->time >= kMotionTime;
  // The stored pose is replaced only once it is 250 ms old. With calls every 10 ms, about 25 of
  // them compare against the same pose before it moves on.
  const Motion before = isDue ? std::exchange(*hand.motion, {time, controller}) : *hand.motion;
  if (hand.isOnController) {
    const Location tracker = hand.provider->LocateTracker(baseSpace, time);
    const bool isOutOfRange =
        tracker.HasPosition() && (palm.pose.position - tracker.pose.position).norm() > kTrackingRange;
    return isOutOfRange || hand.controllerDistance > kHeldDistance;
  }
  // Between two due moments the answer stays no, even for a near controller. Being due also means
  // that seconds is at least 0.25, so the divisions below can't meet zero.
  if (!isDue || hand.controllerDistance >= kHeldDistance) return false;
  const float seconds = Seconds(time - before.time);
  const Velocity velocity = VelocityBetween(before.controller, controller, seconds);
  return velocity.linear.norm() / seconds > 0.08f || velocity.angular.norm() / seconds > 0.8f;
}

// Joins the requested parts with spaces in a fixed order: all three for the left hand's aim give
// "Left Hand Aim". A source without a component simply lacks the last part.
std::string HandInteraction::GetLocalizedName(const ActionPath& source,
                                              XrInputSourceLocalizedNameFlags parts) const {
  std::string name;
  const auto add = [&](std::string_view part) {
    if (!name.empty()) name += ' ';
    name += part;
  };
  if (parts & XR_INPUT_SOURCE_LOCALIZED_NAME_USER_PATH_BIT)
    add(source.topLevel == leftPath_ ? "Left" : "Right");
  if (parts & XR_INPUT_SOURCE_LOCALIZED_NAME_INTERACTION_PROFILE_BIT) add("Hand");
  if (parts & XR_INPUT_SOURCE_LOCALIZED_NAME_COMPONENT_BIT && source.component) add(source.component->name);
  return name;
}

// Returns false only when a hand on its controller has been given another profile that isn't null.
// A failed query is logged and counts as true.
bool HandInteraction::OnInteractionProfileChanged() {
  const std::lock_guard lock(mutex_);
  // Copied first, because ReadRuntimeProfiles overwrites the profiles in place.
  const std::array<XrPath, 2> before{hands_[0].runtimeProfile, hands_[1].runtimeProfile};
  if (const XrResult result = ReadRuntimeProfiles(); XR_FAILED(result)) {
    LAYER_LOG_ERROR("Failed to retrieve interaction profiles from runtime: {}", result);
    return true;
  }
  for (size_t i = 0; i < hands_.size(); ++i) {
    Hand& hand = hands_[i];
    if (hand.runtimeProfile == before[i]) continue;
    LAYER_LOG_DEBUG("Interaction profile for {}-hand changed from {} to {}", i == 0 ? "left" : "right",
                    instance_.PathToString(before[i]), instance_.PathToString(hand.runtimeProfile));
    // For a hand off its controller EffectiveProfile still gives profile_, so nothing changes for
    // the application.
    if (!hand.isOnController) continue;
    if (hand.runtimeProfile != XR_NULL_PATH) return false;
    // The controller has no profile any more, so the hand lets go of it at the next sync.
    hand.wantsChange = true;
  }
  return true;
}

}  // namespace Zorvalith::OpenXR
