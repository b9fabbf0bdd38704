#pragma once

#include <array>

namespace vesk {

/// The calibration of a camera's inertial sensors. Each is an affine transform stored column by column: the
/// three columns of its 3x3 linear part, then the translation.
struct ImuCalibration {
  std::array<float, 12> accelerometer;
  std::array<float, 12> gyroscope;
};

}  // namespace vesk
