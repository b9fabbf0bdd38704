/// What applications ask about the cameras of a device, answered from its calibration or, when that is null,
/// from its absence. What the calibration itself throws comes out.
#pragma once

#include <cstdint>
#include <vector>

#include "Calibration/Calibration.h"
#include "VeskC/VeskC.h"
#include "VeskC/shared/VeskDevice.h"

namespace vesk {

/// Nine floats; NaN without a calibration.
void GetCameraMatrix(const Calibration* calibration, uint8_t camera, float* dest);
/// As many as the model has; eight zeros without a calibration.
void GetDistortionCoefficients(const Calibration* calibration, uint8_t camera, float* dest);
/// The identity without a calibration.
void GetScaleOffsetMatrix(const Calibration* calibration, uint8_t camera, float* dest);
/// From `origin` to the camera. The service's own `extrinsics` go first, when there are any. Writes the
/// identity and throws when nothing is known.
void GetExtrinsicMatrix(const std::vector<VeskDevice::Matrix>& extrinsics, const Calibration* calibration,
                        CoordinateFrame origin, uint8_t camera, float* dest);

/// These two give NaN for what isn't known.
VESK_VECTOR PixelToRectilinear(const Calibration* calibration, uint8_t camera, VESK_VECTOR pixel);
VESK_VECTOR RectilinearToPixel(const Calibration* calibration, uint8_t camera, VESK_VECTOR ray);

}  // namespace vesk
