#pragma once

#include <array>

#include "Calibration/Calibration.h"

namespace vesk {

/// A rigid transform between camera frames (metres; x right, y down, z along the optical axis) in the axes
/// and units of the legacy device frame (millimetres; x left, y along the optical axis, z down).
Matrix4 ToLegacyConvention(const Matrix4& transform);

/// The same transform between cameras whose images are both turned by 180 degrees.
Matrix4 TurnImages(const Matrix4& transform);

/// The rotation row by row, then the translation: the order of the calibration tensors.
std::array<float, 12> TensorValues(const Matrix4& transform);

}  // namespace vesk
