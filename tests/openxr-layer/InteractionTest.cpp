#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "harness/Application.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using Zorvalith::OpenXR::NewRecord;

namespace {

constexpr const char* kLeft = "/user/hand/left";
constexpr const char* kHandProfile = "/interaction_profiles/ext/hand_interaction_ext";
constexpr const char* kControllerProfile = "/interaction_profiles/khr/simple_controller";

XrPath Path(const std::string& text) { return Runtime().Path(text); }

/// An application that can be used with hands and with controllers.
struct Player : Application {
  using Bindings = std::vector<std::pair<XrAction, std::string>>;

  Player() : Application({"XR_EXT_hand_tracking", "XR_EXT_hand_interaction", "XR_EXT_palm_pose"}) {
    Prepare();
  }

  void Prepare() {
    auto info = NewRecord<XrActionSetCreateInfo>(XR_TYPE_ACTION_SET_CREATE_INFO);
    std::strcpy(info.actionSetName, "play");
    CALL(*this, xrCreateActionSet)(instance, &info, &actionSet);
    click = CreateAction("click", XR_ACTION_TYPE_BOOLEAN_INPUT, true);
    pull = CreateAction("pull", XR_ACTION_TYPE_FLOAT_INPUT, true);
    grip = CreateAction("grip", XR_ACTION_TYPE_POSE_INPUT, true);
    point = CreateAction("point", XR_ACTION_TYPE_POSE_INPUT, false);
    start = CreateAction("start", XR_ACTION_TYPE_BOOLEAN_INPUT, false);
    tremble = CreateAction("tremble", XR_ACTION_TYPE_VIBRATION_OUTPUT, true);
    Suggest(kHandProfile, {{click, "/user/hand/left/input/pinch_ext/value"},
                           {click, "/user/hand/right/input/pinch_ext/value"},
                           {start, "/user/hand/left/input/pinch_ext/value"},
                           {start, "/user/hand/right/input/pinch_ext/value"},
                           {pull, "/user/hand/left/input/grasp_ext/value"},
                           {grip, "/user/hand/left/input/grip/pose"},
                           {point, "/user/hand/left/input/aim/pose"}});
    Suggest(kControllerProfile, {{click, "/user/hand/left/input/select/click"},
                                 {grip, "/user/hand/left/input/grip/pose"},
                                 {tremble, "/user/hand/left/output/haptic"}});
    Attach();
    gripSpace = CreateSpace(grip, kLeft);
    pointSpace = CreateSpace(point, "");
  }

  void Attach() {
    XrSessionActionSetsAttachInfo info{XR_TYPE_SESSION_ACTION_SETS_ATTACH_INFO, nullptr, 1, &actionSet};
    EXPECT_EQ(CALL(*this, xrAttachSessionActionSets)(session, &info), XR_SUCCESS);
  }

  XrAction CreateAction(const char* name, XrActionType type, bool hasHands) {
    const XrPath hands[] = {Path(kLeft), Path("/user/hand/right")};
    auto info = NewRecord<XrActionCreateInfo>(XR_TYPE_ACTION_CREATE_INFO);
    std::strcpy(info.actionName, name);
    info.actionType = type;
    info.countSubactionPaths = hasHands ? 2 : 0;
    info.subactionPaths = hands;
    XrAction action = XR_NULL_HANDLE;
    CALL(*this, xrCreateAction)(actionSet, &info, &action);
    return action;
  }

  void Suggest(const char* profile, const Bindings& bindings) {
    std::vector<XrActionSuggestedBinding> suggested;
    for (const auto& [action, path] : bindings) suggested.push_back({action, Path(path)});
    const XrInteractionProfileSuggestedBinding info{XR_TYPE_INTERACTION_PROFILE_SUGGESTED_BINDING, nullptr,
                                                    Path(profile), static_cast<uint32_t>(suggested.size()),
                                                    suggested.data()};
    EXPECT_EQ(CALL(*this, xrSuggestInteractionProfileBindings)(instance, &info), XR_SUCCESS);
  }

  XrSpace CreateSpace(XrAction action, const std::string& hand) {
    auto info = NewRecord<XrActionSpaceCreateInfo>(XR_TYPE_ACTION_SPACE_CREATE_INFO);
    info.action = action;
    info.subactionPath = hand.empty() ? XR_NULL_PATH : Path(hand);
    info.poseInActionSpace.orientation.w = 1;
    XrSpace space = XR_NULL_HANDLE;
    CALL(*this, xrCreateActionSpace)(session, &info, &space);
    return space;
  }

  XrResult Sync() {
    const auto info = NewRecord<XrActionsSyncInfo>(XR_TYPE_ACTIONS_SYNC_INFO);
    return CALL(*this, xrSyncActions)(session, &info);
  }

  XrActionStateBoolean Click(const char* hand = kLeft) { return Button(click, hand); }
  XrActionStateBoolean Button(XrAction action, const char* hand = "") {
    const XrActionStateGetInfo info{XR_TYPE_ACTION_STATE_GET_INFO, nullptr, action,
                                    *hand ? Path(hand) : XR_NULL_PATH};
    auto state = NewRecord<XrActionStateBoolean>(XR_TYPE_ACTION_STATE_BOOLEAN);
    EXPECT_EQ(CALL(*this, xrGetActionStateBoolean)(session, &info, &state), XR_SUCCESS);
    return state;
  }

  XrActionStateFloat Pull() {
    const XrActionStateGetInfo info{XR_TYPE_ACTION_STATE_GET_INFO, nullptr, pull, Path(kLeft)};
    auto state = NewRecord<XrActionStateFloat>(XR_TYPE_ACTION_STATE_FLOAT);
    EXPECT_EQ(CALL(*this, xrGetActionStateFloat)(session, &info, &state), XR_SUCCESS);
    return state;
  }

  std::string Profile() {
    auto state = NewRecord<XrInteractionProfileState>(XR_TYPE_INTERACTION_PROFILE_STATE);
    CALL(*this, xrGetCurrentInteractionProfile)(session, Path(kLeft), &state);
    return state.interactionProfile ? Runtime().paths[state.interactionProfile - 1] : "";
  }

  XrSpaceLocation LocateSpace(XrSpace space, XrSpaceVelocity* velocity = nullptr) {
    auto location = NewRecord<XrSpaceLocation>(XR_TYPE_SPACE_LOCATION);
    location.next = velocity;
    EXPECT_EQ(CALL(*this, xrLocateSpace)(space, local, DisplayTime(), &location), XR_SUCCESS);
    return location;
  }

  /// Draws frames until something has happened.
  template <typename Condition>
  testing::AssertionResult WaitFor(Condition condition) {
    for (int frame = 0; frame < 500; ++frame) {
      Sync();
      LocateSpace(gripSpace);
      if (condition()) return testing::AssertionSuccess();
      std::this_thread::sleep_for(5ms);
    }
    return testing::AssertionFailure();
  }

  void PushProfileChanged() {
    const XrEventDataInteractionProfileChanged change{XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED, nullptr,
                                                      session};
    XrEventDataBuffer event{};
    std::memcpy(&event, &change, sizeof change);
    Runtime().Push(event);
  }

  void MoveController(const Eigen::Vector3f& position) {
    const std::lock_guard lock(Runtime().mutex);
    auto& controller = Runtime().controllers[kLeft];
    controller.pose.position = position;
    if (std::exchange(controller.isTracked, true)) return;
    controller.profile = Path(kControllerProfile);
    PushProfileChanged();
  }

  XrActionSet actionSet = XR_NULL_HANDLE;
  XrAction click, pull, grip, point, start, tremble;
  XrSpace gripSpace, pointSpace;
};

TEST(HandInteraction, TurnsPinchAndGrabIntoActions) {
  Player player;
  EXPECT_THAT(Runtime().suggestedProfiles, ElementsAre(kControllerProfile));
  EXPECT_EQ(player.PollEvent(), XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED);
  EXPECT_EQ(player.Profile(), kHandProfile);
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));

  const struct {
    float pinch;
    bool isPressed, hasChanged;
    float grab;
  } steps[] = {{0.5f, false, false, 0.1f}, {0.61f, false, false, 0.2f}, {0.62f, true, true, 0.3f},
               {0.4f, true, false, 0.9f},  {0.29f, false, true, 0.5f},  {0.4f, false, false, 0.4f}};
  for (const auto& step : steps) {
    player.layer->client().SetHands({step.pinch, step.grab});
    ASSERT_TRUE(player.WaitFor([&] { return player.Pull().currentState == step.grab; }));
    EXPECT_TRUE(player.Pull().changedSinceLastSync);
    EXPECT_EQ(player.Click().currentState, step.isPressed) << step.pinch;
    EXPECT_EQ(player.Click().changedSinceLastSync, step.hasChanged) << step.pinch;
    EXPECT_EQ(player.Click("").currentState, step.isPressed) << "no path means both hands";
    std::this_thread::sleep_for(20ms);
    player.Sync();
    EXPECT_FALSE(player.Pull().changedSinceLastSync || player.Click().changedSinceLastSync);
  }

  Runtime().isFocused = false;
  EXPECT_EQ(player.Sync(), XR_SESSION_NOT_FOCUSED);
  EXPECT_FALSE(player.Click().isActive);
}

TEST(HandInteraction, GivesTheHandOverToItsControllerAndBack) {
  Player player;
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
  player.MoveController(scene::Wrist(true));
  while (player.PollEvent() != XR_TYPE_UNKNOWN) {
  }
  EXPECT_EQ(player.Profile(), kHandProfile);

  // The controller moves in the hand.
  int step = 0;
  EXPECT_TRUE(player.WaitFor([&] {
    player.MoveController(scene::Wrist(true) + Eigen::Vector3f(0, 0, -0.0005f * static_cast<float>(++step)));
    return player.Profile() == kControllerProfile;
  }));
  EXPECT_EQ(player.PollEvent(), XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED);
  Runtime().controllers[kLeft].pressed = true;
  player.layer->client().SetHands({0, 0});
  player.Sync();
  EXPECT_TRUE(player.Click().currentState) << "the runtime answers now";
  EXPECT_TRUE(player.Button(player.start).currentState) << "the controller or the other hand";
  const XrHapticActionInfo haptics{XR_TYPE_HAPTIC_ACTION_INFO, nullptr, player.tremble, XR_NULL_PATH};
  const auto vibration = NewRecord<XrHapticVibration>(XR_TYPE_HAPTIC_VIBRATION);
  CALL(player, xrApplyHapticFeedback)
  (player.session, &haptics, reinterpret_cast<const XrHapticBaseHeader*>(&vibration));
  EXPECT_EQ(Runtime().controllers[kLeft].haptics, 1);
  EXPECT_EQ(Runtime().controllers["/user/hand/right"].haptics, 0) << "that hand holds none";

  // It is put down.
  player.MoveController(scene::Wrist(true) + Eigen::Vector3f(0.5f, 0, 0));
  EXPECT_TRUE(player.WaitFor([&] { return player.Profile() == kHandProfile; }));
  EXPECT_EQ(player.PollEvent(), XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED);
  EXPECT_EQ(Runtime().controllers[kLeft].haptics, 0);
  EXPECT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
  EXPECT_FALSE(player.Click().currentState);
}

TEST(HandInteraction, LeavesTheControllersWhenThereIsNoCamera) {
  Player player;
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
  player.layer->client().Connect({});
  ASSERT_TRUE(player.WaitFor([&] { return !player.Click().isActive; }));
  player.MoveController({0, 0, -1});
  while (player.PollEvent() != XR_TYPE_UNKNOWN) {
  }
  EXPECT_TRUE(player.WaitFor([&] { return player.Profile() == kControllerProfile; }));
  EXPECT_EQ(player.LocateSpace(player.gripSpace).pose.position.z, -1);
}

TEST(HandInteraction, LocatesActionSpaces) {
  Player player;
  ASSERT_TRUE(player.WaitFor([&] { return player.LocateSpace(player.gripSpace).locationFlags != 0; }));
  auto velocity = NewRecord<XrSpaceVelocity>(XR_TYPE_SPACE_VELOCITY);
  const XrSpaceLocation grip = player.LocateSpace(player.gripSpace, &velocity);
  const Eigen::Vector3f palm = scene::Wrist(true) - Eigen::Vector3f(0, 0.01f, 0.0325f);
  EXPECT_LT((Zorvalith::OpenXR::FromXr(grip.pose.position) - palm).norm(), 0.01f);
  EXPECT_EQ(velocity.velocityFlags, 3u);
  EXPECT_LT(Zorvalith::OpenXR::FromXr(velocity.linearVelocity).norm(), 0.1f);
  EXPECT_NE(player.LocateSpace(player.pointSpace).locationFlags, 0u) << "an action without subaction paths";

  player.layer->client().SetHands({0, 0, false, false});
  const auto isGone = [&] { return player.LocateSpace(player.gripSpace, &velocity).locationFlags == 0; };
  ASSERT_TRUE(player.WaitFor(isGone));
  EXPECT_EQ(velocity.velocityFlags, 0u);

  // A reference space under the handle of an action space is no hand.
  CALL(player, xrDestroySpace)(player.gripSpace);
  auto info = NewRecord<XrReferenceSpaceCreateInfo>(XR_TYPE_REFERENCE_SPACE_CREATE_INFO);
  info.referenceSpaceType = XR_REFERENCE_SPACE_TYPE_LOCAL;
  info.poseInReferenceSpace = {{0, 0, 0, 1}, {1, 2, 3}};
  XrSpace space = XR_NULL_HANDLE;
  CALL(player, xrCreateReferenceSpace)(player.session, &info, &space);
  ASSERT_EQ(space, player.gripSpace);
  EXPECT_EQ(player.LocateSpace(space).pose.position.y, 2);
}

TEST(HandInteraction, ServesASecondSessionWithNewActions) {
  Player player;
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
  player.DestroySession();
  EXPECT_EQ(player.PollEvent(), XR_TYPE_UNKNOWN) << "its events go with a session";
  for (const XrAction action :
       {player.click, player.pull, player.grip, player.point, player.start, player.tremble})
    CALL(player, xrDestroyAction)(action);
  CALL(player, xrDestroyActionSet)(player.actionSet);

  player.CreateSession();
  player.Prepare();
  EXPECT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
  EXPECT_NE(player.LocateSpace(player.gripSpace).locationFlags, 0u);
}

TEST(HandInteraction, NamesItsSources) {
  Player player;
  const XrBoundSourcesForActionEnumerateInfo bound{XR_TYPE_BOUND_SOURCES_FOR_ACTION_ENUMERATE_INFO, nullptr,
                                                   player.click};
  XrPath sources[2];
  uint32_t count = 0;
  const auto enumerate = CALL(player, xrEnumerateBoundSourcesForAction);
  EXPECT_EQ(enumerate(player.session, &bound, 0, &count, nullptr), XR_SUCCESS);
  EXPECT_EQ(count, 2u);
  EXPECT_EQ(enumerate(player.session, &bound, 1, &count, sources), XR_ERROR_SIZE_INSUFFICIENT);
  EXPECT_EQ(enumerate(player.session, &bound, 2, &count, sources), XR_SUCCESS);

  const XrInputSourceLocalizedNameGetInfo info{XR_TYPE_INPUT_SOURCE_LOCALIZED_NAME_GET_INFO, nullptr,
                                               sources[1], 7};
  char name[64];
  EXPECT_EQ(CALL(player, xrGetInputSourceLocalizedName)(player.session, &info, 64, &count, name), XR_SUCCESS);
  EXPECT_STREQ(name, "Right Hand Pinch");
}

TEST(HandInteraction, KeepsTheRuntimesProfileChangesToItself) {
  Player player;
  while (player.PollEvent() != XR_TYPE_UNKNOWN) {
  }
  player.PushProfileChanged();
  auto other = NewRecord<XrEventDataBuffer>(XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING);
  Runtime().Push(other);
  EXPECT_EQ(player.PollEvent(), XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING);
}

TEST(HandInteraction, NeverCostsTheApplicationItsInput) {
  Runtime().Fail("xrGetCurrentInteractionProfile", XR_ERROR_RUNTIME_FAILURE);
  Player player;  // attaches its actions, which the runtime accepts
  EXPECT_EQ(player.Sync(), XR_SUCCESS);
  EXPECT_FALSE(player.Click().isActive);
}

}  // namespace
