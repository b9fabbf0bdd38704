#pragma once

#include <array>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "api-layer/InteractionState.h"
#include "hand-tracking/HandProvider.h"

namespace Zorvalith::OpenXR {

constexpr const char* kExtHandInteractionProfile = "/interaction_profiles/ext/hand_interaction_ext";
constexpr const char* kMsftHandInteractionProfile = "/interaction_profiles/microsoft/hand_interaction";

/// Serves the hand-interaction profiles of a session: hands take the place of controllers.
///
/// `SyncActions` decides for each hand who serves it: the layer a bare hand, the runtime one on its
/// controller. Until the next sync, everything else follows from that, however the application binds its
/// actions: states, poses, profiles, sources and vibration. What the hand profile doesn't bind is always the
/// runtime's.
///
/// Lives until its session is destroyed. Any thread may call it.
class HandInteraction : public TrackingConsumer {
 public:
  /// Throws when the runtime can't tell its profiles.
  HandInteraction(const LayerInstance& instance, const InteractionState& actions, HandProviders& providers,
                  XrSession session, XrPath profile);

  /// Call it after the runtime's own sync of the same action sets.
  void SyncActions(const std::vector<XrActiveActionSet>& active);
  /// The session has lost the focus.
  void Reset();

  /// The hands that the layer serves now.
  std::vector<XrPath> BareHands();
  /// What the application is told for a hand; nothing for other users than hands.
  std::optional<XrPath> FindProfile(XrPath user);
  /// Whether the application needs no other news of profiles than those of `SyncActions`: it uses nothing but
  /// hands, not a gamepad, say.
  bool TellsOfEveryProfile() const;

  /// The bindings of an action that the layer answers for now; none when only the runtime does.
  std::vector<ActionPath> FindBindings(XrAction action);
  /// "Left Hand Grip", or the parts of it that are asked for; nothing for a source of the runtime.
  std::optional<std::string> FindName(XrPath source, XrInputSourceLocalizedNameFlags parts);

  /// `state` holds the runtime's answer, and the layer's after the call where that counts.
  XrResult GetActionState(const XrActionStateGetInfo& info, XrActionStateBoolean& state);
  XrResult GetActionState(const XrActionStateGetInfo& info, XrActionStateFloat& state);
  XrResult GetActionState(const XrActionStateGetInfo& info, XrActionStatePose& state);

  /// The binding that a pose follows, for its state and its location alike; nothing when it is the runtime's.
  std::optional<ActionPath> FindPose(XrAction action, XrPath subactionPath);
  XrResult Locate(const ActionPath& pose, XrSpace baseSpace, XrTime time, const Pose& poseInSpace,
                  XrSpaceLocation& location);

 private:
  /// As a button and as a number.
  using Value = std::tuple<XrActionStateBoolean, XrActionStateFloat>;

  struct Controller {
    XrSpace space;
    Pose pose;
  };
  struct Motion {
    XrTime time;
    Controller controller;
  };
  struct Hand {
    XrHandEXT hand;
    XrPath path;
    std::shared_ptr<HandProvider> provider;
    XrPath runtimeProfile = XR_NULL_PATH;  ///< of the controller, if there is one
    bool isOnController = false;
    bool holdsController = false;  ///< when both were last located
    std::optional<Motion> motion;  ///< of the controller, up to a quarter of a second ago
    XrTime lastPalm = 0;           ///< when the palm was located beside a controller
    bool isActive = false;         ///< bare and tracked
    std::array<Value, 3> values;   ///< by HandValue
  };

  /// What the application was told of an action.
  struct Answer {
    uint64_t sync;  ///< which one it belongs to
    XrBool32 isActive;
    float value;
    XrBool32 hasChanged;
    XrTime lastChange;
  };

  /// A hand that has let go of its controller, and the controller's profile.
  struct Release {
    XrPath hand;
    XrPath profile;
  };

  Hand* FindHand(XrPath user);
  XrPath ProfileOf(const Hand& hand) const { return hand.isOnController ? hand.runtimeProfile : profile_; }
  XrResult ReadRuntimeProfile(Hand& hand) const;
  /// Of these bindings, the ones of an action that the layer serves now. Without a subaction path, those of
  /// both hands.
  std::vector<ActionPath> OwnBindings(const std::vector<Binding>& bindings, XrAction action,
                                      XrPath subactionPath);

  std::vector<Release> ChooseServers(const std::vector<XrActiveActionSet>& active);
  bool ShouldUseController(Hand& hand, bool isTracked, XrTime now);
  bool HoldsController(Hand& hand, XrTime now);
  bool HasIdlePoses(const Hand& hand) const;
  static bool HasMoved(Hand& hand, const Controller& controller, XrTime now);
  bool HasPressed(const Hand& hand) const;
  std::optional<Controller> LocateController(const Hand& hand, XrSpace baseSpace, XrTime time);
  XrSpace ControllerSpace(const BoundAction& pose, const Hand& hand);
  void StopHaptics(const Release& release);

  static void Reset(Hand& hand);
  static void Update(Hand& hand, const std::vector<TrackingFramePtr>& frames, XrTime now);

  void FollowPoses();
  bool IsRuntimePoseActive(XrAction action, const std::vector<XrPath>& own);

  template <typename State, typename Function>
  XrResult GetValue(Function next, const XrActionStateGetInfo& info, State& state);
  template <typename State, typename Function>
  void Combine(Function next, const XrActionStateGetInfo& info, const std::vector<ActionPath>& bindings,
               State& state);
  template <typename State>
  void CompareWithLast(const XrActionStateGetInfo& info, State& state);

  const InteractionState& actions_;
  const XrSession session_;
  const XrPath profile_;
  const bool changesToControllers_;

  std::mutex mutex_;           ///< guards everything below and the base
  std::array<Hand, 2> hands_;  ///< left, right
  uint64_t syncs_ = 0;
  std::map<std::pair<XrAction, XrPath>, Answer> answers_;  ///< the last ones, by action and subaction path
  std::vector<XrActiveActionSet> activeSets_;              ///< in the last sync
  std::vector<Binding> active_;                            ///< theirs
  std::map<XrAction, XrPath>
      followed_;  ///< the hand of a pose that isn't asked for one, or the runtime: null
  std::map<std::pair<XrAction, XrPath>, XrSpace> controllerSpaces_;  ///< by action and hand
};

}  // namespace Zorvalith::OpenXR
