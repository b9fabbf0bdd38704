/*
 * Starts the layer through the real OpenXR loader instead of through the harness's imitation of
 * one. The test adds manifests to the folder that Layer::folder() prepares, points the loader at
 * them through the environment, and then makes one pass from instance to session, hand tracker and
 * hints. The environment has to be complete before xrCreateInstance, because the loader looks for
 * runtime and layers there.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "harness/Application.h"

using Zorvalith::OpenXR::NewRecord;

namespace {

template <typename Function>
Function Get(XrInstance instance, const char* name) {
  // Starts as null, because the call's result is not looked at and a caller can only test the
  // pointer.
  PFN_xrVoidFunction function = nullptr;
  xrGetInstanceProcAddr(instance, name, &function);
  return reinterpret_cast<Function>(function);
}

/// The loader that applications use finds the layer by its manifest, and a runtime below it.
TEST(Loader, RunsTheLayerByItsManifest) {
  const auto& folder = Layer::folder();
  // Has to exist before the copy, which would otherwise turn the manifest into a file called
  // "openxr".
  std::filesystem::create_directory(folder / "openxr");
  std::filesystem::copy(LAYER_MANIFEST, folder / "openxr");
  const auto runtime = folder / "machine" / "runtime.json";
  std::filesystem::create_directory(runtime.parent_path());
  // The temporary stream closes at the end of the statement, so the file is complete before the
  // loader opens it.
  std::ofstream(runtime) << R"({"file_format_version": "1.0.0", "runtime": {"library_path": ")"
                         << RUNTIME_FILE << "\"}}";
  setenv("XR_RUNTIME_JSON", runtime.c_str(), 1);
  setenv("XR_API_LAYER_PATH", (folder / "openxr").c_str(), 1);
  setenv("XR_ENABLE_API_LAYERS", "XR_APILAYER_ZORVALITH_hand_tracking", 1);

  const char* const extensions[] = {"XR_EXT_hand_tracking", "XR_ZORVALITH_hand_tracking_hints"};
  auto info = NewRecord<XrInstanceCreateInfo>(XR_TYPE_INSTANCE_CREATE_INFO);
  info.applicationInfo = {"Test", 1, "", 0, XR_CURRENT_API_VERSION};
  info.enabledExtensionCount = 2;
  info.enabledExtensionNames = extensions;
  XrInstance instance = XR_NULL_HANDLE;
  ASSERT_EQ(xrCreateInstance(&info, &instance), XR_SUCCESS);

  auto hands = NewRecord<XrSystemHandTrackingPropertiesEXT>(XR_TYPE_SYSTEM_HAND_TRACKING_PROPERTIES_EXT);
  auto system = NewRecord<XrSystemProperties>(XR_TYPE_SYSTEM_PROPERTIES);
  system.next = &hands;
  EXPECT_EQ(xrGetSystemProperties(instance, 1, &system), XR_SUCCESS);
  EXPECT_TRUE(hands.supportsHandTracking);

  const auto sessionInfo = NewRecord<XrSessionCreateInfo>(XR_TYPE_SESSION_CREATE_INFO);
  XrSession session = XR_NULL_HANDLE;
  ASSERT_EQ(xrCreateSession(instance, &sessionInfo, &session), XR_SUCCESS);
  auto trackerInfo = NewRecord<XrHandTrackerCreateInfoEXT>(XR_TYPE_HAND_TRACKER_CREATE_INFO_EXT);
  trackerInfo.hand = XR_HAND_LEFT_EXT;
  XrHandTrackerEXT tracker = XR_NULL_HANDLE;
  EXPECT_EQ(
      Get<PFN_xrCreateHandTrackerEXT>(instance, "xrCreateHandTrackerEXT")(session, &trackerInfo, &tracker),
      XR_SUCCESS);
  const XrHandTrackingHintsInfoZORVALITH hints{XR_TYPE_HAND_TRACKING_HINTS_INFO_ZORVALITH, nullptr, 0,
                                               nullptr};
  // The loader exports core functions alone, so an extension's function has to be asked for by
  // name.
  const auto setHints = Get<PFN_xrSetHandTrackingHintsZORVALITH>(instance, "xrSetHandTrackingHintsZORVALITH");
  ASSERT_TRUE(setHints);
  EXPECT_EQ(setHints(&hints), XR_SUCCESS);
  EXPECT_EQ(xrDestroyInstance(instance), XR_SUCCESS);
}

}  // namespace
