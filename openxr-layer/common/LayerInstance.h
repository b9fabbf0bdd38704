#pragma once

#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/OpenXr.h"

namespace Zorvalith::OpenXR {

/// The functions that the layer calls itself.
#define ZORVALITH_NEXT_FUNCTIONS(_)         \
  _(xrGetInstanceProcAddr)                  \
  _(xrDestroyInstance)                      \
  _(xrGetInstanceProperties)                \
  _(xrPollEvent)                            \
  _(xrGetSystemProperties)                  \
  _(xrDestroySession)                       \
  _(xrCreateReferenceSpace)                 \
  _(xrCreateActionSpace)                    \
  _(xrLocateSpace)                          \
  _(xrDestroySpace)                         \
  _(xrEndFrame)                             \
  _(xrStringToPath)                         \
  _(xrPathToString)                         \
  _(xrCreateActionSet)                      \
  _(xrCreateAction)                         \
  _(xrDestroyActionSet)                     \
  _(xrDestroyAction)                        \
  _(xrSuggestInteractionProfileBindings)    \
  _(xrAttachSessionActionSets)              \
  _(xrGetCurrentInteractionProfile)         \
  _(xrGetActionStateBoolean)                \
  _(xrGetActionStateFloat)                  \
  _(xrGetActionStatePose)                   \
  _(xrSyncActions)                          \
  _(xrEnumerateBoundSourcesForAction)       \
  _(xrGetInputSourceLocalizedName)          \
  _(xrApplyHapticFeedback)                  \
  _(xrStopHapticFeedback)                   \
  _(xrSetDebugUtilsObjectNameEXT)           \
  _(xrCreateDebugUtilsMessengerEXT)         \
  _(xrDestroyDebugUtilsMessengerEXT)        \
  _(xrSubmitDebugUtilsMessageEXT)           \
  _(xrSessionBeginDebugUtilsLabelRegionEXT) \
  _(xrSessionEndDebugUtilsLabelRegionEXT)   \
  _(xrSessionInsertDebugUtilsLabelEXT)      \
  _(xrConvertTimespecTimeToTimeKHR)

/// The next layer's functions, or the runtime's. Those it lacks are null.
struct DispatchTable {
  DispatchTable(XrInstance instance, PFN_xrGetInstanceProcAddr getInstanceProcAddr);
  bool HasDebugUtils() const;

#define ZORVALITH_DECLARE(name) PFN_##name name = nullptr;
  ZORVALITH_NEXT_FUNCTIONS(ZORVALITH_DECLARE)
#undef ZORVALITH_DECLARE
};

enum class RuntimeKind { Unknown, SteamVR, WindowsMixedReality, Meta, SnapdragonOpenXR, Monado };

RuntimeKind ClassifyRuntime(std::string_view name);

/// The layer's own events: it has changed the interaction profile of a session. The application gets them
/// before those of the runtime.
class EventQueue {
 public:
  void Push(XrSession session);
  std::optional<XrEventDataInteractionProfileChanged> Pop();
  /// The session ends, and so do its events.
  void Forget(XrSession session);

 private:
  std::mutex mutex_;
  std::deque<XrSession> sessions_;  // guarded by mutex_
};

/// The application's instance, as the layer sees it.
///
/// Outlives everything that is created for the application's sessions. Any thread may use it.
class LayerInstance {
 public:
  LayerInstance(XrInstance handle, const XrApplicationInfo& application, PFN_xrGetInstanceProcAddr next,
                std::vector<std::string> requestedExtensions);

  /// Whether the application enabled this extension.
  bool Requested(std::string_view extension) const;

  /// `XR_NULL_PATH` for an empty text and for one that the runtime refuses.
  XrPath StringToPath(const std::string& text) const;
  /// Empty for `XR_NULL_PATH` and for a path that the runtime doesn't know.
  std::string PathToString(XrPath path) const;

  std::vector<std::string> hints() const;
  void SetHints(std::vector<std::string> hints);
  /// 0 until the first frame was submitted.
  XrEnvironmentBlendMode blendMode() const;
  void SetBlendMode(XrEnvironmentBlendMode mode);

  const XrInstance handle;
  const XrApplicationInfo application;
  const DispatchTable next;
  RuntimeKind runtime = RuntimeKind::Unknown;  ///< known before the application gets the instance
  mutable EventQueue events;

 private:
  const std::vector<std::string> requestedExtensions_;
  mutable std::mutex mutex_;
  std::vector<std::string> hints_;      // guarded by mutex_
  XrEnvironmentBlendMode blendMode_{};  // guarded by mutex_
};

}  // namespace Zorvalith::OpenXR
