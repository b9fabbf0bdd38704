/*
 * Plays an application that binds the same actions to hands and to controllers, and checks which
 * of them answers, with what values, poses, names and events. Tests change the hands through the
 * layer's scripted client and the controllers in the scripted runtime; action states follow only
 * with a later `Sync`, so most changes are awaited with `WaitFor`. `Player` sets up its action
 * sets, actions, bindings and spaces when constructed, in the order OpenXR demands: bindings are
 * suggested before the sets are attached, which locks them. Its destructor checks that the runtime
 * has counted no mistakes.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "harness/Application.h"

using namespace std::chrono_literals;
using testing::UnorderedElementsAre;
using Zorvalith::OpenXR::NewRecord;

namespace {

constexpr const char* kHandProfile = "/interaction_profiles/ext/hand_interaction_ext";
constexpr const char* kControllerProfile = "/interaction_profiles/khr/simple_controller";

XrPath Path(const std::string& text) { return Runtime().Path(text); }

constexpr const char* kHands[] = {"/user/hand/left", "/user/hand/right"};

/// How an application binds its actions to hands and to controllers.
struct Way {
  const char* name = "one action for both hands";
  // Without it, both entries of an `Actions` hold the same handle, and only a subaction path can
  // tell the hands apart.
  bool hasOwnActions = false;      ///< each hand has
  bool hasPaths = true;            ///< the actions have subaction paths
  const char* pose = "grip/pose";  ///< of the controllers, or null
};

/// An application that can be used with hands and with controllers. Hands are 0 and 1, or `kBoth`.
struct Player : Application {
  using Bindings = std::vector<std::pair<XrAction, std::string>>;
  using Actions = std::array<XrAction, 2>;  ///< by hand; often one and the same
  // Serves as an index, too: 2 % 2 is 0, so a question about both hands goes to the first action,
  // without a subaction path.
  static constexpr int kBoth = 2;

  explicit Player(const Way& way = {})
      : Application({"XR_EXT_hand_tracking", "XR_EXT_hand_interaction", "XR_EXT_palm_pose"}), way(way) {
    // Reads `way`, which the initializer list has set by now, and needs the instance and the
    // session of the base class.
    Prepare();
  }
  ~Player() { EXPECT_EQ(Runtime().mistakes, 0) << "of the layer, for the tests make none"; }

  // Can run again for a second session once the old actions and sets are destroyed; it then
  // overwrites the handles in the members.
  void Prepare() {
    auto info = NewRecord<XrActionSetCreateInfo>(XR_TYPE_ACTION_SET_CREATE_INFO);
    std::strcpy(info.actionSetName, "play");
    CALL(*this, xrCreateActionSet)(instance, &info, &actionSet);
    // The higher priority matters because `click` and `choose` are both bound to the pinch: while
    // both sets are active, the pinch goes to `choose` alone.
    info.priority = 1;
    CALL(*this, xrCreateActionSet)(instance, &info, &menu);
    choose = CreateActions("choose", XR_ACTION_TYPE_BOOLEAN_INPUT, menu);
    click = CreateActions("click", XR_ACTION_TYPE_BOOLEAN_INPUT);
    pull = CreateActions("pull", XR_ACTION_TYPE_FLOAT_INPUT);
    grip = CreateActions("grip", XR_ACTION_TYPE_POSE_INPUT);
    tremble = CreateActions("tremble", XR_ACTION_TYPE_VIBRATION_OUTPUT);

    Bindings hands, controllers;
    for (int i = 0; i < 2; ++i) {
      const std::string hand = kHands[i];
      // The two profiles differ on purpose: `choose` is bound for hands only, and `tremble` for
      // controllers only.
      hands.insert(hands.end(), {{click[i], hand + "/input/pinch_ext/value"},
                                 {choose[i], hand + "/input/pinch_ext/value"},
                                 {pull[i], hand + "/input/grasp_ext/value"},
                                 {grip[i], hand + "/input/grip/pose"}});
      controllers.insert(controllers.end(), {{click[i], hand + "/input/select/click"},
                                             {pull[i], hand + "/input/squeeze/value"},
                                             {tremble[i], hand + "/output/haptic"}});
      // Without a pose, the application has no way to learn where a controller is, though its
      // buttons still work.
      if (way.pose) controllers.emplace_back(grip[i], hand + "/input/" + way.pose);
    }
    Suggest(kHandProfile, hands);
    Suggest(kControllerProfile, controllers);
    Attach();
    for (int i = 0; i < 2; ++i) gripSpaces[i] = CreateSpace(grip[i], i);
  }

  void Attach() {
    // Both sets are attached, even though most tests never activate the menu, because OpenXR
    // allows a session to attach its sets only once.
    const XrActionSet sets[] = {actionSet, menu};
    const XrSessionActionSetsAttachInfo info{XR_TYPE_SESSION_ACTION_SETS_ATTACH_INFO, nullptr, 2, sets};
    EXPECT_EQ(CALL(*this, xrAttachSessionActionSets)(session, &info), XR_SUCCESS);
  }

  Actions CreateActions(const std::string& name, XrActionType type) {
    return CreateActions(name, type, actionSet);
  }
  Actions CreateActions(const std::string& name, XrActionType type, XrActionSet set) {
    const XrPath hands[] = {Path(kHands[0]), Path(kHands[1])};
    auto info = NewRecord<XrActionCreateInfo>(XR_TYPE_ACTION_CREATE_INFO);
    std::strcpy(info.actionName, name.c_str());
    info.actionType = type;
    // With a count of 0, OpenXR ignores the array, so the pointer below can stay as it is.
    info.countSubactionPaths = way.hasPaths ? 2 : 0;
    info.subactionPaths = hands;
    Actions actions{};
    CALL(*this, xrCreateAction)(set, &info, &actions[0]);
    actions[1] = actions[0];
    if (way.hasOwnActions) CALL(*this, xrCreateAction)(set, &info, &actions[1]);
    return actions;
  }

  // A test that expects a refusal passes the error as `result`.
  void Suggest(const char* profile, const Bindings& bindings, XrResult result = XR_SUCCESS) {
    std::vector<XrActionSuggestedBinding> suggested;
    for (const auto& [action, path] : bindings) suggested.push_back({action, Path(path)});
    const XrInteractionProfileSuggestedBinding info{XR_TYPE_INTERACTION_PROFILE_SUGGESTED_BINDING, nullptr,
                                                    Path(profile), static_cast<uint32_t>(suggested.size()),
                                                    suggested.data()};
    EXPECT_EQ(CALL(*this, xrSuggestInteractionProfileBindings)(instance, &info), result);
  }

  /// The subaction path with which this application means a hand.
  XrPath PathOf(int hand) const { return hand == kBoth || !way.hasPaths ? XR_NULL_PATH : Path(kHands[hand]); }

  XrSpace CreateSpace(XrAction action, int hand) {
    auto info = NewRecord<XrActionSpaceCreateInfo>(XR_TYPE_ACTION_SPACE_CREATE_INFO);
    info.action = action;
    // Where the application uses no paths and one action, both grip spaces are made from the same
    // action and a null path, so neither belongs to a certain hand.
    info.subactionPath = PathOf(hand);
    info.poseInActionSpace.orientation.w = 1;
    XrSpace space = XR_NULL_HANDLE;
    CALL(*this, xrCreateActionSpace)(session, &info, &space);
    return space;
  }

  // Activates the play set alone, for both hands. The result is returned unchecked, since losing
  // the focus gives a code other than XR_SUCCESS.
  XrResult Sync() { return Sync({{actionSet, XR_NULL_PATH}}); }
  XrResult Sync(const std::vector<XrActiveActionSet>& active) {
    const XrActionsSyncInfo info{XR_TYPE_ACTIONS_SYNC_INFO, nullptr, static_cast<uint32_t>(active.size()),
                                 active.data()};
    return CALL(*this, xrSyncActions)(session, &info);
  }

  XrActionStateGetInfo Ask(const Actions& actions, int hand) const {
    return {XR_TYPE_ACTION_STATE_GET_INFO, nullptr, actions[hand % kBoth], PathOf(hand)};
  }
  XrActionStateBoolean Click(int hand = 0) { return Press(click, hand); }
  XrActionStateBoolean Press(const Actions& actions, int hand = 0) {
    const XrActionStateGetInfo info = Ask(actions, hand);
    auto state = NewRecord<XrActionStateBoolean>(XR_TYPE_ACTION_STATE_BOOLEAN);
    EXPECT_EQ(CALL(*this, xrGetActionStateBoolean)(session, &info, &state), XR_SUCCESS);
    return state;
  }
  XrActionStateFloat Pull(int hand = 0) {
    const XrActionStateGetInfo info = Ask(pull, hand);
    auto state = NewRecord<XrActionStateFloat>(XR_TYPE_ACTION_STATE_FLOAT);
    EXPECT_EQ(CALL(*this, xrGetActionStateFloat)(session, &info, &state), XR_SUCCESS);
    return state;
  }
  bool HasGrip(int hand) {
    const XrActionStateGetInfo info = Ask(grip, hand);
    auto state = NewRecord<XrActionStatePose>(XR_TYPE_ACTION_STATE_POSE);
    EXPECT_EQ(CALL(*this, xrGetActionStatePose)(session, &info, &state), XR_SUCCESS);
    return state.isActive;
  }

  void Tremble(int hand) {
    const XrHapticActionInfo info{XR_TYPE_HAPTIC_ACTION_INFO, nullptr, tremble[hand % kBoth], PathOf(hand)};
    const auto vibration = NewRecord<XrHapticVibration>(XR_TYPE_HAPTIC_VIBRATION);
    EXPECT_EQ(CALL(*this, xrApplyHapticFeedback)(session, &info,
                                                 reinterpret_cast<const XrHapticBaseHeader*>(&vibration)),
              XR_SUCCESS);
  }

  std::string Profile(int hand = 0) {
    auto state = NewRecord<XrInteractionProfileState>(XR_TYPE_INTERACTION_PROFILE_STATE);
    CALL(*this, xrGetCurrentInteractionProfile)(session, Path(kHands[hand]), &state);
    // Paths are positions in the runtime's list counted from 1, so path 1 is `paths[0]`, and
    // XR_NULL_PATH, which is 0, gives an empty name.
    return state.interactionProfile ? Runtime().paths[state.interactionProfile - 1] : "";
  }

  /// What the user is told to press.
  std::vector<std::string> NamesOf(const Actions& actions) {
    // Asks about the first action only. Where each hand has its own, the names are therefore those
    // of the left hand.
    const XrBoundSourcesForActionEnumerateInfo bound{XR_TYPE_BOUND_SOURCES_FOR_ACTION_ENUMERATE_INFO, nullptr,
                                                     actions[0]};
    const auto enumerate = CALL(*this, xrEnumerateBoundSourcesForAction);
    uint32_t count = 0;
    EXPECT_EQ(enumerate(session, &bound, 0, &count, nullptr), XR_SUCCESS);
    std::vector<XrPath> sources(count);
    // One place too few has to be refused. With a single source this can't be tried, as a capacity
    // of 0 is the question for the size and succeeds.
    if (count > 1) {
      EXPECT_EQ(enumerate(session, &bound, count - 1, &count, sources.data()), XR_ERROR_SIZE_INSUFFICIENT);
    }
    EXPECT_EQ(enumerate(session, &bound, count, &count, sources.data()), XR_SUCCESS);

    std::vector<std::string> names;
    for (const XrPath source : sources) {
      const XrInputSourceLocalizedNameGetInfo info{XR_TYPE_INPUT_SOURCE_LOCALIZED_NAME_GET_INFO, nullptr,
                                                   source, 7};
      char name[64];
      // This overwrites `count` with the length of the name, which does no harm because `sources`
      // has its size already.
      EXPECT_EQ(CALL(*this, xrGetInputSourceLocalizedName)(session, &info, 64, &count, name), XR_SUCCESS);
      names.emplace_back(name);
    }
    return names;
  }

  XrSpaceLocation LocateSpace(XrSpace space, XrSpaceVelocity* velocity = nullptr) {
    auto location = NewRecord<XrSpaceLocation>(XR_TYPE_SPACE_LOCATION);
    // The velocity is filled in through the chain; with a null pointer the chain simply ends here.
    location.next = velocity;
    EXPECT_EQ(CALL(*this, xrLocateSpace)(space, local, DisplayTime(), &location), XR_SUCCESS);
    return location;
  }

  /// Draws frames until something has happened.
  template <typename Condition>
  testing::AssertionResult WaitFor(Condition condition) {
    // Gives up after 500 frames, at least 2.5 seconds. The condition runs right after a sync, so
    // the "changed" flags a test reads after success still belong to the frame that fulfilled it.
    // A condition may also move a controller; the runtime's answer to that comes with the next
    // round.
    for (int frame = 0; frame < 500; ++frame) {
      Sync();
      if (condition()) return testing::AssertionSuccess();
      std::this_thread::sleep_for(5ms);
    }
    return testing::AssertionFailure();
  }

  void SkipEvents() {
    while (PollEvent() != XR_TYPE_UNKNOWN) {
    }
  }

  static void SetController(int hand, const ScriptedRuntime::Controller& controller) {
    // Fields are copied one by one so that `haptics` keeps its value. `isTracked` follows from the
    // profile, whatever the caller passed: a default controller, without a profile, counts as
    // gone.
    const std::lock_guard lock(Runtime().mutex);
    auto& known = Runtime().controllers[kHands[hand]];
    known.profile = controller.profile;
    known.isTracked = controller.profile != XR_NULL_PATH;
    known.pose = controller.pose;
    known.pressed = controller.pressed;
  }
  /// The user holds a controller, and it trembles a little.
  void HoldController(int hand) {
    // Moves the controller by another half millimetre with every call, 5 cm after 100 calls, so it
    // has to be called again and again to look held. A controller on the table stays at exactly
    // the same place.
    const float sway = 0.0005f * static_cast<float>(++steps);
    SetController(
        hand, {Path(kControllerProfile),
               true,
               {Eigen::Quaternionf::Identity(), scene::Wrist(hand == 0) - sway * Eigen::Vector3f::UnitZ()}});
  }
  static void PutControllerDown(int hand) {
    SetController(hand, {Path(kControllerProfile), true, {Eigen::Quaternionf::Identity(), kTable}});
  }
  static inline const Eigen::Vector3f kTable{0, -1, -1};

  const Way way;
  XrActionSet actionSet = XR_NULL_HANDLE;
  XrActionSet menu = XR_NULL_HANDLE;  ///< goes before the other, where it is active
  Actions click, pull, grip, tremble, choose;
  std::array<XrSpace, 2> gripSpaces{};
  int steps = 0;
};

TEST(HandInteraction, TurnsPinchAndGrabIntoActions) {
  Player player;
  // The layer keeps these suggestions to itself instead of passing them on.
  EXPECT_EQ(Runtime().bindings.count(Path(kHandProfile)), 0u) << "the runtime may not know it";
  EXPECT_EQ(player.PollEvent(), XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED);
  EXPECT_EQ(player.Profile(), kHandProfile);
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));

  const struct {
    float pinch;
    bool isPressed, hasChanged;
    float grab;
  } steps[] = {{0.5f, false, false, 0.1f}, {0.61f, false, false, 0.2f}, {0.62f, true, true, 0.3f},
               {0.4f, true, false, 0.9f},  {0.29f, false, true, 0.5f},  {0.4f, false, false, 0.4f}};
  // A click starts between 0.61 and 0.62 but ends only between 0.4 and 0.29, so 0.4 is pressed on
  // the way down and not pressed on the way up again. The grab differs in each step, which lets
  // the wait below recognise the new hand.
  for (const auto& step : steps) {
    const XrTime start = ScriptedRuntime::TimeAt(scene::Now());
    player.layer->client().SetHands({step.pinch, step.grab});
    ASSERT_TRUE(player.WaitFor([&] { return player.Pull().currentState == step.grab; }));
    EXPECT_TRUE(player.Pull().changedSinceLastSync);
    EXPECT_EQ(player.Click().currentState, step.isPressed) << step.pinch;
    EXPECT_EQ(player.Click().changedSinceLastSync, step.hasChanged) << step.pinch;
    EXPECT_EQ(player.Click(Player::kBoth).currentState, step.isPressed) << "no path means both hands";

    constexpr XrDuration kOnItsWay = 50'000'000;  // the frame with which the hand changes, on a busy machine
    EXPECT_GT(player.Pull().lastChangeTime, start - kOnItsWay);
    // The pull changes in every step, so its time is that of the step. The click shares it only if
    // it changed in the same step; otherwise it keeps an older one.
    EXPECT_EQ(player.Click().lastChangeTime == player.Pull().lastChangeTime, step.hasChanged) << step.pinch;

    // The hand stays as it is, so the next sync has to clear both flags.
    std::this_thread::sleep_for(20ms);
    player.Sync();
    EXPECT_FALSE(player.Pull().changedSinceLastSync || player.Click().changedSinceLastSync);
  }

  Runtime().isFocused = false;
  // This is a success code in OpenXR, but input is inactive without the focus.
  EXPECT_EQ(player.Sync(), XR_SESSION_NOT_FOCUSED);
  EXPECT_FALSE(player.Click().isActive);
}

/// Who answers for the left hand, however the application is written: the hand (H), its controller (C) or
/// nobody.
TEST(HandInteraction, IsServedByHandOrController) {
  enum Controller { kNone, kHeld, kOnTheTable };
  // The column of `answers` is the index into `ways`. In "CCCCH", the last way can't learn the
  // controller's pose, so a visible hand is preferred there even while it holds the controller;
  // once the hand is out of sight, the controller answers in that way as well.
  const struct {
    const char* situation;
    bool hasCamera, isSeen;
    Controller controller;
    const char* answers;  ///< by way
  } rows[] = {{"nothing", true, false, kNone, "-----"},
              {"a hand", true, true, kNone, "HHHHH"},
              {"a hand that holds a controller", true, true, kHeld, "CCCCH"},
              {"a hand beside a controller", true, true, kOnTheTable, "HHHHH"},
              {"a controller that the camera doesn't see", true, false, kHeld, "CCCCC"},
              {"a controller without a camera", false, false, kHeld, "CCCCC"}};
  const Way ways[] = {{},
                      {"an action for each hand, without subaction paths", true, false},
                      {"one action without subaction paths", false, false},
                      {"no grip of the controller", false, true, "aim/pose"},
                      {"no pose of the controller", false, true, nullptr}};
  for (size_t way = 0; way < std::size(ways); ++way) {
    SCOPED_TRACE(ways[way].name);
    Player player(ways[way]);
    for (const auto& row : rows) {
      SCOPED_TRACE(row.situation);
      ClientScript& client = player.layer->client();
      client.SetHands({0, 0, row.isSeen, false});
      // Nothing in this loop connects a camera again, so the row without one has to be the last.
      if (!row.hasCamera) client.Connect({});
      const char answer = row.answers[way];
      const bool isController = answer == 'C';
      // The controller is set anew in each frame, because a held one has to keep moving.
      EXPECT_TRUE(player.WaitFor([&] {
        if (row.controller == kNone) Player::SetController(0, {});
        if (row.controller == kHeld) player.HoldController(0);
        if (row.controller == kOnTheTable) Player::PutControllerDown(0);
        return player.Profile() == (isController ? kControllerProfile : kHandProfile) &&
               player.Click().isActive == (answer != '-');
      }));

      // Has to follow the wait, since setting a controller there overwrites `pressed`. The hand
      // doesn't pinch in any row, so a click can come only from the controller.
      Runtime().controllers[kHands[0]].pressed = row.controller == kHeld && isController;
      player.Sync();
      EXPECT_EQ(player.Click().currentState, isController);
      EXPECT_EQ(player.HasGrip(0), answer == 'H' || (isController && ways[way].pose));
      const XrSpaceLocation location = player.LocateSpace(player.gripSpaces[0]);
      EXPECT_EQ(location.locationFlags != 0, player.HasGrip(0));
      EXPECT_EQ(player.NamesOf(player.click)[0], isController ? "Controller" : "Left Hand Pinch");
      // The feedback must reach the controller only while it answers. In the row with the table it
      // must also have ended, though the row before started it.
      player.Tremble(0);
      EXPECT_EQ(Runtime().controllers[kHands[0]].haptics, isController);
      EXPECT_EQ(player.Profile(1), kHandProfile) << "the other hand holds none";
    }
  }
}

TEST(HandInteraction, StaysWithAHandThatIsFoundAnew) {
  Player player;
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
  Player::PutControllerDown(0);
  // Lets the runtime report the controller first, so that its event is skipped below and isn't
  // mistaken for a change of profile by the layer.
  player.Sync();
  player.SkipEvents();
  for (uint32_t loss = 1; loss <= 5; ++loss) {
    player.layer->client().SetHands({0, 0, true, true, 0, false, loss});
    for (int frame = 0; frame < 10; ++frame, std::this_thread::sleep_for(3ms)) player.Sync();
  }
  EXPECT_EQ(player.PollEvent(), XR_TYPE_UNKNOWN);
}

TEST(HandInteraction, LeavesEverythingToHandsWhereTheUserWantsThat) {
  // Set only while the player is constructed, so the layer has to read it by then, and later tests
  // don't inherit it.
  setenv("ZORVALITH_OPENXR_FEATURE_HAND_INTERACTION_CONTROLLER_SWITCHING", "off", 1);
  Player player;
  unsetenv("ZORVALITH_OPENXR_FEATURE_HAND_INTERACTION_CONTROLLER_SWITCHING");
  player.layer->client().SetHands({0, 0, false, false});
  player.HoldController(0);
  // Nothing is supposed to happen, so there is no condition to wait for; the controller gets 30
  // frames to take over wrongly.
  for (int frame = 0; frame < 30; ++frame, std::this_thread::sleep_for(5ms)) player.Sync();
  EXPECT_EQ(player.Profile(), kHandProfile);
  EXPECT_FALSE(player.Click().isActive || player.Click(Player::kBoth).isActive ||
               player.HasGrip(Player::kBoth));
}

TEST(HandInteraction, CombinesAHandAndTheOthersController) {
  for (const bool hasPaths : {true, false}) {
    SCOPED_TRACE(hasPaths);
    Player player({"", false, hasPaths});
    // Only the left hand is seen, which leaves the right side to the controller.
    player.layer->client().SetHands({0, 0, true, false});
    ASSERT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
    player.HoldController(1);
    player.Sync();
    EXPECT_EQ(player.Profile(1), kControllerProfile);
    EXPECT_FALSE(player.Click(Player::kBoth).currentState);
    EXPECT_THAT(player.NamesOf(player.click), UnorderedElementsAre("Left Hand Pinch", "Controller"));

    player.layer->client().SetHands({1, 0.5f, true, false});
    EXPECT_TRUE(player.WaitFor([&] { return player.Click(Player::kBoth).currentState; })) << "a pinch";
    EXPECT_TRUE(player.Click(Player::kBoth).changedSinceLastSync);
    // OpenXR combines booleans with "or" and takes the float of the largest magnitude: here 0.5
    // from the hand against a controller at rest.
    EXPECT_EQ(player.Pull(Player::kBoth).currentState, 0.5f);
    Runtime().controllers[kHands[1]].pressed = true;
    std::this_thread::sleep_for(20ms);
    player.Sync();
    EXPECT_TRUE(player.Click(Player::kBoth).currentState);
    EXPECT_FALSE(player.Click(Player::kBoth).changedSinceLastSync) << "something was pressed already";
    player.layer->client().SetHands({0, 0, true, false});
    // The combined click stays pressed throughout, so there is nothing to wait for; the open hand
    // merely needs time to arrive.
    std::this_thread::sleep_for(50ms);
    player.Sync();
    EXPECT_TRUE(player.Click(Player::kBoth).currentState) << "the controller alone";
    Runtime().controllers[kHands[1]].pressed = false;
    // The hand has been open since before the last sync, so this change can come only from the
    // controller.
    EXPECT_TRUE(player.WaitFor([&] { return player.Pull(Player::kBoth).currentState == 0; }));
    EXPECT_TRUE(player.Pull(Player::kBoth).changedSinceLastSync) << "though the hand's hasn't";

    player.Tremble(Player::kBoth);
    EXPECT_EQ(Runtime().controllers[kHands[1]].haptics, 1);
  }
}

TEST(HandInteraction, EndsThePinchOfALostHandBesideAController) {
  Player player;
  player.layer->client().SetHands({1, 0, true, false});
  Player::PutControllerDown(0);
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().currentState; }));
  player.layer->client().SetHands({1, 0, false, false});
  // The wait ends with the first sync that shows the release, which is why the change flag can
  // still be checked below.
  ASSERT_TRUE(player.WaitFor([&] { return !player.Click().currentState; }));
  EXPECT_TRUE(player.Click().isActive) << "the controller answers now";
  EXPECT_TRUE(player.Click().changedSinceLastSync);
}

TEST(HandInteraction, StopsOnlyTheControllerThatIsPutDown) {
  for (const bool hasPaths : {true, false}) {
    SCOPED_TRACE(hasPaths);
    // The hands have to be told apart in one way or the other, by subaction paths or by an action
    // for each; otherwise feedback couldn't be meant for a single controller.
    Player player({"", !hasPaths, hasPaths});
    ASSERT_TRUE(player.WaitFor([&] {
      for (const int hand : {0, 1}) player.HoldController(hand);
      return player.Profile(0) == kControllerProfile && player.Profile(1) == kControllerProfile;
    }));
    // Drops the events of picking the controllers up, so that the one polled below comes from
    // putting one down.
    player.SkipEvents();
    for (const int hand : {0, 1}) player.Tremble(hand);
    Player::PutControllerDown(0);
    EXPECT_TRUE(player.WaitFor([&] { return player.Profile(0) == kHandProfile; }));
    EXPECT_EQ(player.PollEvent(), XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED);
    EXPECT_EQ(Runtime().controllers[kHands[0]].haptics, 0);
    EXPECT_EQ(Runtime().controllers[kHands[1]].haptics, 1);
  }
}

TEST(HandInteraction, FollowsOneHandWithAPoseForBoth) {
  Player player({"", false, false});
  // Where the pose is, from left to right; 0 when it isn't active.
  const auto across = [&] {
    const XrSpaceLocation location = player.LocateSpace(player.gripSpaces[0]);
    EXPECT_EQ(location.locationFlags != 0, player.HasGrip(Player::kBoth));
    return location.locationFlags ? location.pose.position.x : 0;
  };
  ClientScript& client = player.layer->client();
  client.SetHands({0, 0, false, true});
  EXPECT_TRUE(player.WaitFor([&] { return player.HasGrip(Player::kBoth); }));
  EXPECT_GT(across(), 0.1f);
  client.SetHands({0, 0, true, true});
  // The pose is expected to stay where it is, so the left hand just gets time to be noticed.
  std::this_thread::sleep_for(50ms);
  player.Sync();
  EXPECT_GT(across(), 0.1f) << "it stays with the right hand";
  // Only when the right hand is lost may the pose move over to the left one.
  client.SetHands({0, 0, true, false});
  EXPECT_TRUE(player.WaitFor([&] { return across() < -0.1f; }));
}

TEST(HandInteraction, LocatesActionSpaces) {
  Player player;
  const XrSpace gripSpace = player.gripSpaces[0];
  ASSERT_TRUE(player.WaitFor([&] { return player.LocateSpace(gripSpace).locationFlags != 0; }));
  auto velocity = NewRecord<XrSpaceVelocity>(XR_TYPE_SPACE_VELOCITY);
  ASSERT_TRUE(player.WaitFor([&] {
    player.LocateSpace(gripSpace, &velocity);
    // Both the linear and the angular velocity are valid.
    return velocity.velocityFlags == 3u;
  }));
  const XrSpaceLocation grip = player.LocateSpace(gripSpace, &velocity);
  // The grip lies 1 cm below the wrist and 3.25 cm in front of it, as -Z points forward.
  const Eigen::Vector3f palm = scene::Wrist(true) - Eigen::Vector3f(0, 0.01f, 0.0325f);
  EXPECT_LT((Zorvalith::OpenXR::FromXr(grip.pose.position) - palm).norm(), 0.01f);
  EXPECT_LT(Zorvalith::OpenXR::FromXr(velocity.linearVelocity).norm(), 0.1f);

  player.layer->client().SetHands({0, 0, false, false});
  const auto isGone = [&] { return player.LocateSpace(gripSpace, &velocity).locationFlags == 0; };
  ASSERT_TRUE(player.WaitFor(isGone));
  // The record still held 3 from the calls before, so the layer has to clear it rather than leave
  // it alone.
  EXPECT_EQ(velocity.velocityFlags, 0u);

  // A reference space under the handle of an action space is no hand.
  CALL(player, xrDestroySpace)(gripSpace);
  auto info = NewRecord<XrReferenceSpaceCreateInfo>(XR_TYPE_REFERENCE_SPACE_CREATE_INFO);
  info.referenceSpaceType = XR_REFERENCE_SPACE_TYPE_LOCAL;
  info.poseInReferenceSpace = {{0, 0, 0, 1}, {1, 2, 3}};
  XrSpace space = XR_NULL_HANDLE;
  CALL(player, xrCreateReferenceSpace)(player.session, &info, &space);
  // The test makes sense only if the runtime hands out the same handle again. A layer that still
  // remembered the old space would find no hand here, instead of the offset of 1, 2 and 3.
  ASSERT_EQ(space, gripSpace);
  EXPECT_EQ(player.LocateSpace(space).pose.position.y, 2);
}

TEST(HandInteraction, KeepsItsBindingsOnceTheyAreAttached) {
  Player player;
  // The refused suggestion contains no click, so a click that works afterwards shows that the
  // earlier bindings remain in force.
  player.Suggest(kHandProfile, {{player.pull[0], std::string(kHands[0]) + "/input/grasp_ext/value"}},
                 XR_ERROR_ACTIONSETS_ALREADY_ATTACHED);
  EXPECT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
}

TEST(HandInteraction, ServesASecondSessionWithNewActions) {
  Player player;
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
  player.DestroySession();
  EXPECT_EQ(player.PollEvent(), XR_TYPE_UNKNOWN) << "its events go with a session";
  // The first entry is enough, as by default both hands share one action; destroying the second
  // would destroy the same handle twice.
  for (const auto& actions : {player.click, player.pull, player.grip, player.tremble, player.choose})
    CALL(player, xrDestroyAction)(actions[0]);
  for (const XrActionSet set : {player.actionSet, player.menu}) CALL(player, xrDestroyActionSet)(set);

  player.CreateSession();
  player.Prepare();
  // The layer has to let go of the old session's handles and take up the new bindings and spaces.
  EXPECT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
  EXPECT_NE(player.LocateSpace(player.gripSpaces[0]).locationFlags, 0u);
}

TEST(HandInteraction, TellsOnlyOfItsOwnProfileChanges) {
  Player player;
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().isActive; }));
  player.SkipEvents();
  Player::PutControllerDown(0);
  player.Sync();
  // This event waits in the runtime's queue. The hand still answers, so the application must not
  // get to see it: the next event it polls is the unrelated one pushed below.
  EXPECT_EQ(Runtime().events.size(), 1u) << "the runtime has found the controller";
  auto other = NewRecord<XrEventDataBuffer>(XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING);
  Runtime().Push(other);
  EXPECT_EQ(player.PollEvent(), XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING);

  // Only the runtime knows of gamepads.
  player.DestroySession();
  // The action sets live on with the instance, so it suffices to add a suggestion and attach them
  // to the new session; suggesting has to come first.
  player.CreateSession();
  player.Suggest("/interaction_profiles/microsoft/xbox_controller",
                 {{player.click[0], "/user/gamepad/input/a/click"}});
  player.Attach();
  player.SkipEvents();
  // Taking the controller away makes the runtime report a change, which must now get through.
  Player::SetController(0, {});
  player.Sync();
  EXPECT_EQ(player.PollEvent(), XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED);
}

TEST(HandInteraction, ServesTheActionSetsThatAreActive) {
  Player player;
  player.layer->client().SetHands({1});
  ASSERT_TRUE(player.WaitFor([&] { return player.Click().currentState; }));
  const XrActiveActionSet play{player.actionSet, XR_NULL_PATH}, menu{player.menu, XR_NULL_PATH},
      leftMenu{player.menu, Path(kHands[0])};
  // The menu takes the pinch only where it is active: with `leftMenu`, the left pinch chooses
  // while the right one still clicks. The grip isn't bound in the menu, so it stays available
  // whenever the play set is active.
  const struct {
    std::vector<XrActiveActionSet> active;
    std::array<bool, 2> clicks, chooses;  ///< by hand
    bool hasGrip;
  } rows[] = {{{play}, {true, true}, {false, false}, true},
              {{menu}, {false, false}, {true, true}, false},
              {{play, menu}, {false, false}, {true, true}, true},
              {{play, leftMenu}, {false, true}, {true, false}, true},
              {{}, {false, false}, {false, false}, false}};
  for (const auto& row : rows) {
    SCOPED_TRACE(&row - rows);
    player.Sync(row.active);
    for (const int hand : {0, 1}) {
      EXPECT_EQ(player.Click(hand).currentState, row.clicks[hand]) << hand;
      EXPECT_EQ(player.Press(player.choose, hand).currentState, row.chooses[hand]) << hand;
    }
    EXPECT_EQ(player.HasGrip(0), row.hasGrip);
    EXPECT_EQ(player.LocateSpace(player.gripSpaces[0]).locationFlags != 0, row.hasGrip);
  }

  ASSERT_TRUE(player.WaitFor([&] {
    player.HoldController(0);
    return player.Profile(0) == kControllerProfile;
  }));
  // The grip belongs to the play set, so the controller can't be located during this sync. That
  // alone must not hand the profile over to the hand.
  player.Sync({menu});
  EXPECT_EQ(player.Profile(0), kControllerProfile) << "though nobody can tell where it is";
}

/// The runtime may have freed them.
TEST(HandInteraction, LeavesDestroyedActionsAlone) {
  Player player;
  ASSERT_TRUE(player.WaitFor([&] {
    player.HoldController(0);
    return player.Profile(0) == kControllerProfile;
  }));
  for (const auto& actions : {player.click, player.pull, player.grip, player.tremble})
    CALL(player, xrDestroyAction)(actions[0]);
  // Changing over to the hand must work without the destroyed actions, including the one for
  // feedback.
  Player::PutControllerDown(0);
  EXPECT_TRUE(player.WaitFor([&] { return player.Profile(0) == kHandProfile; }));
  EXPECT_NE(player.LocateSpace(player.gripSpaces[0]).locationFlags, 0u) << "spaces live on";
}

TEST(HandInteraction, NeverCostsTheApplicationItsInput) {
  // Set before the player exists, so that the failure already strikes while the layer gets ready.
  // Syncing must still succeed, and the click is merely inactive.
  Runtime().Fail("xrGetCurrentInteractionProfile", XR_ERROR_RUNTIME_FAILURE);
  Player player;  // attaches its actions, which the runtime accepts
  EXPECT_EQ(player.Sync(), XR_SUCCESS);
  EXPECT_FALSE(player.Click().isActive);
}

}  // namespace
