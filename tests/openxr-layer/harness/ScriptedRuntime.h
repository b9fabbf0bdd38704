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

/// An OpenXR runtime, as far as the layer needs one. It sees the head and the controllers of the scene, on a
/// clock of its own. Handles are reused as soon as they are free.
struct ScriptedRuntime {
  struct Controller {
    XrPath profile = XR_NULL_PATH;
    bool isTracked = false;
    scene::Pose pose;
    bool pressed = false;
    bool changed = false;
    int haptics = 0;  ///< running
  };
  struct Space {
    XrReferenceSpaceType type{};
    XrPath hand = XR_NULL_PATH;  ///< of an action space
    bool isAction = false;
    scene::Pose pose;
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
  std::vector<std::string> suggestedProfiles;     ///< that reached the runtime
  std::map<std::string, Controller> controllers;  ///< by hand
  std::vector<std::string> messages;              ///< that the debug messengers got
  bool isFocused = true;
  scene::Pose local;  ///< where the LOCAL space is, since the user recentred it

  std::map<std::string, XrResult> failures;
  std::vector<std::string> paths;
  std::set<uint64_t> handles;
  std::map<XrSpace, Space> spaces;
  std::deque<XrEventDataBuffer> events;
  int instances = 0;
  int syncs = 0;
};

/// The process's runtime.
ScriptedRuntime& Runtime();
