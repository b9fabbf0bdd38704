/// Camera calibrations as wire messages, and back.
#pragma once

#include <cstdint>
#include <memory>

#include "Calibration/Calibration.h"
#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk::VeskCProtobuf {

/// Sends the calibration's JSON form. A distortion grid travels as the radial model that its JSON describes.
void Calibration_ToPB(Message::Calibration* message, const Calibration& calibration);

/// Builds the calibration of a device whose images have this size. Empty for a type that doesn't exist, and
/// with a warning in the log when the message doesn't describe a calibration of its type.
std::shared_ptr<Calibration> CalibEvent_FromPB(std::uint32_t image_width, std::uint32_t image_height,
                                               const Message::Calibration& message);

}  // namespace vesk::VeskCProtobuf
