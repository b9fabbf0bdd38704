#pragma once

#include <vector>

#include "client_layer/ClientStatus.h"
#include "core_layer/events/DeviceInfo.h"
#include "core_layer/events/Payloads.h"

/// Devices report in a coordinate frame of their own. These express what they report as the clients of one
/// origin get it: with the mount correction first, then the way to the origin.
namespace vesk {

/// The hands grow by the scale factor, and so does their distance from the origin.
TrackingEvent convert_tracking_event(TrackingEvent event, ClientOrigin origin, float hand_scale_factor);

FiducialEvent convert_fiducial_event(FiducialEvent event, ClientOrigin origin);

/// Fills in where the devices and their cameras are, seen from the origin.
std::vector<DeviceInfo> convert_device_list(ClientOrigin origin, std::vector<DeviceInfo> devices);

}  // namespace vesk
