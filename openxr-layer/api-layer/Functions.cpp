/*
 * Decides which function pointer an application gets for a name. A lookup first checks the
 * instance, then the table that is answered in any case, and then, inside Hook, the table that
 * depends on the layer being enabled and on the requested extensions. Whatever is left goes to the
 * runtime. Apart from that, an exception in flight is turned into an XrResult here, as none may
 * cross the C interface.
 */
#include <algorithm>
#include <new>
#include <string_view>

#include "api-layer/ZorvalithApiLayer.h"
#include "common/Logging.h"

namespace Zorvalith::OpenXR {
namespace {

/// A function that the application doesn't get from the runtime as it is.
struct Function {
  std::string_view name;
  const char* extension;    ///< that the application must have enabled, or null
  PFN_xrVoidFunction hook;  ///< null: the runtime's
};

template <typename Hook>
Function Hooked(std::string_view name, Hook hook, const char* extension = nullptr) {
  // The type is lost here, and the application casts the pointer back to the one that OpenXR gives
  // the name. The hook's signature has to match that exactly.
  return {name, extension, reinterpret_cast<PFN_xrVoidFunction>(hook)};
}

constexpr const char* kHandTracking = "XR_EXT_hand_tracking";
constexpr const char* kHints = XR_ZORVALITH_HAND_TRACKING_HINTS_EXTENSION_NAME;
constexpr const char* kConvertTime = XR_KHR_CONVERT_TIMESPEC_TIME_EXTENSION_NAME;
using Layer = ZorvalithApiLayer;

/// Answered whether or not the application wants something of the layer, and the first one always.
const Function kAlways[] = {
    Hooked("xrInitializeLoaderKHR", &Layer::InitializeLoaderKHR),
    Hooked("xrDestroyInstance", &Layer::DestroyInstance),
    Hooked("xrGetInstanceProcAddr", &Layer::GetInstanceProcAddr),
};

// Without an extension, an entry is hooked whenever the layer is enabled. Names must be unique, as
// Find stops at the first match.
const Function kFunctions[] = {
    Hooked("xrGetSystemProperties", &Layer::GetSystemProperties, kHandTracking),
    Hooked("xrCreateHandTrackerEXT", &Layer::CreateHandTrackerEXT, kHandTracking),
    Hooked("xrDestroyHandTrackerEXT", &Layer::DestroyHandTrackerEXT, kHandTracking),
    Hooked("xrLocateHandJointsEXT", &Layer::LocateHandJointsEXT, kHandTracking),
    Hooked("xrSetHandTrackingHintsZORVALITH", &Layer::SetHandTrackingHintsZORVALITH, kHints),
    Hooked("xrEndFrame", &Layer::EndFrame),
    Hooked("xrPollEvent", &Layer::PollEvent),
    Hooked("xrDestroySession", &Layer::DestroySession),
    Hooked("xrCreateActionSet", &Layer::CreateActionSet),
    Hooked("xrCreateAction", &Layer::CreateAction),
    Hooked("xrDestroyActionSet", &Layer::DestroyActionSet),
    Hooked("xrDestroyAction", &Layer::DestroyAction),
    Hooked("xrSuggestInteractionProfileBindings", &Layer::SuggestInteractionProfileBindings),
    Hooked("xrAttachSessionActionSets", &Layer::AttachSessionActionSets),
    Hooked("xrCreateActionSpace", &Layer::CreateActionSpace),
    Hooked("xrDestroySpace", &Layer::DestroySpace),
    Hooked("xrGetCurrentInteractionProfile", &Layer::GetCurrentInteractionProfile),
    Hooked("xrGetActionStateBoolean", &Layer::GetActionStateBoolean),
    Hooked("xrGetActionStateFloat", &Layer::GetActionStateFloat),
    Hooked("xrGetActionStatePose", &Layer::GetActionStatePose),
    Hooked("xrSyncActions", &Layer::SyncActions),
    Hooked("xrLocateSpace", &Layer::LocateSpace),
    Hooked("xrEnumerateBoundSourcesForAction", &Layer::EnumerateBoundSourcesForAction),
    Hooked("xrGetInputSourceLocalizedName", &Layer::GetInputSourceLocalizedName),
    Hooked("xrApplyHapticFeedback", &Layer::ApplyHapticFeedback),
    // The layer enables their extension for itself.
    {"xrConvertTimespecTimeToTimeKHR", kConvertTime, nullptr},
    {"xrConvertTimeToTimespecTimeKHR", kConvertTime, nullptr},
};

// Takes the array by reference, so its iterators are plain pointers and the one found can be
// returned directly.
template <typename Functions>
const Function* Find(const Functions& functions, std::string_view name) {
  const auto found = std::find_if(std::begin(functions), std::end(functions),
                                  [&](const Function& function) { return function.name == name; });
  return found == std::end(functions) ? nullptr : found;
}

// These four can be looked up with a null instance, since they are of use before one exists.
bool NeedsInstance(std::string_view name) {
  return name != "xrEnumerateInstanceExtensionProperties" && name != "xrEnumerateApiLayerProperties" &&
         name != "xrCreateInstance" && name != "xrInitializeLoaderKHR";
}

/// "xrLocateHandJointsEXT" does, "xrLocateSpace" doesn't.
bool BelongsToExtension(std::string_view name) { return name.back() >= 'A' && name.back() <= 'Z'; }

}  // namespace

XrResult ZorvalithApiLayer::GetInstanceProcAddr(XrInstance instance, const char* name,
                                                PFN_xrVoidFunction* function) {
  if (instance == XR_NULL_HANDLE && NeedsInstance(name)) {
    LAYER_LOG_ERROR("Invalid instance handle used for xrGetInstanceProcAddr lookup of: {}", name);
    return XR_ERROR_HANDLE_INVALID;
  }
  if (const Function* const own = Find(kAlways, name)) {
    *function = own->hook;
    return XR_SUCCESS;
  }
  return Hook([&](ZorvalithApiLayer& layer) {
    // With the layer not enabled this is null for each name, so the lookup falls through to the
    // runtime.
    const Function* const own = layer.isEnabled_ ? Find(kFunctions, name) : nullptr;
    const bool isAvailable = own && (!own->extension || layer.instance_.Requested(own->extension));
    // xrLocateHandJointsEXT without its extension ends in 'T' and is refused here, whereas
    // xrGetSystemProperties ends in 's' and goes to the runtime unhooked. This also keeps the time
    // conversion functions from an application that didn't request them, although the layer has
    // enabled their extension.
    if (own && !isAvailable && BelongsToExtension(name)) return XR_ERROR_FUNCTION_UNSUPPORTED;
    if (!isAvailable || !own->hook)
      return layer.instance_.next.xrGetInstanceProcAddr(instance, name, function);
    *function = own->hook;
    return XR_SUCCESS;
  });
}

XrResult ZorvalithApiLayer::InitializeLoaderKHR(const XrLoaderInitInfoBaseHeaderKHR*) { return XR_SUCCESS; }

XrResult ConvertExceptionToResult() {
  try {
    // Needs an exception in flight: without one, a bare throw ends the process. std::bad_alloc
    // derives from std::exception, so it has to be caught first. The other two cases share the
    // return at the end.
    throw;
  } catch (const std::bad_alloc& error) {
    LAYER_LOG_ERROR("Runtime memory allocation failure: {}", error.what());
    return XR_ERROR_OUT_OF_MEMORY;
  } catch (const std::exception& error) {
    LAYER_LOG_ERROR("Runtime failure: {}", error.what());
  } catch (...) {
    LAYER_LOG_ERROR("Unknown runtime failure");
  }
  return XR_ERROR_RUNTIME_FAILURE;
}

}  // namespace Zorvalith::OpenXR
