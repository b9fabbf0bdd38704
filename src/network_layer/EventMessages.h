/// What clients are sent, as wire messages.
#pragma once

#include <vector>

#include "VeskCProtobuf/vesk_message.pb.h"
#include "client_layer/events/ClientEvents.h"

namespace vesk {

// One message for all clients. The device's serial number is left to the caller.
Message::Message makeEventMessage(const TrackingEvent& event);
Message::Message makeEventMessage(const HeadPoseEvent& event);
Message::Message makeEventMessage(const IMUEvent& event);
Message::Message makeEventMessage(const qm::fiducial::Data& marker);
/// The event must have a calibration.
Message::Message makeEventMessage(const CalibEvent& event);

/// Appends the devices to the list. Clients that don't know calibration messages get no calibrations here
/// either.
void fillDeviceList(const std::vector<DeviceInfo>& devices, Message::DeviceList* list,
                    bool include_calibration);

}  // namespace vesk
