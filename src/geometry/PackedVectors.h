/// Between the vectors of the packed client records and Eigen's. The records' members may stand at any
/// address, so whole vectors are read and written.
#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>

#include "VeskC/VeskC.h"

inline VESK_VECTOR packed(const Eigen::Vector3f& v) { return {v.x(), v.y(), v.z()}; }
inline VESK_QUATERNION packed(const Eigen::Quaternionf& q) { return {q.x(), q.y(), q.z(), q.w()}; }

inline Eigen::Vector3f unpacked(const VESK_VECTOR& v) { return {v.x, v.y, v.z}; }
inline Eigen::Quaternionf unpacked(const VESK_QUATERNION& q) { return {q.w, q.x, q.y, q.z}; }

/// The palm's own axes: x across it, y out of its back, z towards the arm.
inline Eigen::Quaternionf palmOrientation(const Eigen::Vector3f& normal, const Eigen::Vector3f& direction) {
  Eigen::Matrix3f axes;
  axes << normal.cross(direction), -normal, -direction;
  return Eigen::Quaternionf(axes);
}
