#pragma once

#include <memory>
#include <string>

#include "Capture/uvc/CaptureDevice.h"

namespace vesk::uvc {

/// The camera at this path, closed, as an object of its model. The USB identity in the characteristics tells
/// the model; throws when there is no such model.
std::shared_ptr<CaptureDevice> create_capture_device(const std::shared_ptr<camwright::backend>& cameras,
                                                     const CaptureDeviceCharacteristics& characteristics,
                                                     const std::string& id);

}  // namespace vesk::uvc
