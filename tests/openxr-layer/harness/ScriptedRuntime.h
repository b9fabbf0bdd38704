#pragma once

#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "common/OpenXr.h"
#include "harness/Scene.h"

/// An OpenXR runtime, as far as the layer needs one, and as strict about actions as OpenXR allows. It sees
/// the head and the controllers of the scene, on a clock of its own. Handles are reused as soon as they are
/// free.
struct ScriptedRuntime {
  struct Controller {
    XrPath profile = XR_NULL_PATH;
    bool isTracked = false;
    scene::Pose pose;
    bool pressed = false;
    int haptics = 0;  ///< running

    XrPath current = XR_NULL_PATH;  ///< since the last sync: the profile, when the application uses it
    bool wasPressed = false;        ///< at the last sync
    bool hasChanged = false;        ///< with the last sync
  };
  struct Space {
    XrReferenceSpaceType type{};
    XrAction action = XR_NULL_HANDLE;  ///< null in a reference space
    XrPath hand = XR_NULL_PATH;
    scene::Pose pose;
  };
  struct Action {
    XrActionSet set;
    XrActionType type;
    std::vector<XrPath> users;  ///< the subaction paths
  };

  /// Its clock starts elsewhere and runs a little faster.
  static XrTime TimeAt(int64_t steady) { return steady + steady / 20'000 + 123'456'789'000; }
  static int64_t SteadyAt(XrTime time);

  /// Forgets all but the handles and paths that somebody may still hold.
  void Restart();
  void Push(const XrEventDataBuffer& event);
  XrPath Path(const std::string& text);
  /// The next calls of this function fail.
  void Fail(const std::string& function, XrResult result);

  static XrResult XRAPI_CALL GetInstanceProcAddr(XrInstance instance, const char* name,
                                                 PFN_xrVoidFunction* function);

  std::recursive_mutex mutex;
  // All guarded by the mutex.
  std::string name = "Scripted Runtime";
  std::vector<std::string> extensions;            ///< that the instance was created with
  std::map<std::string, Controller> controllers;  ///< by hand
  std::vector<std::string> messages;              ///< that the debug messengers got
  bool isFocused = true;
  scene::Pose local;  ///< where the LOCAL space is, since the user recentred it

  std::map<std::string, XrResult> failures;
  std::vector<std::string> paths;
  std::set<uint64_t> handles;
  std::map<XrSpace, Space> spaces;
  std::map<XrAction, Action> actions;
  std::map<XrPath, std::vector<std::pair<XrAction, XrPath>>> bindings;  ///< by profile
  std::set<XrActionSet> attached;
  std::set<XrActionSet> synced;  ///< the active ones
  std::deque<XrEventDataBuffer> events;
  int instances = 0;
  int syncs = 0;
  int mistakes = 0;  ///< questions about actions that OpenXR forbids
};

/// The process's runtime.
ScriptedRuntime& Runtime();
