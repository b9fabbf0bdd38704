#pragma once

#include <array>

#include "VeskC/VeskC.h"

namespace vesk {

/// The calibration of a camera's inertial sensors. Each is an affine transform stored column by column: the
/// three columns of its 3x3 linear part, then the translation.
struct ImuCalibration {
  std::array<float, 12> accelerometer;
  std::array<float, 12> gyroscope;
};

/// Corrects a reading of the accelerometer (sensor 0) or the gyroscope (any other).
inline VESK_VECTOR TransformPoint(const ImuCalibration& calibration, int sensor, const VESK_VECTOR& v) {
  const auto& m = sensor == 0 ? calibration.accelerometer : calibration.gyroscope;
  return {m[0] * v.x + m[3] * v.y + m[6] * v.z + m[9],   //
          m[1] * v.x + m[4] * v.y + m[7] * v.z + m[10],  //
          m[2] * v.x + m[5] * v.y + m[8] * v.z + m[11]};
}

}  // namespace vesk
