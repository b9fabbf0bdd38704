#pragma once

#include <array>
#include <memory>

#include "Calibration/Calibration.h"

namespace vesk {

namespace FlatBuffers {
struct CalibrationGen2;
}

/// Builds the calibration that came with the images of a device's first two cameras, either of which may be
/// null. Empty when there is none, or, with a warning in the log, when it is damaged.
std::shared_ptr<Calibration> calib_from_fb(const std::array<const FlatBuffers::CalibrationGen2*, 2>& images);

}  // namespace vesk
