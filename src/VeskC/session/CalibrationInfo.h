#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Calibration/Calibration.h"

namespace vesk {

/// What a device's cameras are like. Never changed: a new calibration makes a new record with a new id, which
/// readers share.
struct CalibrationInfo {
  uint64_t calibrationId = 0;        ///< images of camera i carry the matrix version `calibrationId` + i
  std::vector<uint8_t> sourceBytes;  ///< what it was built from, to recognise it
  std::shared_ptr<const Calibration> calibration;
};

}  // namespace vesk
