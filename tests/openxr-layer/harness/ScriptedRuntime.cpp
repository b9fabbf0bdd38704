#include "harness/ScriptedRuntime.h"

#include <algorithm>

#include "VeskC/VeskC.h"  // for VESK_EXPORT

using scene::Pose;

namespace {

using Lock = std::lock_guard<std::recursive_mutex>;

template <typename Handle>
Handle NewHandle() {
  uint64_t value = 1;
  while (!Runtime().handles.insert(value).second) ++value;
  return reinterpret_cast<Handle>(value);
}

template <typename Handle>
void FreeHandle(Handle handle) {
  Runtime().handles.erase(reinterpret_cast<uint64_t>(handle));
}

/// Writes a text the way that OpenXR hands them out.
XrResult Copy(const std::string& text, uint32_t capacity, uint32_t* count, char* buffer) {
  *count = static_cast<uint32_t>(text.size() + 1);
  if (capacity == 0) return XR_SUCCESS;
  if (capacity < *count) return XR_ERROR_SIZE_INSUFFICIENT;
  std::memcpy(buffer, text.c_str(), *count);
  return XR_SUCCESS;
}

ScriptedRuntime::Controller* ControllerOf(XrPath hand) {
  const auto& paths = Runtime().paths;
  if (hand == XR_NULL_PATH || hand > paths.size()) return nullptr;
  const auto found = Runtime().controllers.find(paths[hand - 1]);
  return found == Runtime().controllers.end() ? nullptr : &found->second;
}

/// The runtime's functions, called under its lock.
namespace functions {

XrResult xrCreateInstance(const XrInstanceCreateInfo* info, XrInstance* instance) {
  Runtime().extensions.assign(info->enabledExtensionNames,
                              info->enabledExtensionNames + info->enabledExtensionCount);
  ++Runtime().instances;
  *instance = NewHandle<XrInstance>();
  return XR_SUCCESS;
}

XrResult xrDestroyInstance(XrInstance instance) {
  --Runtime().instances;
  FreeHandle(instance);
  return XR_SUCCESS;
}

XrResult xrGetInstanceProperties(XrInstance, XrInstanceProperties* properties) {
  Runtime().name.copy(properties->runtimeName, sizeof properties->runtimeName - 1);
  properties->runtimeVersion = XR_MAKE_VERSION(1, 2, 3);
  return XR_SUCCESS;
}

XrResult xrEnumerateInstanceExtensionProperties(const char*, uint32_t capacity, uint32_t* count,
                                                XrExtensionProperties* properties) {
  *count = 1;
  if (capacity == 0) return XR_SUCCESS;
  std::strcpy(properties->extensionName, XR_KHR_CONVERT_TIMESPEC_TIME_EXTENSION_NAME);
  properties->extensionVersion = 1;
  return XR_SUCCESS;
}

XrResult xrPollEvent(XrInstance, XrEventDataBuffer* event) {
  if (event->type != XR_TYPE_EVENT_DATA_BUFFER) return XR_ERROR_VALIDATION_FAILURE;
  auto& events = Runtime().events;
  if (events.empty()) return XR_EVENT_UNAVAILABLE;
  *event = events.front();
  events.pop_front();
  return XR_SUCCESS;
}

XrResult xrGetSystem(XrInstance, const XrSystemGetInfo*, XrSystemId* system) {
  *system = 1;
  return XR_SUCCESS;
}

/// Knows the hand-tracking record, and that it has no hands.
XrResult xrGetSystemProperties(XrInstance, XrSystemId, XrSystemProperties* properties) {
  std::strcpy(properties->systemName, "Scripted System");
  if (auto* hands = Zorvalith::OpenXR::FindInChain<XrSystemHandTrackingPropertiesEXT>(
          properties->next, XR_TYPE_SYSTEM_HAND_TRACKING_PROPERTIES_EXT))
    hands->supportsHandTracking = XR_FALSE;
  return XR_SUCCESS;
}

XrResult xrCreateSession(XrInstance, const XrSessionCreateInfo*, XrSession* session) {
  *session = NewHandle<XrSession>();
  return XR_SUCCESS;
}

XrResult xrDestroySession(XrSession session) {
  for (const auto& [space, info] : Runtime().spaces) FreeHandle(space);
  Runtime().spaces.clear();
  FreeHandle(session);
  return XR_SUCCESS;
}

XrResult xrCreateReferenceSpace(XrSession, const XrReferenceSpaceCreateInfo* info, XrSpace* space) {
  *space = NewHandle<XrSpace>();
  const Pose pose = Zorvalith::OpenXR::FromXr(info->poseInReferenceSpace);
  Runtime().spaces[*space] = {info->referenceSpaceType, XR_NULL_PATH, false, pose};
  return XR_SUCCESS;
}

XrResult xrCreateActionSpace(XrSession, const XrActionSpaceCreateInfo* info, XrSpace* space) {
  *space = NewHandle<XrSpace>();
  const Pose pose = Zorvalith::OpenXR::FromXr(info->poseInActionSpace);
  Runtime().spaces[*space] = {{}, info->subactionPath, true, pose};
  return XR_SUCCESS;
}

XrResult xrDestroySpace(XrSpace space) {
  if (Runtime().spaces.erase(space) == 0) return XR_ERROR_HANDLE_INVALID;
  FreeHandle(space);
  return XR_SUCCESS;
}

/// In the room.
bool PoseOf(const ScriptedRuntime::Space& space, int64_t steady, Pose& pose) {
  if (space.isAction) {
    const auto* const controller = ControllerOf(space.hand);
    if (!controller || !controller->isTracked) return false;
    pose = controller->pose * space.pose;
  } else if (space.type == XR_REFERENCE_SPACE_TYPE_VIEW) {
    pose = scene::Head(steady) * space.pose;
  } else {
    pose = (space.type == XR_REFERENCE_SPACE_TYPE_STAGE ? scene::kStage : Runtime().local) * space.pose;
  }
  return true;
}

XrResult xrLocateSpace(XrSpace space, XrSpace base, XrTime time, XrSpaceLocation* location) {
  const auto& spaces = Runtime().spaces;
  if (time <= 0) return XR_ERROR_TIME_INVALID;
  if (spaces.count(space) == 0 || spaces.count(base) == 0) return XR_ERROR_HANDLE_INVALID;
  const int64_t steady = ScriptedRuntime::SteadyAt(time);
  Pose pose, basePose;
  const bool isValid = PoseOf(spaces.at(space), steady, pose) && PoseOf(spaces.at(base), steady, basePose);
  location->locationFlags = isValid ? 0xF : 0;
  location->pose = Zorvalith::OpenXR::ToXr(scene::Inverse(basePose) * pose);
  return XR_SUCCESS;
}

XrResult xrEndFrame(XrSession, const XrFrameEndInfo*) { return XR_SUCCESS; }

XrResult xrStringToPath(XrInstance, const char* text, XrPath* path) {
  *path = Runtime().Path(text);
  return XR_SUCCESS;
}

XrResult xrPathToString(XrInstance, XrPath path, uint32_t capacity, uint32_t* count, char* buffer) {
  if (path == XR_NULL_PATH || path > Runtime().paths.size()) return XR_ERROR_PATH_INVALID;
  return Copy(Runtime().paths[path - 1], capacity, count, buffer);
}

XrResult xrCreateActionSet(XrInstance, const XrActionSetCreateInfo*, XrActionSet* set) {
  *set = NewHandle<XrActionSet>();
  return XR_SUCCESS;
}

XrResult xrDestroyActionSet(XrActionSet set) {
  FreeHandle(set);
  return XR_SUCCESS;
}

XrResult xrCreateAction(XrActionSet, const XrActionCreateInfo*, XrAction* action) {
  *action = NewHandle<XrAction>();
  return XR_SUCCESS;
}

XrResult xrDestroyAction(XrAction action) {
  FreeHandle(action);
  return XR_SUCCESS;
}

XrResult xrSuggestInteractionProfileBindings(XrInstance, const XrInteractionProfileSuggestedBinding* info) {
  Runtime().suggestedProfiles.push_back(Runtime().paths.at(info->interactionProfile - 1));
  return XR_SUCCESS;
}

XrResult xrAttachSessionActionSets(XrSession, const XrSessionActionSetsAttachInfo*) { return XR_SUCCESS; }

XrResult xrGetCurrentInteractionProfile(XrSession, XrPath hand, XrInteractionProfileState* state) {
  const auto* const controller = ControllerOf(hand);
  if (!controller) return XR_ERROR_PATH_UNSUPPORTED;
  state->interactionProfile = controller->profile;
  return XR_SUCCESS;
}

XrResult xrGetActionStateBoolean(XrSession, const XrActionStateGetInfo* info, XrActionStateBoolean* state) {
  state->isActive = state->currentState = state->changedSinceLastSync = XR_FALSE;
  state->lastChangeTime = 0;
  for (const auto& [name, controller] : Runtime().controllers) {
    if (info->subactionPath != XR_NULL_PATH && ControllerOf(info->subactionPath) != &controller) continue;
    state->isActive |= XrBool32{controller.isTracked};
    state->currentState |= XrBool32{controller.pressed};
    state->changedSinceLastSync |= XrBool32{controller.changed};
  }
  return XR_SUCCESS;
}

XrResult xrGetActionStateFloat(XrSession, const XrActionStateGetInfo*, XrActionStateFloat* state) {
  state->isActive = state->changedSinceLastSync = XR_FALSE;
  state->currentState = 0;
  state->lastChangeTime = 0;
  return XR_SUCCESS;
}

XrResult xrGetActionStatePose(XrSession, const XrActionStateGetInfo* info, XrActionStatePose* state) {
  const auto* const controller = ControllerOf(info->subactionPath);
  state->isActive = controller && controller->isTracked;
  return XR_SUCCESS;
}

XrResult xrSyncActions(XrSession, const XrActionsSyncInfo*) {
  ++Runtime().syncs;
  return Runtime().isFocused ? XR_SUCCESS : XR_SESSION_NOT_FOCUSED;
}

XrResult xrEnumerateBoundSourcesForAction(XrSession, const XrBoundSourcesForActionEnumerateInfo*, uint32_t,
                                          uint32_t* count, XrPath*) {
  *count = 0;
  return XR_SUCCESS;
}

XrResult xrGetInputSourceLocalizedName(XrSession, const XrInputSourceLocalizedNameGetInfo*, uint32_t capacity,
                                       uint32_t* count, char* buffer) {
  return Copy("Controller", capacity, count, buffer);
}

XrResult xrApplyHapticFeedback(XrSession, const XrHapticActionInfo* info, const XrHapticBaseHeader*) {
  for (auto& [name, controller] : Runtime().controllers)
    if (info->subactionPath == XR_NULL_PATH || ControllerOf(info->subactionPath) == &controller)
      ++controller.haptics;
  return XR_SUCCESS;
}

XrResult xrStopHapticFeedback(XrSession, const XrHapticActionInfo* info) {
  for (auto& [name, controller] : Runtime().controllers)
    if (info->subactionPath == XR_NULL_PATH || ControllerOf(info->subactionPath) == &controller)
      controller.haptics = 0;
  return XR_SUCCESS;
}

XrResult xrSubmitDebugUtilsMessageEXT(XrInstance, XrDebugUtilsMessageSeverityFlagsEXT,
                                      XrDebugUtilsMessageTypeFlagsEXT,
                                      const XrDebugUtilsMessengerCallbackDataEXT* data) {
  Runtime().messages.push_back(std::string(data->functionName) + ": " + data->message);
  return XR_SUCCESS;
}

XrResult xrSetDebugUtilsObjectNameEXT() { return XR_SUCCESS; }

XrResult xrConvertTimespecTimeToTimeKHR(XrInstance, const timespec* steady, XrTime* time) {
  *time = ScriptedRuntime::TimeAt(steady->tv_sec * 1'000'000'000 + steady->tv_nsec);
  return XR_SUCCESS;
}

}  // namespace functions

/// Calls a function under the runtime's lock, unless it is told to fail.
template <auto function, const char* name>
struct Guarded;

template <typename... Arguments, XrResult (*function)(Arguments...), const char* name>
struct Guarded<function, name> {
  static XrResult XRAPI_CALL Call(Arguments... arguments) {
    const Lock lock(Runtime().mutex);
    const auto failure = Runtime().failures.find(name);
    return failure == Runtime().failures.end() ? function(arguments...) : failure->second;
  }
};

#define FUNCTIONS(_)                                                                                       \
  _(xrCreateInstance)                                                                                      \
  _(xrDestroyInstance)                                                                                     \
  _(xrGetInstanceProperties)                                                                               \
  _(xrEnumerateInstanceExtensionProperties)                                                                \
  _(xrPollEvent)                                                                                           \
  _(xrGetSystem)                                                                                           \
  _(xrGetSystemProperties)                                                                                 \
  _(xrCreateSession)                                                                                       \
  _(xrDestroySession) _(xrCreateReferenceSpace) _(xrCreateActionSpace) _(xrDestroySpace) _(xrLocateSpace)  \
      _(xrEndFrame) _(xrStringToPath) _(xrPathToString) _(xrCreateActionSet) _(xrDestroyActionSet)         \
          _(xrCreateAction) _(xrDestroyAction) _(xrSuggestInteractionProfileBindings)                      \
              _(xrAttachSessionActionSets) _(xrGetCurrentInteractionProfile) _(xrGetActionStateBoolean)    \
                  _(xrGetActionStateFloat) _(xrGetActionStatePose) _(xrSyncActions)                        \
                      _(xrEnumerateBoundSourcesForAction) _(xrGetInputSourceLocalizedName)                 \
                          _(xrApplyHapticFeedback) _(xrStopHapticFeedback) _(xrSubmitDebugUtilsMessageEXT) \
                              _(xrSetDebugUtilsObjectNameEXT) _(xrConvertTimespecTimeToTimeKHR)

#define NAME(function) constexpr char k_##function[] = #function;
FUNCTIONS(NAME)
#undef NAME

}  // namespace

ScriptedRuntime& Runtime() {
  static auto& runtime = *[] {
    auto* const created = new ScriptedRuntime;
    created->Restart();
    return created;
  }();
  return runtime;
}

void ScriptedRuntime::Restart() {
  const Lock lock(mutex);
  extensions.clear();
  suggestedProfiles.clear();
  controllers = {{"/user/hand/left", {}}, {"/user/hand/right", {}}};
  messages.clear();
  isFocused = true;
  local = {};
  failures.clear();
  events.clear();
}

int64_t ScriptedRuntime::SteadyAt(XrTime time) {
  return static_cast<int64_t>(static_cast<double>(time - 123'456'789'000) / (1 + 1.0 / 20'000));
}

void ScriptedRuntime::Push(const XrEventDataBuffer& event) {
  const Lock lock(mutex);
  events.push_back(event);
}

XrPath ScriptedRuntime::Path(const std::string& text) {
  const Lock lock(mutex);
  const auto found = std::find(paths.begin(), paths.end(), text);
  if (found != paths.end()) return found - paths.begin() + 1;
  paths.push_back(text);
  return paths.size();
}

void ScriptedRuntime::Fail(const std::string& function, XrResult result) {
  const Lock lock(mutex);
  if (XR_SUCCEEDED(result))
    failures.erase(function);
  else
    failures[function] = result;
}

XrResult ScriptedRuntime::GetInstanceProcAddr(XrInstance, const char* name, PFN_xrVoidFunction* function) {
#define ENTRY(function) \
  {#function, reinterpret_cast<PFN_xrVoidFunction>(&Guarded<&functions::function, k_##function>::Call)},
  static const std::map<std::string, PFN_xrVoidFunction> functions{
      FUNCTIONS(ENTRY){"xrGetInstanceProcAddr", reinterpret_cast<PFN_xrVoidFunction>(&GetInstanceProcAddr)}};
#undef ENTRY
  const std::string text = name;
  const bool isDebugUtils =
      text.find("DebugUtils") != std::string::npos && text != "xrSubmitDebugUtilsMessageEXT";
  const auto found = functions.find(isDebugUtils ? "xrSetDebugUtilsObjectNameEXT" : text);
  *function = found == functions.end() ? nullptr : found->second;
  return *function ? XR_SUCCESS : XR_ERROR_FUNCTION_UNSUPPORTED;
}

/// For the real loader, when this is built as a library.
extern "C" VESK_EXPORT XrResult XRAPI_CALL
xrNegotiateLoaderRuntimeInterface(const XrNegotiateLoaderInfo*, XrNegotiateRuntimeRequest* request) {
  request->runtimeInterfaceVersion = 1;
  request->runtimeApiVersion = XR_MAKE_VERSION(1, 0, 34);
  request->getInstanceProcAddr = &ScriptedRuntime::GetInstanceProcAddr;
  return XR_SUCCESS;
}
