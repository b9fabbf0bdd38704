#pragma once

#include <atomic>
#include <memory>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "api-layer/HandInteraction.h"
#include "common/LayerInstance.h"
#include "hand-tracking/HandTracker.h"

namespace Zorvalith::OpenXR {

constexpr const char* kLayerName = "XR_APILAYER_ZORVALITH_hand_tracking";

/// The layer: stands between an application and its OpenXR runtime, and gives it the hands that the tracking
/// service sees.
///
/// The one object exists as long as the application's instance, and holds everything that belongs to it. The
/// static functions are what the loader and the application call, on any thread. None lets an exception out.
class ZorvalithApiLayer {
 public:
  // Loader.cpp, and Functions.cpp for the look-up of functions
  static XrResult NegotiateLoaderApiLayerInterface(const XrNegotiateLoaderInfo* loaderInfo,
                                                   const char* layerName,
                                                   XrNegotiateApiLayerRequest* apiLayerRequest);
  static XrResult XRAPI_CALL CreateApiLayerInstance(const XrInstanceCreateInfo* info,
                                                    const XrApiLayerCreateInfo* apiLayerInfo,
                                                    XrInstance* instance);
  static XrResult XRAPI_CALL DestroyInstance(XrInstance instance);
  static XrResult XRAPI_CALL GetInstanceProcAddr(XrInstance instance, const char* name,
                                                 PFN_xrVoidFunction* function);
  static XrResult XRAPI_CALL InitializeLoaderKHR(const XrLoaderInitInfoBaseHeaderKHR* info);

  // HandTrackingHooks.cpp
  static XrResult XRAPI_CALL GetSystemProperties(XrInstance instance, XrSystemId systemId,
                                                 XrSystemProperties* properties);
  static XrResult XRAPI_CALL CreateHandTrackerEXT(XrSession session, const XrHandTrackerCreateInfoEXT* info,
                                                  XrHandTrackerEXT* handTracker);
  static XrResult XRAPI_CALL DestroyHandTrackerEXT(XrHandTrackerEXT handTracker);
  static XrResult XRAPI_CALL LocateHandJointsEXT(XrHandTrackerEXT handTracker,
                                                 const XrHandJointsLocateInfoEXT* info,
                                                 XrHandJointLocationsEXT* locations);
  static XrResult XRAPI_CALL SetHandTrackingHintsZORVALITH(const XrHandTrackingHintsInfoZORVALITH* info);
  static XrResult XRAPI_CALL EndFrame(XrSession session, const XrFrameEndInfo* info);
  static XrResult XRAPI_CALL PollEvent(XrInstance instance, XrEventDataBuffer* event);
  static XrResult XRAPI_CALL DestroySession(XrSession session);

  // ActionHooks.cpp: what the application tells of its actions
  static XrResult XRAPI_CALL CreateActionSet(XrInstance instance, const XrActionSetCreateInfo* info,
                                             XrActionSet* actionSet);
  static XrResult XRAPI_CALL CreateAction(XrActionSet actionSet, const XrActionCreateInfo* info,
                                          XrAction* action);
  static XrResult XRAPI_CALL DestroyActionSet(XrActionSet actionSet);
  static XrResult XRAPI_CALL DestroyAction(XrAction action);
  static XrResult XRAPI_CALL SuggestInteractionProfileBindings(
      XrInstance instance, const XrInteractionProfileSuggestedBinding* suggestion);
  static XrResult XRAPI_CALL AttachSessionActionSets(XrSession session,
                                                     const XrSessionActionSetsAttachInfo* info);
  static XrResult XRAPI_CALL CreateActionSpace(XrSession session, const XrActionSpaceCreateInfo* info,
                                               XrSpace* space);
  static XrResult XRAPI_CALL DestroySpace(XrSpace space);

  // InputHooks.cpp: what it asks of them
  static XrResult XRAPI_CALL GetCurrentInteractionProfile(XrSession session, XrPath topLevelUserPath,
                                                          XrInteractionProfileState* profile);
  static XrResult XRAPI_CALL GetActionStateBoolean(XrSession session, const XrActionStateGetInfo* info,
                                                   XrActionStateBoolean* state);
  static XrResult XRAPI_CALL GetActionStateFloat(XrSession session, const XrActionStateGetInfo* info,
                                                 XrActionStateFloat* state);
  static XrResult XRAPI_CALL GetActionStatePose(XrSession session, const XrActionStateGetInfo* info,
                                                XrActionStatePose* state);
  static XrResult XRAPI_CALL SyncActions(XrSession session, const XrActionsSyncInfo* info);
  static XrResult XRAPI_CALL LocateSpace(XrSpace space, XrSpace baseSpace, XrTime time,
                                         XrSpaceLocation* location);
  static XrResult XRAPI_CALL EnumerateBoundSourcesForAction(XrSession session,
                                                            const XrBoundSourcesForActionEnumerateInfo* info,
                                                            uint32_t capacity, uint32_t* count,
                                                            XrPath* sources);
  static XrResult XRAPI_CALL GetInputSourceLocalizedName(XrSession session,
                                                         const XrInputSourceLocalizedNameGetInfo* info,
                                                         uint32_t capacity, uint32_t* count, char* buffer);
  static XrResult XRAPI_CALL ApplyHapticFeedback(XrSession session, const XrHapticActionInfo* info,
                                                 const XrHapticBaseHeader* feedback);

 private:
  ZorvalithApiLayer(XrInstance handle, const XrApplicationInfo& application, PFN_xrGetInstanceProcAddr next,
                    std::vector<std::string> requestedExtensions, bool isEnabled)
      : instance_(handle, application, next, std::move(requestedExtensions)), isEnabled_(isEnabled) {}

  static XrResult Create(const XrInstanceCreateInfo& info, const XrApiLayerCreateInfo& apiLayerInfo,
                         XrInstance& instance);
  XrResult ReadRuntime();

  /// Calls `body` with the layer's object, and turns what it throws into a result. Without an instance there
  /// is no valid handle.
  template <typename Body>
  static XrResult Hook(Body&& body);

  std::shared_ptr<HandTracker> FindTracker(XrHandTrackerEXT handle);
  /// Null when the runtime alone serves the session.
  std::shared_ptr<HandInteraction> FindInteraction(XrSession session);
  /// Ends what belongs to a session: applications needn't do it.
  void ForgetSession(XrSession session);

  bool IsServedByLayer(const std::string& profile) const;
  void StartHandInteraction(XrSession session);
  /// `next` is the runtime's function of that name.
  template <typename State, typename Function>
  static XrResult GetActionState(Function DispatchTable::*next, XrSession session,
                                 const XrActionStateGetInfo* info, State* state);

  /// Never destroyed with the process: the application may still call while that ends.
  static std::atomic<ZorvalithApiLayer*> current_;

  LayerInstance instance_;
  const bool isEnabled_;  ///< the application wants something that the layer has
  InteractionState actions_;

  struct Tracker {
    XrSession session;
    std::shared_ptr<HandTracker> tracker;
  };
  HandProviders providers_;
  std::shared_mutex mutex_;
  std::unordered_map<XrHandTrackerEXT, Tracker> trackers_;                        // guarded by mutex_
  std::unordered_map<XrSession, std::shared_ptr<HandInteraction>> interactions_;  // guarded by mutex_
};

/// Only within a handler: logs the exception in flight and tells what it comes to.
XrResult ConvertExceptionToResult();

template <typename Body>
XrResult ZorvalithApiLayer::Hook(Body&& body) {
  try {
    ZorvalithApiLayer* const layer = current_;
    return layer ? body(*layer) : XR_ERROR_HANDLE_INVALID;
  } catch (...) {
    return ConvertExceptionToResult();
  }
}

}  // namespace Zorvalith::OpenXR
