/*
 * Runs a hand-tracking OpenXR layer from end to end between a scripted runtime below it and a
 * scripted tracking client beside it. A test builds an Application or a bare Layer, calls the
 * layer's OpenXR functions through it, and compares the joints, results, messages or log with what
 * the scene and the scripts hold. Runtime() is shared state that outlasts a single Application,
 * and it and the client script carry mutexes for what other threads may touch. Environment
 * settings are made before the Application they are meant for, and most position checks skip
 * inactive hands, so a separate count or wait proves that tracking took place.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "harness/Application.h"

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using Zorvalith::OpenXR::NewRecord;

namespace {

constexpr int kWrist = XR_HAND_JOINT_WRIST_EXT;

/// A setting for the instances that are created while it exists.
class Setting {
 public:
  // Replaces a value that is already set. The destructor removes the variable instead of bringing
  // the former value back.
  Setting(const char* name, const char* value) : name_(name) { setenv(name, value, 1); }
  ~Setting() { unsetenv(name_); }

 private:
  // Only the pointer is kept, so the name has to outlive the object. The string literals passed
  // below do.
  const char* const name_;
};

/// How far a hand's wrist is from where it rests, in metres.
float Error(const LocatedJoints& hand, bool left = true) {
  // A located wrist is expected 2 cm further along z than scene::Wrist gives. A hand found exactly
  // there yields 0, and one 1 mm beside it yields 0.001.
  return (hand.at(kWrist) - Eigen::Vector3f(0, 0, 0.02f) - scene::Wrist(left)).norm();
}

// Reads to the end of the stream instead of asking for the size, since files under /proc report a
// size of 0. A file that can't be opened gives an empty string.
std::string Read(const std::filesystem::path& file) {
  std::ifstream stream(file);
  return {std::istreambuf_iterator<char>(stream), {}};
}

size_t CountFiles(const std::string& folder) {
  // Throws if the folder can't be opened. The iterator itself holds a descriptor while it counts,
  // so a count of /proc/self/fd includes that one; it cancels out when two counts are compared.
  const std::filesystem::directory_iterator files(folder);
  return std::distance(begin(files), end(files));
}

TEST(Layer, FollowsARestingHandWhileTheHeadMoves) {
  const Setting filter("ZORVALITH_OPENXR_HAND_FILTER_1EURO_ENABLED", "off");
  Application application;
  const XrHandTrackerEXT left = application.CreateTracker(XR_HAND_LEFT_EXT);
  const XrHandTrackerEXT right = application.CreateTracker(XR_HAND_RIGHT_EXT);
  ASSERT_TRUE(application.WaitForHand(left, application.local).isActive);
  std::this_thread::sleep_for(100ms);

  int seen = 0;
  for (int frame = 0; frame < 200; ++frame) {
    for (const XrHandTrackerEXT tracker : {left, right}) {
      const LocatedJoints hand = application.Locate(tracker, application.local);
      // An inactive hand passes here, but an active one has to be within 1 mm of its place. The
      // count after the loop keeps a layer that never finds a hand from passing.
      EXPECT_TRUE(!hand.isActive || Error(hand, tracker == left) < 0.001f) << Error(hand, tracker == left);
      seen += hand.isActive;
    }
    std::this_thread::sleep_for(5ms);
  }
  // Two trackers over 200 frames give 400 answers, so up to 99 may be inactive.
  EXPECT_GT(seen, 300) << "a busy machine may lose a few frames";
}

TEST(Layer, PutsAHandAtOnePointOfTheRoomWhateverTheBaseSpace) {
  Application application;
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  ASSERT_TRUE(application.WaitForHand(tracker, application.local).isActive);
  int seen = 0;
  // The pause sits in the loop's increment, so that frames skipped with `continue` wait as well.
  for (int frame = 0; frame < 100; ++frame, std::this_thread::sleep_for(5ms)) {
    // Both spaces are asked about the same instant. With two times, a change between them would
    // count as a difference between the spaces.
    const XrTime time = Application::DisplayTime();
    const LocatedJoints local = application.Locate(tracker, application.local, time);
    const LocatedJoints stage = application.Locate(tracker, application.stage, time);
    if (!local.isActive || !stage.isActive) continue;
    ++seen;
    // kStage takes stage coordinates into the local space, where both answers must agree to 1 mm.
    // They are compared with each other and not with the scene.
    EXPECT_LT((scene::kStage * stage.at(kWrist) - local.at(kWrist)).norm(), 0.001f) << frame;
  }
  EXPECT_GT(seen, 50);
}

TEST(Layer, LeavesAHandWhereItIsWhenTheUserRecentresTheView) {
  Application application;
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  ASSERT_TRUE(application.WaitForHand(tracker, application.local).isActive);
  std::this_thread::sleep_for(100ms);

  const scene::Pose local = scene::Turned(90, Eigen::Vector3f::UnitY(), {2, 0, 0});
  auto change =
      NewRecord<XrEventDataReferenceSpaceChangePending>(XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING);
  // Locates once in the old space, so that a position from before the change exists when the space
  // jumps.
  application.Locate(tracker, application.local);
  {
    // The new pose and the time of the change are set under one lock. The block ends so that the
    // lock is released before the event is pushed and polled.
    const std::lock_guard lock(Runtime().mutex);
    Runtime().local = local;
    change.changeTime = ScriptedRuntime::TimeAt(scene::Now());
  }
  XrEventDataBuffer event{};
  // Event structures begin with their type, and the buffer is large enough for each of them, so
  // the copied bytes turn the buffer into this event.
  std::memcpy(&event, &change, sizeof change);
  Runtime().Push(event);
  EXPECT_EQ(application.PollEvent(), XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING);

  for (int frame = 0; frame < 20; ++frame, std::this_thread::sleep_for(5ms)) {
    LocatedJoints hand = application.Locate(tracker, application.local);
    if (!hand.isActive) continue;
    const XrVector3f& speed = hand.velocities[kWrist].linearVelocity;
    // The jump of the space must not be taken for movement of the hand. An origin that moves 2 m
    // between two frames 5 ms apart would look like 400 m/s.
    EXPECT_LT(Zorvalith::OpenXR::FromXr(speed).norm(), 2) << frame;
    // Brings the wrist from the new local space back into the old one, because Error compares in
    // the old one. Only this frame's copy of the joints is changed.
    hand.joints[kWrist].pose =
        Zorvalith::OpenXR::ToXr(local * Zorvalith::OpenXR::FromXr(hand.joints[kWrist].pose));
    EXPECT_LT(Error(hand), 0.05f) << frame;
  }
}

TEST(Layer, ForeseesWhereAMovingHandWillBe) {
  const Setting filter("ZORVALITH_OPENXR_HAND_FILTER_1EURO_ENABLED", "off");
  Application application;
  application.layer->client().SetHands({0, 0, true, true, 0.5f});
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  ASSERT_TRUE(application.WaitForHand(tracker, application.local).isActive);
  int right = 0;
  for (int frame = 0; frame < 100; ++frame) {
    const XrTime time = Application::DisplayTime();
    const LocatedJoints hand = application.Locate(tracker, application.local, time);
    // Nanoseconds of the steady clock become seconds in double. A float would lose the fraction
    // that fmod needs once the clock has run for long.
    const double seconds = static_cast<double>(ScriptedRuntime::SteadyAt(time)) * 1e-9;
    // The hand moves along x at 0.5 m/s and starts over each second. At 7.4 s the remainder is
    // 0.4, so it has travelled 0.2 m.
    const Eigen::Vector3f travel(0.5f * static_cast<float>(std::fmod(seconds, 1.0)), 0, 0);
    const XrHandJointVelocityEXT& palm = hand.velocities[0];
    // A frame counts as right only if the wrist is within 2 mm of its place at the display time
    // and the palm's speed along x is within 0.02 m/s of 0.5. The flags value 3 means that both
    // linear and angular velocity are valid.
    right += (hand.at(kWrist) - travel - Eigen::Vector3f(0, 0, 0.02f) - scene::Wrist(true)).norm() < 0.002f &&
             palm.velocityFlags == 3 && std::abs(palm.linearVelocity.x - 0.5f) < 0.02f;
    std::this_thread::sleep_for(5ms);
  }
  // Up to 14 of the 100 frames may be wrong, since a prediction across the jump back to the start
  // can't fit.
  EXPECT_GT(right, 85) << "but where it starts over";
}

TEST(Layer, KeepsEachCamerasPoseWhenTheServiceRestarts) {
  const Setting filter("ZORVALITH_OPENXR_HAND_FILTER_1EURO_ENABLED", "off");
  Application application;
  // The two cameras differ in both angle and position, so using one's pose for the other would
  // move the hand far beyond the 1 mm allowed.
  const ClientScript::Device front{"Front", scene::Turned(-20, {1, 0, 0}, {0, 0.05f, -0.1f})};
  const ClientScript::Device side{"Side", scene::Turned(45, {0, 1, 0}, {0.1f, 0, 0})};
  ClientScript& client = application.layer->client();
  client.Connect({front, side});
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  EXPECT_LT(Error(application.WaitForHand(tracker, application.local)), 0.001f);

  // The same cameras come back in the opposite order. Poses remembered by place in the list
  // instead of by camera would now be swapped.
  client.Connect({side, front});
  std::this_thread::sleep_for(50ms);
  for (int frame = 0; frame < 50; ++frame) {
    const LocatedJoints hand = application.Locate(tracker, application.local);
    // The hand may be missing during the restart, but it must not show up in a wrong place.
    EXPECT_TRUE(!hand.isActive || Error(hand) < 0.001f) << Error(hand);
    std::this_thread::sleep_for(5ms);
  }
  // The loop would also pass without a single active hand, so this makes sure that tracking has
  // resumed.
  EXPECT_TRUE(application.WaitForHand(tracker, application.local).isActive);
  // Declared after the Application, the lock is released before the Application is destroyed.
  const std::lock_guard lock(client.mutex);
  EXPECT_EQ(client.modes["Side"], eVeskTrackingMode_HMD);
  EXPECT_THAT(client.metadata, HasSubstr("\"engine_version\":\"5.3.2\""));
}

TEST(Layer, LeavesNothingBehindHoweverOftenItIsUsed) {
  // One full life of an instance. The returned pointer is used after its Application is gone, so
  // client() has to refer to an object that outlives it.
  const auto cycle = [] {
    Application application;
    application.CreateTracker(XR_HAND_LEFT_EXT);
    const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_RIGHT_EXT);
    // Neither tracker has been destroyed by hand. Ending the session has to take them along, which
    // the invalid handle below shows.
    application.DestroySession();
    EXPECT_EQ(application.Locate(tracker, application.local).result, XR_ERROR_HANDLE_INVALID);
    application.CreateSession();
    EXPECT_TRUE(
        application.WaitForHand(application.CreateTracker(XR_HAND_LEFT_EXT), application.local).isActive);
    return &application.layer->client();
  };
  // The first cycle runs before anything is counted, so threads and files that the process
  // acquires once and keeps are part of both counts.
  ClientScript* const client = cycle();
  const size_t threads = CountFiles("/proc/self/task");
  const size_t files = CountFiles("/proc/self/fd");
  // Fifty repetitions make a small leak plain: one descriptor lost per cycle would raise the count
  // by 50.
  for (int i = 0; i < 50; ++i) cycle();

  EXPECT_EQ(CountFiles("/proc/self/task"), threads);
  EXPECT_EQ(CountFiles("/proc/self/fd"), files);
  EXPECT_EQ(client->openConnections, 0);
  EXPECT_EQ(client->openDevices, 0);
  EXPECT_EQ(Runtime().instances, 0);
  // /proc/self/maps lists the mapped libraries, so the tracking library must have been unloaded
  // again.
  EXPECT_THAT(Read("/proc/self/maps"), Not(HasSubstr("libZorvalithHandTracking")));
}

TEST(Layer, ServesSeveralThreadsAtOnce) {
  Application application({"XR_EXT_hand_tracking", "XR_FB_hand_tracking_aim"});
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  ASSERT_TRUE(application.WaitForHand(tracker, application.local).isActive);
  // Both threads add to this, hence the atomic.
  std::atomic<int> located = 0;
  const auto locate = [&](XrSpace base) {
    for (int frame = 0; frame < 200; ++frame) {
      located += application.Locate(tracker, base).isActive;
      std::this_thread::sleep_for(500us);
    }
  };
  // Nothing between here and the joins may leave the test early, since destroying a running
  // std::thread ends the process. The checks in the loop are therefore EXPECT and not ASSERT.
  std::thread local(locate, application.local), stage(locate, application.stage);
  auto frame = NewRecord<XrFrameEndInfo>(XR_TYPE_FRAME_END_INFO);
  for (int i = 0; i < 20; ++i) {
    // Alternates between 1 and 2, opaque and additive, so that the blend mode changes with each
    // frame while both threads locate.
    frame.environmentBlendMode = static_cast<XrEnvironmentBlendMode>(1 + i % 2);
    EXPECT_EQ(CALL(application, xrEndFrame)(application.session, &frame), XR_SUCCESS);
    // Halfway through, the cameras are replaced by another one while the threads are still asking
    // for hands.
    if (i == 10) application.layer->client().Connect({{"B", {}}});
    std::this_thread::sleep_for(5ms);
  }
  local.join();
  stage.join();
  // The threads ask 400 times in all. More than half must find a hand, which leaves room for the
  // change of camera.
  EXPECT_GT(located, 200);
}

/// Destroys its instance only after `main`, like applications that keep everything in static objects.
struct Careless {
  // Runs during std::exit. It still uses the layer before deleting the instance and ignores the
  // results, as only a normal end of the process matters. Without an application there is nothing
  // to do.
  ~Careless() {
    if (!application) return;
    std::this_thread::sleep_for(20ms);
    application->Locate(tracker, application->local);
    application->CreateTracker(XR_HAND_RIGHT_EXT);
    delete application;
  }
  Application* application = nullptr;
  XrHandTrackerEXT tracker = XR_NULL_HANDLE;
};

TEST(LayerDeathTest, LetsTheProcessEndWhileItTracks) {
  // The child process starts the test program afresh instead of carrying on from a fork, which
  // would copy only the calling thread.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto trackAndExit = [](bool destroysLate) {
    // Constructed before the Application, and static objects are destroyed in reverse order.
    // Function statics first made while the Application is built are thus gone before this
    // destructor uses it.
    static Careless careless;
    auto* const application = new Application;
    careless.tracker = application->CreateTracker(XR_HAND_LEFT_EXT);
    // Exit code 1 tells a hand that never appeared from a proper end, since both checks below
    // expect 0.
    if (!application->WaitForHand(careless.tracker, application->local).isActive) std::exit(1);
    // Without this the Application is never deleted, and the process ends with its instance and
    // session still open.
    if (destroysLate) careless.application = application;
    std::exit(0);
  };
  EXPECT_EXIT(trackAndExit(false), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(trackAndExit(true), testing::ExitedWithCode(0), "");
}

TEST(Layer, RefusesWhatOpenXrForbids) {
  Application application({"XR_EXT_hand_tracking", "XR_FB_hand_tracking_aim"});
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  const XrHandTrackerEXT withElbow =
      application.CreateTracker(XR_HAND_LEFT_EXT, XR_HAND_JOINT_SET_HAND_WITH_FOREARM_ZORVALITH);
  // A readable address that was never handed out as a tracker. The layer has to recognise handles
  // by more than their not being null.
  const XrHandTrackerEXT unknown = reinterpret_cast<XrHandTrackerEXT>(&application);

  EXPECT_EQ(application.Locate(unknown, application.local).result, XR_ERROR_HANDLE_INVALID);
  // A tracker with the forearm has 27 joints, while Locate offers room for the usual 26. The
  // message checked at the end of the test reports the same numbers.
  EXPECT_EQ(application.Locate(withElbow, application.local).result, XR_ERROR_VALIDATION_FAILURE);
  EXPECT_EQ(application.Locate(tracker, application.local, 0).result, XR_ERROR_TIME_INVALID);
  // 7 is no joint set and, in the next line, 3 is no hand: left is 1 and right is 2. A refused
  // tracker leaves the handle null.
  EXPECT_EQ(application.CreateTracker(XR_HAND_LEFT_EXT, static_cast<XrHandJointSetEXT>(7)), XR_NULL_HANDLE);
  EXPECT_EQ(application.CreateTracker(static_cast<XrHandEXT>(3)), XR_NULL_HANDLE);
  auto info = NewRecord<XrHandTrackerCreateInfoEXT>(XR_TYPE_HAND_TRACKER_CREATE_INFO_EXT);
  info.hand = XR_HAND_LEFT_EXT;
  EXPECT_EQ(CALL(application, xrCreateHandTrackerEXT)(application.session, &info, nullptr),
            XR_ERROR_VALIDATION_FAILURE);
  const XrHandJointsLocateInfoEXT when{XR_TYPE_HAND_JOINTS_LOCATE_INFO_EXT, nullptr, application.local,
                                       Application::DisplayTime()};
  XrHandJointLocationEXT joints[XR_HAND_JOINT_COUNT_EXT];
  XrHandJointVelocitiesEXT velocities{XR_TYPE_HAND_JOINT_VELOCITIES_EXT, nullptr, XR_HAND_JOINT_COUNT_EXT,
                                      nullptr};
  // Each round has one fault. The first has room for the joints but velocities without an array;
  // the second has no velocities and no room for the joints.
  for (auto* const place : {joints, static_cast<XrHandJointLocationEXT*>(nullptr)}) {
    XrHandJointLocationsEXT locations{XR_TYPE_HAND_JOINT_LOCATIONS_EXT, place ? &velocities : nullptr,
                                      XR_FALSE, XR_HAND_JOINT_COUNT_EXT, place};
    EXPECT_EQ(CALL(application, xrLocateHandJointsEXT)(tracker, &when, &locations),
              XR_ERROR_VALIDATION_FAILURE);
  }
  EXPECT_EQ(CALL(application, xrDestroyHandTrackerEXT)(unknown), XR_ERROR_HANDLE_INVALID);
  EXPECT_EQ(CALL(application, xrDestroyHandTrackerEXT)(tracker), XR_SUCCESS);
  // The handle was valid one line earlier, so destroying it must make the layer forget it.
  EXPECT_EQ(CALL(application, xrDestroyHandTrackerEXT)(tracker), XR_ERROR_HANDLE_INVALID);

  // Functions of extensions that the application did not enable stay hidden. That includes the
  // time conversion, which the layer requests from the runtime for its own use.
  EXPECT_EQ(application.layer->Find(application.instance, "xrSetHandTrackingHintsZORVALITH"), nullptr);
  EXPECT_EQ(application.layer->Find(application.instance, "xrConvertTimespecTimeToTimeKHR"), nullptr);
  EXPECT_EQ(application.layer->Find(XR_NULL_HANDLE, "xrCreateSession"), nullptr);
  EXPECT_THAT(Runtime().messages,
              Contains(HasSubstr("LocateHandJointsEXT: Expected 27 joints but was called with 26")));
}

TEST(Layer, NegotiatesExtensions) {
  constexpr const char* kHands = "XR_EXT_hand_tracking";
  constexpr const char* kTime = "XR_KHR_convert_timespec_time";
  // `passed` is exactly what the runtime must receive, in order. Hand tracking is taken out and
  // the time extension added, but not twice if the application asked for it too. Aim without hand
  // tracking is refused, and a request without hand tracking goes through unchanged.
  const struct {
    std::vector<const char*> requested;
    XrResult result;
    std::vector<std::string> passed;
  } cases[] = {
      {{kHands}, XR_SUCCESS, {kTime}},
      {{kTime, kHands, "XR_KHR_opengl_enable"}, XR_SUCCESS, {kTime, "XR_KHR_opengl_enable"}},
      {{"XR_FB_hand_tracking_aim"}, XR_ERROR_EXTENSION_NOT_PRESENT, {}},
      {{"XR_KHR_opengl_enable"}, XR_SUCCESS, {"XR_KHR_opengl_enable"}},
  };
  Layer layer;
  for (const auto& [requested, result, passed] : cases) {
    XrInstance instance = XR_NULL_HANDLE;
    EXPECT_EQ(layer.CreateInstance(requested, &instance), result);
    // A refused request leaves no instance to look functions up in or to destroy.
    if (XR_FAILED(result)) continue;
    EXPECT_EQ(Runtime().extensions, passed);
    const auto getFunction = layer.Find(instance, "xrGetInstanceProcAddr");
    // Asked for the lookup function itself, the layer returns its own. With the runtime's, later
    // lookups would bypass the layer.
    EXPECT_EQ(getFunction, reinterpret_cast<PFN_xrVoidFunction>(layer.request.getInstanceProcAddr));
    // Each instance is destroyed again, as the count below has to start from 0.
    reinterpret_cast<PFN_xrDestroyInstance>(layer.Find(instance, "xrDestroyInstance"))(instance);
  }

  // A failure after the runtime has made its instance takes that one back.
  XrInstance instance = XR_NULL_HANDLE;
  // The scripted failure stays until it is overwritten with XR_SUCCESS below. The application sees
  // XR_ERROR_INITIALIZATION_FAILED and not the runtime's own error.
  Runtime().Fail("xrGetInstanceProperties", XR_ERROR_RUNTIME_FAILURE);
  EXPECT_EQ(layer.CreateInstance({kHands}, &instance), XR_ERROR_INITIALIZATION_FAILED);
  EXPECT_EQ(Runtime().instances, 0);
  Runtime().Fail("xrGetInstanceProperties", XR_SUCCESS);
  EXPECT_EQ(layer.CreateInstance({kHands}, &instance), XR_SUCCESS);
  EXPECT_EQ(Runtime().instances, 1);
}

TEST(Layer, ReportsHandsWhateverTheRuntimeSays) {
  Application application;
  auto hands = NewRecord<XrSystemHandTrackingPropertiesEXT>(XR_TYPE_SYSTEM_HAND_TRACKING_PROPERTIES_EXT);
  auto system = NewRecord<XrSystemProperties>(XR_TYPE_SYSTEM_PROPERTIES);
  // The hand-tracking answer is written into the structure chained here, so `hands` has to outlive
  // both calls.
  system.next = &hands;
  EXPECT_EQ(CALL(application, xrGetSystemProperties)(application.instance, 1, &system), XR_SUCCESS);
  EXPECT_TRUE(hands.supportsHandTracking);

  // The instance is the same as before, so the second answer can't be one remembered from the
  // first call.
  setenv("VESK_SOCKET_DIRECTORY", "/nowhere", 1);
  EXPECT_EQ(CALL(application, xrGetSystemProperties)(application.instance, 1, &system), XR_SUCCESS);
  EXPECT_FALSE(hands.supportsHandTracking);
  EXPECT_EQ(application.CreateTracker(XR_HAND_LEFT_EXT), XR_NULL_HANDLE);
}

TEST(Layer, TellsTheServiceWhatTheApplicationDoes) {
  Application application({"XR_EXT_hand_tracking", "XR_ZORVALITH_hand_tracking_hints"});
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  ASSERT_TRUE(application.WaitForHand(tracker, application.local).isActive);
  ClientScript& client = application.layer->client();
  // Copies the hints under the lock, so that the matchers work on a copy that no other thread
  // changes.
  const auto hints = [&] {
    const std::lock_guard lock(client.mutex);
    return client.hints["A"];
  };
  // Immersive is what the service is told before the first frame has ended.
  EXPECT_THAT(hints(), ElementsAre("app_immersive"));

  auto frame = NewRecord<XrFrameEndInfo>(XR_TYPE_FRAME_END_INFO);
  frame.environmentBlendMode = XR_ENVIRONMENT_BLEND_MODE_ALPHA_BLEND;
  EXPECT_EQ(CALL(application, xrEndFrame)(application.session, &frame), XR_SUCCESS);
  EXPECT_THAT(hints(), ElementsAre("app_passthrough"));

  // 256 characters is the longest hint accepted, so these two lie on either side of the limit.
  const std::string longest(256, 'x'), tooLong(257, 'x');
  const char* const texts[] = {"a", longest.c_str(), "a", tooLong.c_str()};
  // The count of 4 includes the hint that is too long, and that one makes the whole call fail.
  XrHandTrackingHintsInfoZORVALITH info{XR_TYPE_HAND_TRACKING_HINTS_INFO_ZORVALITH, nullptr, 4, texts};
  EXPECT_EQ(CALL(application, xrSetHandTrackingHintsZORVALITH)(&info), XR_ERROR_VALIDATION_FAILURE);
  const char* const missing[] = {"a", nullptr};
  // First an array with a null entry, then no array at all although the count says 2.
  for (const auto* const names : {missing, static_cast<const char* const*>(nullptr)}) {
    const XrHandTrackingHintsInfoZORVALITH broken{info.type, nullptr, 2, names};
    EXPECT_EQ(CALL(application, xrSetHandTrackingHintsZORVALITH)(&broken), XR_ERROR_VALIDATION_FAILURE);
  }
  // Leaves out the hint that is too long. Of the remaining three the second \"a\" is dropped, and
  // the hint for the blend mode follows those of the application.
  info.hintCount = 3;
  EXPECT_EQ(CALL(application, xrSetHandTrackingHintsZORVALITH)(&info), XR_SUCCESS);
  EXPECT_THAT(hints(), ElementsAre("a", longest, "app_passthrough"));
}

TEST(Layer, SeesPinchesAndTheMenuGesture) {
  Application application({"XR_EXT_hand_tracking", "XR_FB_hand_tracking_aim"});
  const XrHandTrackerEXT right = application.CreateTracker(XR_HAND_RIGHT_EXT);
  const XrHandTrackerEXT left = application.CreateTracker(XR_HAND_LEFT_EXT);
  const LocatedJoints hand = application.WaitForHand(right, application.local);
  // An open hand: thumb and index finger are 2 cm apart, the palm looks down.
  constexpr XrHandTrackingAimFlagsFB kRightPinch =
      XR_HAND_TRACKING_AIM_INDEX_PINCHING_BIT_FB | XR_HAND_TRACKING_AIM_DOMINANT_HAND_BIT_FB;
  // Compares the whole status, so a pinch of another finger or a system gesture would fail as
  // well.
  EXPECT_EQ(hand.aim.status,
            XR_HAND_TRACKING_AIM_COMPUTED_BIT_FB | XR_HAND_TRACKING_AIM_VALID_BIT_FB | kRightPinch);
  EXPECT_EQ(hand.aim.pinchStrengthIndex, 1);
  EXPECT_LT(hand.aim.pinchStrengthLittle, 0.1f);
  // An aim pose points along its negative z axis.
  const Eigen::Vector3f ray =
      Zorvalith::OpenXR::FromXr(hand.aim.aimPose.orientation) * -Eigen::Vector3f::UnitZ();
  // For unit vectors, 0.7 allows about 45 degrees between the ray and the direction from the
  // origin to the wrist.
  EXPECT_GT(ray.dot(scene::Wrist(false).normalized()), 0.7f) << "it leads away from the shoulder";

  // The palms turn to the head, still pinching. That presses the menu button, once and only on the left.
  application.layer->client().SetHands({0, 0, true, true, 0, true});
  int pressed = 0;
  for (int frame = 0; frame < 50; ++frame) {
    // Counts the frames that carry the flag, not the gestures. The palm stays turned for all 50
    // frames, so a flag that stayed up would give far more than 1.
    pressed += (application.Locate(left, application.local).aim.status &
                XR_HAND_TRACKING_AIM_MENU_PRESSED_BIT_FB) != 0;
    std::this_thread::sleep_for(5ms);
  }
  EXPECT_EQ(pressed, 1);
  // During the system gesture the computed and valid bits are gone, while the pinch is still
  // reported.
  EXPECT_EQ(application.Locate(right, application.local).aim.status,
            XR_HAND_TRACKING_AIM_SYSTEM_GESTURE_BIT_FB | kRightPinch);
}

TEST(Layer, WritesALogAndTellsTheApplicationsMessengers) {
  const Setting level("ZORVALITH_OPENXR_LOG_LEVEL", "INFO");
  Application application;
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  ClientScript& client = application.layer->client();
  {
    // Both events are queued under one lock, so that nobody who takes it sees the first without
    // the second.
    const std::lock_guard lock(client.mutex);
    client.events.emplace_back(eVeskEventType_DeviceStatusChange, 1);
    client.events.emplace_back(eVeskEventType_LogEvent, 1);
  }
  // Only the waiting matters here; whether a hand was found is not checked.
  application.WaitForHand(tracker, application.local);
  const std::string log = Read(Layer::folder() / "user/Zorvalith/OpenXR/ZorvalithOpenXR.log");
  EXPECT_THAT(log, HasSubstr(":Default] [info] Zorvalith Vesk Sensor 2 connected (Serial: A, ID: 1)"));
  EXPECT_THAT(log, HasSubstr("[warning] Zorvalith tracking device lens has become smudged (ID: 1)"));
  EXPECT_THAT(log, HasSubstr(":VeskC] [warning] The camera is warm (ID: 1)"));
  // The level INFO keeps debug lines out of the file.
  EXPECT_THAT(log, Not(HasSubstr("[debug]")));

  const std::lock_guard lock(Runtime().mutex);
  EXPECT_THAT(Runtime().messages, Contains(HasSubstr("become smudged")).Times(2));
  // What the service logs itself goes to the file only, whereas the smudged lens also reached the
  // messengers, two times in all.
  EXPECT_THAT(Runtime().messages, Not(Contains(HasSubstr("The camera is warm"))));
}

TEST(Layer, DropsFramesToTryApplications) {
  const Setting enabled("ZORVALITH_OPENXR_TEST_FRAMEDROPS_ENABLE", "yes");
  const Setting frequency("ZORVALITH_OPENXR_TEST_FRAMEDROPS_FREQUENCY", "1");
  Application application;
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  for (int frame = 0; frame < 60; ++frame) {
    // At this frequency not one of the 60 calls may return a hand, which is why the test doesn't
    // use WaitForHand.
    EXPECT_FALSE(application.Locate(tracker, application.local).isActive);
    std::this_thread::sleep_for(3ms);
  }
}

TEST(Layer, HasOneDataSource) {
  Application application({"XR_EXT_hand_tracking", "XR_EXT_hand_tracking_data_source"});
  using Sources = std::vector<XrHandTrackingDataSourceEXT>;
  constexpr auto kHand = XR_HAND_TRACKING_DATA_SOURCE_UNOBSTRUCTED_EXT;
  constexpr auto kController = XR_HAND_TRACKING_DATA_SOURCE_CONTROLLER_EXT;
  // Hands alone are supplied, so controllers may be listed beside them but not by themselves.
  // Duplicates and an empty list are invalid requests, not unsupported ones.
  const std::pair<Sources, XrResult> cases[] = {{{kHand, kController}, XR_SUCCESS},
                                                {{kController}, XR_ERROR_FEATURE_UNSUPPORTED},
                                                {{kHand, kHand}, XR_ERROR_VALIDATION_FAILURE},
                                                {{}, XR_ERROR_VALIDATION_FAILURE}};
  // Takes a copy of each case, because the OpenXR structure wants a pointer to sources that are
  // not const.
  for (auto [sources, result] : cases) {
    XrHandTrackingDataSourceInfoEXT wanted{XR_TYPE_HAND_TRACKING_DATA_SOURCE_INFO_EXT, nullptr,
                                           static_cast<uint32_t>(sources.size()), sources.data()};
    const XrHandTrackerCreateInfoEXT info{XR_TYPE_HAND_TRACKER_CREATE_INFO_EXT, &wanted, XR_HAND_LEFT_EXT,
                                          XR_HAND_JOINT_SET_DEFAULT_EXT};
    XrHandTrackerEXT tracker = XR_NULL_HANDLE;
    EXPECT_EQ(CALL(application, xrCreateHandTrackerEXT)(application.session, &info, &tracker), result);
    // `info` still points to `wanted`, so the second call sees this change: one source announced,
    // but no array.
    wanted = {wanted.type, nullptr, 1, nullptr};
    EXPECT_EQ(CALL(application, xrCreateHandTrackerEXT)(application.session, &info, &tracker),
              XR_ERROR_VALIDATION_FAILURE);
  }
}

}  // namespace
