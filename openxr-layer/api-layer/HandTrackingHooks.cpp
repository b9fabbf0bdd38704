#include <fmt/ranges.h>

#include <algorithm>
#include <cstring>

#include "api-layer/ZorvalithApiLayer.h"
#include "common/Logging.h"
#include "common/Names.h"
#include "common/PlatformContext.h"

namespace Zorvalith::OpenXR {
namespace {

template <typename Record>
bool Is(const Record* record, XrStructureType type) {
  return record && record->type == type;
}

bool IsSupported(XrHandJointSetEXT jointSet) {
  return jointSet == XR_HAND_JOINT_SET_DEFAULT_EXT ||
         jointSet == XR_HAND_JOINT_SET_HAND_WITH_FOREARM_ZORVALITH;
}

const char* YesOrNo(bool value) { return value ? "Yes" : "No"; }

void LogSystem(const XrSystemProperties& properties, bool hasHandTracking) {
  const XrSystemTrackingProperties& tracking = properties.trackingProperties;
  LAYER_LOG_INFO("System Name:     {}", properties.systemName);
  LAYER_LOG_INFO("System VendorID: {}", properties.vendorId);
  LAYER_LOG_INFO("Orientation Tracking:      {}", YesOrNo(tracking.orientationTracking == XR_TRUE));
  LAYER_LOG_INFO("Positional Tracking:       {}", YesOrNo(tracking.positionTracking == XR_TRUE));
  LAYER_LOG_INFO("Hand Tracking (Zorvalith): {}", YesOrNo(hasHandTracking));
}

void RefreshHints(const char* reason) {
  const auto connection = ZorvalithTrackingConnection::Current();
  if (!connection) return;
  LAYER_LOG_DEBUG("{}", reason);
  connection->UpdateTrackingHints();
}

}  // namespace

XrResult ZorvalithApiLayer::GetSystemProperties(XrInstance instance, XrSystemId systemId,
                                                XrSystemProperties* properties) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const bool isAvailable = PlatformContext::IsTrackingServiceAvailable();
    void* const chain = properties ? properties->next : nullptr;
    auto* const handTracking =
        FindInChain<XrSystemHandTrackingPropertiesEXT>(chain, XR_TYPE_SYSTEM_HAND_TRACKING_PROPERTIES_EXT);
    if (handTracking) {
      LAYER_LOG_INFO("Modifying system properties to report Zorvalith hand-tracking support");
      handTracking->supportsHandTracking = isAvailable;
    }

    const XrResult result = layer.instance_.next.xrGetSystemProperties(instance, systemId, properties);
    while (auto* const unknown = FindInChain<XrBaseOutStructure>(chain, XR_TYPE_UNKNOWN))
      unknown->type = XR_TYPE_SYSTEM_HAND_TRACKING_PROPERTIES_EXT;
    if (handTracking) handTracking->supportsHandTracking = isAvailable;  // the runtime may know the record
    if (XR_SUCCEEDED(result)) LogSystem(*properties, isAvailable);
    return result;
  });
}

XrResult ZorvalithApiLayer::CreateHandTrackerEXT(XrSession session, const XrHandTrackerCreateInfoEXT* info,
                                                 XrHandTrackerEXT* handTracker) {
  return Hook([&](ZorvalithApiLayer& layer) {
    if (!Is(info, XR_TYPE_HAND_TRACKER_CREATE_INFO_EXT)) {
      LAYER_LOG_VALIDATION("XrHandTrackerCreateInfoEXT was NULL or of incorrect type");
      return XR_ERROR_VALIDATION_FAILURE;
    }
    if (!handTracker || (info->hand != XR_HAND_LEFT_EXT && info->hand != XR_HAND_RIGHT_EXT)) {
      LAYER_LOG_VALIDATION(
          "xrCreateHandTrackerEXT was called without a valid hand or a place for the handle");
      return XR_ERROR_VALIDATION_FAILURE;
    }
    if (!IsSupported(info->handJointSet)) {
      LAYER_LOG_VALIDATION("Unsupported handJointSet: {}", info->handJointSet);
      return XR_ERROR_FEATURE_UNSUPPORTED;
    }
    if (!PlatformContext::IsTrackingServiceAvailable()) {
      LAYER_LOG_ERROR(
          "Attempted to create a XrHandTrackerEXT when the system does not currently support hand-tracking");
      return XR_ERROR_FEATURE_UNSUPPORTED;
    }

    std::shared_ptr<HandTracker> tracker;
    const XrResult result = HandTracker::Create(layer.instance_, layer.providers_, session, *info, tracker);
    if (XR_FAILED(result)) return result;
    const auto handle = reinterpret_cast<XrHandTrackerEXT>(tracker.get());
    const std::lock_guard lock(layer.mutex_);
    layer.trackers_[handle] = {session, std::move(tracker)};
    *handTracker = handle;
    return XR_SUCCESS;
  });
}

std::shared_ptr<HandTracker> ZorvalithApiLayer::FindTracker(XrHandTrackerEXT handle) {
  const std::shared_lock lock(mutex_);
  const auto found = trackers_.find(handle);
  return found == trackers_.end() ? nullptr : found->second.tracker;
}

XrResult ZorvalithApiLayer::DestroyHandTrackerEXT(XrHandTrackerEXT handTracker) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const std::lock_guard lock(layer.mutex_);
    if (layer.trackers_.erase(handTracker) == 1) return XR_SUCCESS;
    LAYER_LOG_VALIDATION("Invalid XrHandTrackerEXT handle passed to xrDestroyHandTrackerEXT");
    return XR_ERROR_HANDLE_INVALID;
  });
}

XrResult ZorvalithApiLayer::LocateHandJointsEXT(XrHandTrackerEXT handTracker,
                                                const XrHandJointsLocateInfoEXT* info,
                                                XrHandJointLocationsEXT* locations) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const auto tracker = layer.FindTracker(handTracker);
    if (!tracker) {
      LAYER_LOG_VALIDATION("Invalid XrHandTrackerEXT handle passed to xrLocateHandJointsEXT");
      return XR_ERROR_HANDLE_INVALID;
    }
    if (!Is(info, XR_TYPE_HAND_JOINTS_LOCATE_INFO_EXT)) {
      LAYER_LOG_VALIDATION("XrHandJointsLocateInfoEXT was NULL or of incorrect type");
      return XR_ERROR_VALIDATION_FAILURE;
    }
    if (!Is(locations, XR_TYPE_HAND_JOINT_LOCATIONS_EXT)) {
      LAYER_LOG_VALIDATION("XrHandJointLocationsEXT was NULL or of incorrect type");
      return XR_ERROR_VALIDATION_FAILURE;
    }
    const uint32_t expected = tracker->jointCount();
    if (locations->jointCount != expected) {
      LAYER_LOG_VALIDATION("Expected {} joints but was called with {}", expected, locations->jointCount);
      return XR_ERROR_VALIDATION_FAILURE;
    }
    const auto* const velocities =
        FindInChain<XrHandJointVelocitiesEXT>(locations->next, XR_TYPE_HAND_JOINT_VELOCITIES_EXT);
    if (velocities && velocities->jointCount != expected) {
      LAYER_LOG_VALIDATION("Expected {} velocities but was called with {}", expected, velocities->jointCount);
      return XR_ERROR_VALIDATION_FAILURE;
    }
    if (!locations->jointLocations || (velocities && !velocities->jointVelocities)) {
      LAYER_LOG_VALIDATION("xrLocateHandJointsEXT was called without a place for the joints");
      return XR_ERROR_VALIDATION_FAILURE;
    }
    if (info->time <= 0) {
      LAYER_LOG_WARN("LocateHandJoints called with an invalid time. Returning Empty Joints...");
      ClearLocations(*locations);
      return XR_ERROR_TIME_INVALID;
    }
    return tracker->LocateHandJoints(*info, *locations);
  });
}

XrResult ZorvalithApiLayer::SetHandTrackingHintsZORVALITH(const XrHandTrackingHintsInfoZORVALITH* info) {
  return Hook([&](ZorvalithApiLayer& layer) {
    if (!Is(info, XR_TYPE_HAND_TRACKING_HINTS_INFO_ZORVALITH)) {
      LAYER_LOG_VALIDATION("XrHandTrackingHintsInfoZORVALITH was NULL or of incorrect type");
      return XR_ERROR_VALIDATION_FAILURE;
    }
    if (info->hintCount > 0 && (!info->hints || std::find(info->hints, info->hints + info->hintCount,
                                                          nullptr) != info->hints + info->hintCount)) {
      LAYER_LOG_VALIDATION("XrHandTrackingHintsInfoZORVALITH contained a NULL string");
      return XR_ERROR_VALIDATION_FAILURE;
    }
    std::vector<std::string> hints;
    for (uint32_t i = 0; i < info->hintCount; ++i) {
      constexpr size_t kLongest = XR_HAND_TRACKING_HINTS_MAX_NAME_SIZE_ZORVALITH;
      const size_t length = strnlen(info->hints[i], kLongest + 1);
      if (length > kLongest) {
        LAYER_LOG_VALIDATION(
            "XrHandTrackingHintsInfoZORVALITH contained a string of length greater than "
            "XR_HAND_TRACKING_HINTS_MAX_NAME_SIZE_ZORVALITH");
        return XR_ERROR_VALIDATION_FAILURE;
      }
      std::string hint(info->hints[i], length);
      if (std::find(hints.begin(), hints.end(), hint) == hints.end()) hints.push_back(std::move(hint));
    }
    LAYER_LOG_DEBUG("Requesting hand-tracking hints: {}", fmt::join(hints, ", "));
    layer.instance_.SetHints(std::move(hints));
    if (const auto connection = ZorvalithTrackingConnection::Current()) connection->UpdateTrackingHints();
    return XR_SUCCESS;
  });
}

XrResult ZorvalithApiLayer::EndFrame(XrSession session, const XrFrameEndInfo* info) {
  return Hook([&](ZorvalithApiLayer& layer) {
    if (info && info->environmentBlendMode != layer.instance_.blendMode()) {
      if (const auto connection = ZorvalithTrackingConnection::Current()) {
        LAYER_LOG_DEBUG("New blend mode differs from current. Updating....");
        layer.instance_.SetBlendMode(info->environmentBlendMode);
        connection->UpdateTrackingHints();
      }
    }
    return layer.instance_.next.xrEndFrame(session, info);
  });
}

XrResult ZorvalithApiLayer::PollEvent(XrInstance instance, XrEventDataBuffer* event) {
  return Hook([&](ZorvalithApiLayer& layer) {
    if (!event) return XR_ERROR_VALIDATION_FAILURE;
    if (const auto own = layer.instance_.events.Pop()) {
      std::memcpy(event, &*own, sizeof *own);
      return XR_SUCCESS;
    }
    const XrStructureType type = event->type;
    const void* const next = event->next;
    while (true) {
      const XrResult result = layer.instance_.next.xrPollEvent(instance, event);
      if (result != XR_SUCCESS) return result;

      if (event->type == XR_TYPE_EVENT_DATA_SESSION_STATE_CHANGED) {
        XrEventDataSessionStateChanged change;
        std::memcpy(&change, event, sizeof change);
        if (change.state == XR_SESSION_STATE_FOCUSED)
          RefreshHints("App has been refocused. Resending hints.....");
      }
      if (event->type == XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING) {
        XrEventDataReferenceSpaceChangePending change;
        std::memcpy(&change, event, sizeof change);
        layer.providers_.SpacesMove(change.changeTime);
      }
      if (event->type != XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED) return XR_SUCCESS;

      XrEventDataInteractionProfileChanged change;
      std::memcpy(&change, event, sizeof change);
      const auto interaction = layer.FindInteraction(change.session);
      if (!interaction || !interaction->TellsOfEveryProfile()) return XR_SUCCESS;
      // The sync has told the application what this means for it.
      LAYER_LOG_DEBUG("Filtering event of type {}", XrStructureType{event->type});
      event->type = type;  // the runtime insists on an empty buffer
      event->next = next;
    }
  });
}

XrResult ZorvalithApiLayer::DestroySession(XrSession session) {
  return Hook([&](ZorvalithApiLayer& layer) {
    layer.ForgetSession(session);
    return layer.instance_.next.xrDestroySession(session);
  });
}

void ZorvalithApiLayer::ForgetSession(XrSession session) {
  std::vector<std::shared_ptr<HandTracker>> ended;  // after the lock: that may join the message thread
  std::shared_ptr<HandInteraction> interaction;
  {
    const std::lock_guard lock(mutex_);
    for (auto entry = trackers_.begin(); entry != trackers_.end();) {
      if (entry->second.session != session) {
        ++entry;
        continue;
      }
      ended.push_back(std::move(entry->second.tracker));
      entry = trackers_.erase(entry);
    }
    if (const auto found = interactions_.find(session); found != interactions_.end()) {
      interaction = std::move(found->second);
      interactions_.erase(found);
    }
  }
  providers_.ForgetSession(session);
  actions_.ForgetSession(session);
  instance_.events.Forget(session);
}

}  // namespace Zorvalith::OpenXR
