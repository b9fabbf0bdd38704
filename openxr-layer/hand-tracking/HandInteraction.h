#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "hand-tracking/ActionPath.h"
#include "hand-tracking/HandProvider.h"

namespace Zorvalith::OpenXR {

constexpr const char* kExtHandInteractionProfile = "/interaction_profiles/ext/hand_interaction_ext";
constexpr const char* kMsftHandInteractionProfile = "/interaction_profiles/microsoft/hand_interaction";

/// Serves the hand-interaction profiles of a session: hands take the place of controllers.
///
/// Where the application also uses controllers, each hand is served by the runtime while it holds one, and by
/// the layer otherwise. Poses decide that when they are located, and it takes effect with the next sync.
///
/// Lives until its session is destroyed. Any thread may call it.
class HandInteraction : public TrackingConsumer {
 public:
  /// `gripAction` is the application's action for the pose of a controller, where it has one. Throws when the
  /// runtime can't tell its profiles.
  HandInteraction(const LayerInstance& instance, HandProviders& providers, XrSession session, XrPath profile,
                  std::optional<XrAction> gripAction);

  /// The profile that the layer serves.
  XrPath profile() const { return profile_; }
  bool IsHand(XrPath topLevel) const { return topLevel == leftPath_ || topLevel == rightPath_; }
  bool IsOnController(XrPath topLevel);
  bool IsAnyOnController() { return IsOnController(leftPath_) || IsOnController(rightPath_); }
  bool AreBothOnController() { return IsOnController(leftPath_) && IsOnController(rightPath_); }
  /// The runtime's profile while the hand is on its controller, otherwise the layer's.
  XrPath EffectiveProfile(XrPath topLevel);

  /// A hand that has let go of its controller, and the controller's profile.
  struct Release {
    XrPath topLevel;
    XrPath profile;
  };
  /// Takes over the latest values and carries out the changes between hands and controllers.
  std::vector<Release> SyncActions();
  /// The session has lost the focus.
  void Reset();

  /// `state` holds the runtime's answer, which counts for hands that are on their controllers.
  XrResult GetActionState(XrPath subactionPath, const std::vector<ActionPath>& bindings,
                          XrActionStateBoolean& state);
  XrResult GetActionState(XrPath subactionPath, const std::vector<ActionPath>& bindings,
                          XrActionStateFloat& state);
  XrResult GetActionState(XrPath subactionPath, const std::vector<ActionPath>& bindings,
                          XrActionStatePose& state);

  XrResult LocateActionSpace(XrSpace space, XrSpace baseSpace, XrTime time, const ActionPath& binding,
                             const Pose& poseInSpace, XrSpaceLocation& location);

  /// "Left Hand Grip", or the parts of it that are asked for. The source belongs to a hand.
  std::string GetLocalizedName(const ActionPath& source, XrInputSourceLocalizedNameFlags parts) const;

  /// The runtime has changed its profiles. Whether the application must not know.
  bool OnInteractionProfileChanged();

 private:
  /// A value that can be read as a number or as a button.
  struct Value {
    bool isPressed = false;
    bool pressChanged = false;
    XrTime pressTime = 0;
    float amount = 0;
    bool amountChanged = false;
    XrTime amountTime = 0;
  };
  struct Motion {
    XrTime time;
    Pose controller;
  };
  struct Hand {
    Hand(XrHandEXT hand, XrPath topLevel, std::shared_ptr<HandProvider> provider)
        : hand(hand), topLevel(topLevel), provider(std::move(provider)) {}

    XrHandEXT hand;
    XrPath topLevel;
    std::shared_ptr<HandProvider> provider;
    XrPath runtimeProfile = XR_NULL_PATH;
    XrSpace grip = XR_NULL_HANDLE;  ///< of the controller; null when hands don't change to controllers
    bool isOnController = false;
    bool wantsChange = false;
    float controllerDistance = 20;  ///< from the palm, in metres
    std::optional<Motion> motion;   ///< the controller's, a quarter of a second ago
    bool isActive = false;
    std::array<Value, 3> values;  ///< by HandValue
  };

  Hand* FindHand(XrPath topLevel);
  Hand& HandOrRight(XrPath topLevel) { return topLevel == leftPath_ ? hands_[0] : hands_[1]; }
  XrResult ReadRuntimeProfiles();
  void CreateGripSpaces(XrAction action);

  static void Reset(Hand& hand);
  static void UpdateValue(Hand& hand, HandValue value, float VESK_HAND::*strength,
                          const std::vector<TrackingFramePtr>& frames, XrTime now);
  static void SetReady(Hand& hand, XrTime time);
  void UpdateHand(Hand& hand, const std::vector<TrackingFramePtr>& frames, XrTime now);
  bool ChangeWhereWanted(Hand& hand);

  /// The values of the bindings whose hands are tracked.
  std::vector<const Value*> ActiveValues(const std::vector<ActionPath>& bindings);
  template <typename State>
  void KeepControllers(XrPath subactionPath, State& state);

  bool ShouldChange(Hand& hand, const LocatedHand& located, XrSpace baseSpace, XrTime time) const;

  const XrSession session_;
  const XrPath profile_;
  const XrPath leftPath_;
  const XrPath rightPath_;

  std::mutex mutex_;           ///< guards everything below and the base
  std::array<Hand, 2> hands_;  ///< left, right
};

}  // namespace Zorvalith::OpenXR
