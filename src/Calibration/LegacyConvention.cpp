#include "Calibration/LegacyConvention.h"

namespace vesk {

// With P (x, y, z) = (-x, z, y), which is its own inverse: R' = P R P, t' = 1000 P t.
Matrix4 ToLegacyConvention(const Matrix4& transform) {
  Eigen::Matrix3f p;
  p << -1, 0, 0,  //
      0, 0, 1,    //
      0, 1, 0;

  Matrix4 legacy = Matrix4::Identity();
  legacy.topLeftCorner<3, 3>() = p * transform.topLeftCorner<3, 3>() * p;
  legacy.topRightCorner<3, 1>() = 1000 * p * transform.topRightCorner<3, 1>();
  return legacy;
}

Matrix4 TurnImages(const Matrix4& transform) {
  const Eigen::Vector4f turn(-1, -1, 1, 1);
  return turn.asDiagonal() * transform * turn.asDiagonal();
}

std::array<float, 12> TensorValues(const Matrix4& transform) {
  std::array<float, 12> values;
  Eigen::Map<Eigen::Matrix<float, 3, 3, Eigen::RowMajor>>(values.data()) = transform.topLeftCorner<3, 3>();
  Eigen::Map<Eigen::Vector3f>(values.data() + 9) = transform.topRightCorner<3, 1>();
  return values;
}

}  // namespace vesk
