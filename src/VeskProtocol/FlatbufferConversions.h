#pragma once

#include <array>
#include <memory>

#include "Calibration/Calibration.h"
#include "VeskProtocol/ImageMessage_generated.h"

namespace vesk {

/// Describes the calibration of one camera (0 or 1), whose images have this size.
flatbuffers::Offset<FlatBuffers::CalibrationGen2> calib_to_fb(flatbuffers::FlatBufferBuilder& builder,
                                                              const CalibrationBlob& calibration, int camera,
                                                              int width, int height);

/// Builds the calibration that came with the images of a device's first two cameras, either of which may be
/// null. Empty when there is none, or, with a warning in the log, when it is damaged.
std::shared_ptr<Calibration> calib_from_fb(const std::array<const FlatBuffers::CalibrationGen2*, 2>& images);

}  // namespace vesk
