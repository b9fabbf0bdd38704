#pragma once

#include <memory>
#include <string>
#include <vector>

#include "harness/ScriptedClient.h"
#include "harness/ScriptedRuntime.h"
#include "support/TemporaryFolder.h"

/// The layer as the loader would load it: from a folder of its own, beside the scripted client library, with
/// a socket on which a tracking service seems to listen.
///
/// The environment and the folder are the process's.
class Layer {
 public:
  Layer();
  ~Layer() { Unload(); }
  Layer(const Layer&) = delete;
  Layer& operator=(const Layer&) = delete;

  XrResult CreateInstance(const std::vector<const char*>& extensions, XrInstance* instance) const;
  /// Null when there is no such function.
  PFN_xrVoidFunction Find(XrInstance instance, const char* name) const;
  void Unload();

  ClientScript& client() const { return *client_; }
  static const std::filesystem::path& folder();

  XrNegotiateApiLayerRequest request{};
  PFN_xrVoidFunction negotiate = nullptr;

 private:
  void* library_ = nullptr;
  ClientScript* client_ = nullptr;
};

struct LocatedJoints {
  XrResult result = XR_SUCCESS;
  bool isActive = false;
  XrHandJointLocationEXT joints[27];
  XrHandJointVelocityEXT velocities[27];
  XrHandTrackingAimStateFB aim{};

  Eigen::Vector3f at(int joint) const { return Zorvalith::OpenXR::FromXr(joints[joint].pose.position); }
};

/// An application with a session and its spaces. Like many, it destroys nothing but its session and its
/// instance, and some not even these.
class Application {
 public:
  explicit Application(std::vector<const char*> extensions = {"XR_EXT_hand_tracking"});
  ~Application();

  void CreateSession();
  void DestroySession();

  XrHandTrackerEXT CreateTracker(XrHandEXT hand, XrHandJointSetEXT joints = XR_HAND_JOINT_SET_DEFAULT_EXT);
  /// As an application draws it: a little ahead of now.
  static XrTime DisplayTime() { return ScriptedRuntime::TimeAt(scene::Now() + 15'000'000); }
  LocatedJoints Locate(XrHandTrackerEXT tracker, XrSpace base, XrTime time = DisplayTime());
  /// Draws frames until the hand is there.
  LocatedJoints WaitForHand(XrHandTrackerEXT tracker, XrSpace base);
  /// The next event's type, or XR_TYPE_UNKNOWN.
  XrStructureType PollEvent();

  /// An OpenXR function as the application gets it.
  template <typename Function>
  Function Get(const char* name) const {
    return reinterpret_cast<Function>(layer->Find(instance, name));
  }

  std::unique_ptr<Layer> layer = std::make_unique<Layer>();
  XrInstance instance = XR_NULL_HANDLE;
  XrSession session = XR_NULL_HANDLE;
  XrSpace local = XR_NULL_HANDLE;
  XrSpace stage = XR_NULL_HANDLE;
};

/// CALL(application, xrEndFrame)(session, &info)
#define CALL(application, name) (application).Get<PFN_##name>(#name)
