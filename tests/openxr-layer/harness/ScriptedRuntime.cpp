/*
 * Answers OpenXR calls from one state that the process shares, which tests fill with controllers,
 * focus and failures and read back afterwards. GetInstanceProcAddr hands out Guarded wrappers,
 * which take the lock and look for a scripted failure before they run a function. Input needs an
 * order of calls: create actions, suggest bindings, attach the sets, then sync. Button states and
 * current profiles are those of the last xrSyncActions, while poses and tracking are read live.
 */
#include "harness/ScriptedRuntime.h"

#include <algorithm>
#include <utility>

#include "VeskC/VeskC.h"  // for VESK_EXPORT

using scene::Pose;

namespace {

using Lock = std::lock_guard<std::recursive_mutex>;

// Takes the smallest free number, as insert refuses those in use: with 1 and 3 taken, it gives 2.
// Counting starts at 1 because 0 is the null handle. All kinds of handles share the one set, so no
// two live ones have the same number.
template <typename Handle>
Handle NewHandle() {
  uint64_t value = 1;
  while (!Runtime().handles.insert(value).second) ++value;
  return reinterpret_cast<Handle>(value);
}

// The next NewHandle may give the number out again, even for another kind of object.
template <typename Handle>
void FreeHandle(Handle handle) {
  Runtime().handles.erase(reinterpret_cast<uint64_t>(handle));
}

/// Writes a text the way that OpenXR hands them out.
XrResult Copy(const std::string& text, uint32_t capacity, uint32_t* count, char* buffer) {
  *count = static_cast<uint32_t>(text.size() + 1);
  // With no capacity, the caller only asks for the size. It includes the terminating null, so
  // "Controller" needs 11.
  if (capacity == 0) return XR_SUCCESS;
  if (capacity < *count) return XR_ERROR_SIZE_INSUFFICIENT;
  std::memcpy(buffer, text.c_str(), *count);
  return XR_SUCCESS;
}

// Gives null for a path that was never handed out, and for one that names no controller, such as a
// button's. The pointer leads into the map and must not be kept across a Restart, which replaces
// the controllers.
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
  // Restart leaves this count alone, so it also covers instances that outlive a test.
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
  // This copy writes no terminating null, so the caller has to hand in a zeroed record; the last
  // byte is left for the null.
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
  // The event replaces the whole buffer, its type too. A caller that polls in a loop must
  // therefore set the type again before each call; otherwise it is refused here, and the event
  // stays in the queue.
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
  // Spaces end with their session, so their numbers become free as well. Clearing the attached
  // sets lets the next session attach its own, while actions and their bindings stay.
  for (const auto& [space, info] : Runtime().spaces) FreeHandle(space);
  Runtime().spaces.clear();
  Runtime().attached.clear();
  FreeHandle(session);
  return XR_SUCCESS;
}

XrResult xrCreateReferenceSpace(XrSession, const XrReferenceSpaceCreateInfo* info, XrSpace* space) {
  *space = NewHandle<XrSpace>();
  const Pose pose = Zorvalith::OpenXR::FromXr(info->poseInReferenceSpace);
  Runtime().spaces[*space] = {info->referenceSpaceType, XR_NULL_HANDLE, XR_NULL_PATH, pose};
  return XR_SUCCESS;
}

XrResult Check(XrAction action, XrActionType type, XrPath subactionPath);
std::vector<std::pair<ScriptedRuntime::Controller*, XrPath>> SourcesOf(XrAction action, XrPath subactionPath);

XrResult xrCreateActionSpace(XrSession, const XrActionSpaceCreateInfo* info, XrSpace* space) {
  // This comes before NewHandle, so that a refused request takes no number.
  if (const XrResult result = Check(info->action, XR_ACTION_TYPE_POSE_INPUT, info->subactionPath);
      XR_FAILED(result))
    return result;
  *space = NewHandle<XrSpace>();
  const Pose pose = Zorvalith::OpenXR::FromXr(info->poseInActionSpace);
  // The type stays empty because PoseOf looks at the action first.
  Runtime().spaces[*space] = {{}, info->action, info->subactionPath, pose};
  return XR_SUCCESS;
}

XrResult xrDestroySpace(XrSpace space) {
  // An unknown space may carry the number of some other live object, so its number must not be
  // freed.
  if (Runtime().spaces.erase(space) == 0) return XR_ERROR_HANDLE_INVALID;
  FreeHandle(space);
  return XR_SUCCESS;
}

/// In the room.
bool PoseOf(const ScriptedRuntime::Space& space, int64_t steady, Pose& pose) {
  // An action space has a pose only while its action exists, the last sync made its set active and
  // a controller that serves it is tracked.
  if (space.action != XR_NULL_HANDLE) {
    const auto action = Runtime().actions.find(space.action);
    if (action == Runtime().actions.end() || !Runtime().synced.count(action->second.set)) return false;
    const auto sources = SourcesOf(space.action, space.hand);
    // Without a subaction path, both hands may serve the action. The map is sorted by name, so a
    // tracked left controller comes before the right one.
    const auto tracked = std::find_if(sources.begin(), sources.end(),
                                      [](const auto& source) { return source.first->isTracked; });
    if (tracked == sources.end()) return false;
    pose = tracked->first->pose * space.pose;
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
  // The caller's time is on the runtime's clock, but the scene moves by the steady one.
  const int64_t steady = ScriptedRuntime::SteadyAt(time);
  Pose pose, basePose;
  const bool isValid = PoseOf(spaces.at(space), steady, pose) && PoseOf(spaces.at(base), steady, basePose);
  // The four bits say that orientation and position are both valid and tracked. With 0, the pose
  // below is still written but means nothing.
  location->locationFlags = isValid ? 0xF : 0;
  // Both poses are in the room, and the inverse takes the room into the base space. Without
  // rotation, a space at x = 3 seen from a base at x = 1 is at x = 2.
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

XrResult xrCreateAction(XrActionSet set, const XrActionCreateInfo* info, XrAction* action) {
  *action = NewHandle<XrAction>();
  const XrPath* const users = info->subactionPaths;
  // The subaction paths are copied, so the caller's array may go away after the call. An action
  // without any can only be asked about with XR_NULL_PATH.
  Runtime().actions[*action] = {set, info->actionType, {users, users + info->countSubactionPaths}};
  return XR_SUCCESS;
}

XrResult xrDestroyAction(XrAction action) {
  Runtime().actions.erase(action);
  FreeHandle(action);
  return XR_SUCCESS;
}

XrResult xrSuggestInteractionProfileBindings(XrInstance, const XrInteractionProfileSuggestedBinding* info) {
  auto& bindings = Runtime().bindings[info->interactionProfile];
  // A new suggestion for a profile replaces the earlier one instead of adding to it.
  bindings.clear();
  for (uint32_t i = 0; i < info->countSuggestedBindings; ++i) {
    const XrAction action = info->suggestedBindings[i].action;
    if (Runtime().attached.count(Runtime().actions.at(action).set))
      return XR_ERROR_ACTIONSETS_ALREADY_ATTACHED;
    bindings.emplace_back(action, info->suggestedBindings[i].binding);
  }
  return XR_SUCCESS;
}

XrResult xrAttachSessionActionSets(XrSession, const XrSessionActionSetsAttachInfo* info) {
  // A session gets its sets in one call; further ones are refused until xrDestroySession or
  // Restart clears them.
  if (!Runtime().attached.empty()) return XR_ERROR_ACTIONSETS_ALREADY_ATTACHED;
  Runtime().attached.insert(info->actionSets, info->actionSets + info->countActionSets);
  return XR_SUCCESS;
}

XrResult xrGetCurrentInteractionProfile(XrSession, XrPath hand, XrInteractionProfileState* state) {
  const auto* const controller = ControllerOf(hand);
  if (!controller) return XR_ERROR_PATH_UNSUPPORTED;
  if (Runtime().attached.empty()) return XR_ERROR_ACTIONSET_NOT_ATTACHED;
  // This is the null path until a sync has found bindings for the controller's profile.
  state->interactionProfile = controller->current;
  return XR_SUCCESS;
}

// Reports the first thing wrong: an unknown action, then another type, then a subaction path that
// the action was not created with. XR_NULL_PATH asks about all hands together and needs no
// declaration. Check wraps this so that all failures are counted in one place.
XrResult FindMistake(XrAction action, XrActionType type, XrPath subactionPath) {
  const auto known = Runtime().actions.find(action);
  if (known == Runtime().actions.end()) return XR_ERROR_HANDLE_INVALID;
  const auto& [set, ownType, users] = known->second;
  if (ownType != type) return XR_ERROR_ACTION_TYPE_MISMATCH;
  const bool isDeclared = std::find(users.begin(), users.end(), subactionPath) != users.end();
  return subactionPath == XR_NULL_PATH || isDeclared ? XR_SUCCESS : XR_ERROR_PATH_UNSUPPORTED;
}

/// What OpenXR allows to ask of an action.
XrResult Check(XrAction action, XrActionType type, XrPath subactionPath) {
  const XrResult result = FindMistake(action, type, subactionPath);
  if (XR_FAILED(result)) ++Runtime().mistakes;
  return result;
}

/// The places where controllers serve an action now.
std::vector<std::pair<ScriptedRuntime::Controller*, XrPath>> SourcesOf(XrAction action,
                                                                       XrPath subactionPath) {
  std::vector<std::pair<ScriptedRuntime::Controller*, XrPath>> sources;
  for (auto& [name, controller] : Runtime().controllers) {
    // A subaction path that is no controller gives null here, which matches none of them, so the
    // result is empty.
    if (subactionPath != XR_NULL_PATH && ControllerOf(subactionPath) != &controller) continue;
    // Bindings hold full paths, so the start of the path tells the hand:
    // "/user/hand/left/input/select/click" belongs to "/user/hand/left". A controller is listed
    // once for each of its paths that is bound to the action.
    for (const auto& [bound, path] : Runtime().bindings[controller.current])
      if (bound == action && Runtime().paths[path - 1].rfind(name + "/", 0) == 0)
        sources.emplace_back(&controller, path);
  }
  return sources;
}

/// `read` gives the state of one controller.
template <typename State, typename Read>
XrResult GetState(const XrActionStateGetInfo* info, XrActionType type, State* state, Read read) {
  if (const XrResult result = Check(info->action, type, info->subactionPath); XR_FAILED(result))
    return result;
  // Check has made sure that the action exists, so this lookup cannot throw.
  const XrActionSet set = Runtime().actions.at(info->action).set;
  if (!Runtime().attached.count(set)) return XR_ERROR_ACTIONSET_NOT_ATTACHED;
  // The record is emptied first, so an action that nothing serves reads as inactive, though the
  // call succeeds. The caller's chain has to survive that.
  auto* const next = state->next;
  *state = Zorvalith::OpenXR::NewRecord<State>(state->type);
  state->next = next;
  for (const auto& [controller, path] : SourcesOf(info->action, info->subactionPath))
    if (controller->isTracked && Runtime().synced.count(set)) read(*controller);
  return XR_SUCCESS;
}

template <typename State>
XrResult GetButton(const XrActionStateGetInfo* info, XrActionType type, State* state) {
  return GetState(info, type, state, [&](const ScriptedRuntime::Controller& controller) {
    state->isActive = XR_TRUE;
    // Values are only ever set here, never cleared, so the sources of an action combine: with the
    // left button pressed and the right one not, the state is 1. It comes from the last sync, not
    // from the button as it is now.
    if (controller.wasPressed) state->currentState = 1;
    if (controller.hasChanged) state->changedSinceLastSync = XR_TRUE;
  });
}

XrResult xrGetActionStateBoolean(XrSession, const XrActionStateGetInfo* info, XrActionStateBoolean* state) {
  return GetButton(info, XR_ACTION_TYPE_BOOLEAN_INPUT, state);
}

XrResult xrGetActionStateFloat(XrSession, const XrActionStateGetInfo* info, XrActionStateFloat* state) {
  return GetButton(info, XR_ACTION_TYPE_FLOAT_INPUT, state);
}

// Tells only whether there is a pose; the pose itself comes from xrLocateSpace.
XrResult xrGetActionStatePose(XrSession, const XrActionStateGetInfo* info, XrActionStatePose* state) {
  return GetState(info, XR_ACTION_TYPE_POSE_INPUT, state, [&](const auto&) { state->isActive = XR_TRUE; });
}

/// Only now, everything that the application is told of its input changes.
XrResult xrSyncActions(XrSession session, const XrActionsSyncInfo* info) {
  ++Runtime().syncs;
  // Sets that this sync does not name become inactive.
  Runtime().synced.clear();
  for (uint32_t i = 0; i < info->countActiveActionSets; ++i) {
    const XrActionSet set = info->activeActionSets[i].actionSet;
    if (!Runtime().attached.count(set)) return XR_ERROR_ACTIONSET_NOT_ATTACHED;
    // Without focus no set becomes active, so all actions read as inactive, but the controllers
    // below still take on their new state.
    if (Runtime().isFocused) Runtime().synced.insert(set);
  }
  bool isNewProfile = false;
  for (auto& [name, controller] : Runtime().controllers) {
    // The exchange stores the new state and returns the old one. A button that is up, down and
    // down in three syncs has changed only with the second.
    controller.hasChanged = std::exchange(controller.wasPressed, controller.pressed) != controller.pressed;
    // A profile counts only if the application has suggested bindings for it.
    const XrPath profile = Runtime().bindings[controller.profile].empty() ? XR_NULL_PATH : controller.profile;
    // The operator does not stop at the first change, so both controllers are updated and one
    // event serves for both.
    isNewProfile |= std::exchange(controller.current, profile) != profile;
  }
  if (isNewProfile) {
    const XrEventDataInteractionProfileChanged change{XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED, nullptr,
                                                      session};
    XrEventDataBuffer event{};
    // The queue holds the general event record, which starts with the same type and chain as the
    // specific one; the reader tells them apart by the type.
    std::memcpy(&event, &change, sizeof change);
    Runtime().Push(event);
  }
  // XR_SESSION_NOT_FOCUSED is a success code too, so XR_FAILED does not catch it.
  return Runtime().isFocused ? XR_SUCCESS : XR_SESSION_NOT_FOCUSED;
}

XrResult xrEnumerateBoundSourcesForAction(XrSession, const XrBoundSourcesForActionEnumerateInfo* info,
                                          uint32_t capacity, uint32_t* count, XrPath* paths) {
  // An action without sources gives a count of 0 and success, as does an unknown one.
  const auto sources = SourcesOf(info->action, XR_NULL_PATH);
  *count = static_cast<uint32_t>(sources.size());
  if (capacity == 0) return XR_SUCCESS;
  if (capacity < *count) return XR_ERROR_SIZE_INSUFFICIENT;
  for (const auto& source : sources) *paths++ = source.second;
  return XR_SUCCESS;
}

XrResult xrGetInputSourceLocalizedName(XrSession, const XrInputSourceLocalizedNameGetInfo*, uint32_t capacity,
                                       uint32_t* count, char* buffer) {
  return Copy("Controller", capacity, count, buffer);
}

XrResult xrApplyHapticFeedback(XrSession, const XrHapticActionInfo* info, const XrHapticBaseHeader*) {
  const XrResult result = Check(info->action, XR_ACTION_TYPE_VIBRATION_OUTPUT, info->subactionPath);
  // The count goes up once for each bound output, so an action bound to both hands starts one on
  // each.
  for (const auto& [controller, path] : SourcesOf(info->action, info->subactionPath))
    if (XR_SUCCEEDED(result)) ++controller->haptics;
  return result;
}

XrResult xrStopHapticFeedback(XrSession, const XrHapticActionInfo* info) {
  const XrResult result = Check(info->action, XR_ACTION_TYPE_VIBRATION_OUTPUT, info->subactionPath);
  // Stopping sets the count to zero instead of taking one off: after two starts, a single stop
  // leaves nothing running.
  for (const auto& [controller, path] : SourcesOf(info->action, info->subactionPath))
    if (XR_SUCCEEDED(result)) controller->haptics = 0;
  return result;
}

XrResult xrSubmitDebugUtilsMessageEXT(XrInstance, XrDebugUtilsMessageSeverityFlagsEXT,
                                      XrDebugUtilsMessageTypeFlagsEXT,
                                      const XrDebugUtilsMessengerCallbackDataEXT* data) {
  // A std::string must not be made from a null pointer, so incomplete messages are turned away
  // before they are stored.
  if (!data->messageId || !data->functionName || !data->message) return XR_ERROR_VALIDATION_FAILURE;
  Runtime().messages.push_back(std::string(data->functionName) + ": " + data->message);
  return XR_SUCCESS;
}

// GetInstanceProcAddr gives this out for other debug functions too. It writes no results, so a
// caller's handle stays as it was.
XrResult xrSetDebugUtilsObjectNameEXT() { return XR_SUCCESS; }

XrResult xrConvertTimespecTimeToTimeKHR(XrInstance, const timespec* steady, XrTime* time) {
  *time = ScriptedRuntime::TimeAt(steady->tv_sec * 1'000'000'000 + steady->tv_nsec);
  return XR_SUCCESS;
}

}  // namespace functions

/// Calls a function under the runtime's lock, unless it is told to fail.
template <auto function, const char* name>
struct Guarded;

// Takes the argument types from the function itself, so that Call has the signature that callers
// expect of it.
template <typename... Arguments, XrResult (*function)(Arguments...), const char* name>
struct Guarded<function, name> {
  static XrResult XRAPI_CALL Call(Arguments... arguments) {
    const Lock lock(Runtime().mutex);
    // A function that is told to fail does not run at all: it changes no state and fills in no
    // results.
    const auto failure = Runtime().failures.find(name);
    return failure == Runtime().failures.end() ? function(arguments...) : failure->second;
  }
};

// The list is expanded twice, for the names and for the table of GetInstanceProcAddr. A new
// function can be found only once it is listed here.
#define FUNCTIONS(_)                                                                                   \
  _(xrCreateInstance)                                                                                  \
  _(xrDestroyInstance)                                                                                 \
  _(xrGetInstanceProperties)                                                                           \
  _(xrEnumerateInstanceExtensionProperties)                                                            \
  _(xrPollEvent)                                                                                       \
  _(xrGetSystem)                                                                                       \
  _(xrGetSystemProperties)                                                                             \
  _(xrCreateSession)                                                                                   \
  _(xrDestroySession)                                                                                  \
  _(xrCreateReferenceSpace)                                                                            \
  _(xrCreateActionSpace)                                                                               \
  _(xrDestroySpace)                                                                                    \
  _(xrLocateSpace)                                                                                     \
  _(xrEndFrame) _(xrStringToPath) _(xrPathToString) _(xrCreateActionSet) _(xrDestroyActionSet)         \
      _(xrCreateAction) _(xrDestroyAction) _(xrSuggestInteractionProfileBindings)                      \
          _(xrAttachSessionActionSets) _(xrGetCurrentInteractionProfile) _(xrGetActionStateBoolean)    \
              _(xrGetActionStateFloat) _(xrGetActionStatePose) _(xrSyncActions)                        \
                  _(xrEnumerateBoundSourcesForAction) _(xrGetInputSourceLocalizedName)                 \
                      _(xrApplyHapticFeedback) _(xrStopHapticFeedback) _(xrSubmitDebugUtilsMessageEXT) \
                          _(xrSetDebugUtilsObjectNameEXT) _(xrConvertTimespecTimeToTimeKHR)

// A string literal cannot be a template argument, but an array with a name can, so Guarded gets
// k_xrEndFrame for "xrEndFrame".
#define NAME(function) constexpr char k_##function[] = #function;
FUNCTIONS(NAME)
#undef NAME

}  // namespace

// Made at the first call and never destroyed, so that calls late in the process's shutdown still
// find it. Restart must not call this function, as it runs while the variable is being
// initialized.
ScriptedRuntime& Runtime() {
  static auto& runtime = *[] {
    auto* const created = new ScriptedRuntime;
    created->Restart();
    return created;
  }();
  return runtime;
}

// The spaces, the synced sets and the counts of instances and syncs stay too, so a test has to
// compare those counts with their earlier values.
void ScriptedRuntime::Restart() {
  const Lock lock(mutex);
  extensions.clear();
  actions.clear();
  bindings.clear();
  attached.clear();
  // ControllerOf finds the hands by exactly these names.
  controllers = {{"/user/hand/left", {}}, {"/user/hand/right", {}}};
  messages.clear();
  isFocused = true;
  mistakes = 0;
  local = {};
  failures.clear();
  events.clear();
}

// Undoes TimeAt: a steady time of 20'000'000'000 is 143'457'789'000 on the runtime's clock, and
// 20'001'000'000 / 1.00005 leads back. Both ways cut off fractions, so a steady time of 1 comes
// back as 0.
int64_t ScriptedRuntime::SteadyAt(XrTime time) {
  return static_cast<int64_t>(static_cast<double>(time - 123'456'789'000) / (1 + 1.0 / 20'000));
}

// Functions that already hold the lock call this as well, which is why the mutex is recursive.
void ScriptedRuntime::Push(const XrEventDataBuffer& event) {
  const Lock lock(mutex);
  events.push_back(event);
}

// A path is its place in the list, counted from 1 because 0 is XR_NULL_PATH. Nothing is ever
// removed, so the same text keeps its number, also after a Restart.
XrPath ScriptedRuntime::Path(const std::string& text) {
  const Lock lock(mutex);
  const auto found = std::find(paths.begin(), paths.end(), text);
  if (found != paths.end()) return found - paths.begin() + 1;
  paths.push_back(text);
  return paths.size();
}

// The failure lasts until a success code is given for the same function, or until Restart. Names
// are not checked, so a misspelt one has no effect.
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
  // A name such as "xrCreateDebugUtilsMessengerEXT" leads to the function that does nothing. A
  // failure set for "xrSetDebugUtilsObjectNameEXT" thus hits all of these.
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
