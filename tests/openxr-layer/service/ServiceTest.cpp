#include <gtest/gtest.h>

#include "VeskSvc/RunningService.h"
#include "harness/ScriptedRuntime.h"

using namespace std::chrono_literals;
using Zorvalith::OpenXR::NewRecord;

/// What the loader never destroys counts as lost once its libraries are unloaded.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "detect_leaks=0";
}

namespace {

/// An application with both hands, started as users start it: with the layer in a folder beside the client
/// library.
class Application {
 public:
  explicit Application(const std::filesystem::path& folder) {
    std::filesystem::create_directories(folder / "lib/openxr");
    std::filesystem::copy(LAYER_FILE, folder / "lib");
    std::filesystem::copy(LAYER_MANIFEST, folder / "lib/openxr");
    std::filesystem::copy_file(CLIENT_FILE, folder / "lib" / "libVeskC.so");
    std::ofstream(folder / "lib" / "client_config.json") << vesk::test::RunningService::kClientSettings;
    std::ofstream(folder / "runtime.json")
        << R"({"file_format_version": "1.0.0", "runtime": {"library_path": ")" << RUNTIME_FILE << "\"}}";
    setenv("XR_RUNTIME_JSON", (folder / "runtime.json").c_str(), 1);
    setenv("XR_API_LAYER_PATH", (folder / "lib/openxr").c_str(), 1);
    setenv("XR_ENABLE_API_LAYERS", "XR_APILAYER_ZORVALITH_hand_tracking", 1);
    setenv("appdata", folder.c_str(), 1);

    const char* const extension = "XR_EXT_hand_tracking";
    auto info = NewRecord<XrInstanceCreateInfo>(XR_TYPE_INSTANCE_CREATE_INFO);
    info.applicationInfo = {"Test", 1, "", 0, XR_CURRENT_API_VERSION};
    info.enabledExtensionCount = 1;
    info.enabledExtensionNames = &extension;
    EXPECT_EQ(xrCreateInstance(&info, &instance_), XR_SUCCESS);
    const auto sessionInfo = NewRecord<XrSessionCreateInfo>(XR_TYPE_SESSION_CREATE_INFO);
    EXPECT_EQ(xrCreateSession(instance_, &sessionInfo, &session_), XR_SUCCESS);
    auto space = NewRecord<XrReferenceSpaceCreateInfo>(XR_TYPE_REFERENCE_SPACE_CREATE_INFO);
    space.referenceSpaceType = XR_REFERENCE_SPACE_TYPE_LOCAL;
    space.poseInReferenceSpace.orientation.w = 1;
    EXPECT_EQ(xrCreateReferenceSpace(session_, &space, &local_), XR_SUCCESS);
  }
  ~Application() { xrDestroyInstance(instance_); }

  /// Draws frames until both hands are there, the left one on the left, or both gone. The first frames of a
  /// service may come from the demonstration's network for desktops, which has them the other way round.
  testing::AssertionResult WaitForHands(bool there) {
    for (int frame = 0; frame < 3000; ++frame) {
      if (IsTracked(XR_HAND_LEFT_EXT) == there && IsTracked(XR_HAND_RIGHT_EXT) == there &&
          (!there || across_[XR_HAND_LEFT_EXT] < across_[XR_HAND_RIGHT_EXT]))
        return testing::AssertionSuccess();
      std::this_thread::sleep_for(10ms);
    }
    return testing::AssertionFailure();
  }

 private:
  template <typename Function>
  Function Get(const char* name) const {
    PFN_xrVoidFunction function = nullptr;
    xrGetInstanceProcAddr(instance_, name, &function);
    return reinterpret_cast<Function>(function);
  }

  bool IsTracked(XrHandEXT hand) {
    XrHandTrackerEXT& tracker = trackers_[hand];
    auto info = NewRecord<XrHandTrackerCreateInfoEXT>(XR_TYPE_HAND_TRACKER_CREATE_INFO_EXT);
    info.hand = hand;
    if (!tracker)  // refused until the service is there
      Get<PFN_xrCreateHandTrackerEXT>("xrCreateHandTrackerEXT")(session_, &info, &tracker);
    if (!tracker) return false;

    XrHandJointLocationEXT joints[XR_HAND_JOINT_COUNT_EXT];
    XrHandJointLocationsEXT locations{XR_TYPE_HAND_JOINT_LOCATIONS_EXT, nullptr, XR_FALSE,
                                      XR_HAND_JOINT_COUNT_EXT, joints};
    const XrHandJointsLocateInfoEXT when{XR_TYPE_HAND_JOINTS_LOCATE_INFO_EXT, nullptr, local_,
                                         ScriptedRuntime::TimeAt(scene::Now())};
    EXPECT_EQ(Get<PFN_xrLocateHandJointsEXT>("xrLocateHandJointsEXT")(tracker, &when, &locations),
              XR_SUCCESS);
    across_[hand] = joints[XR_HAND_JOINT_PALM_EXT].pose.position.x;
    return locations.isActive;
  }

  XrInstance instance_ = XR_NULL_HANDLE;
  XrSession session_ = XR_NULL_HANDLE;
  XrSpace local_ = XR_NULL_HANDLE;
  std::map<XrHandEXT, XrHandTrackerEXT> trackers_;
  std::map<XrHandEXT, float> across_;  ///< where the palms are, from left to right
};

TEST(OpenXrApplication, HasBothHandsAlsoAfterTheServiceHasRestarted) {
  vesk::test::RunningService service;
  Application application(service.folder);
  for (int start = 0; start < 2; ++start) {
    service.start();
    EXPECT_TRUE(application.WaitForHands(true));
    service.stop(SIGTERM);
    EXPECT_TRUE(application.WaitForHands(false));
  }
}

}  // namespace
