/// Devices as the service describes them, turned into what applications see.
#pragma once

#include "VeskC/shared/VeskDevice.h"

namespace vesk {

namespace Message {
class Device;
}

/// Throws `eVeskRS_ProtocolError` for a record that can't be read.
void CheckDevice(const Message::Device& record);

/// What is fixed when a device is listed for the first time.
VeskDevice::State NewDeviceState(const Message::Device& record);

/// Takes over what each list tells anew. True when the device's transform has changed.
bool UpdateDeviceState(const Message::Device& record, VeskDevice::State* state);

}  // namespace vesk
