#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <cstdint>

#include "VeskC/VeskC.h"

/// Carries tracking results into another coordinate frame. A plain value, cheap to make for every frame.
///
/// The matrix is a rotation and a translation, perhaps with one scale for all axes. Points and velocities are
/// scaled with it; rotations, normals and directions are only turned, widths stay.
class HandTransform {
 public:
  /// Leaves everything where it is.
  HandTransform() : HandTransform(Eigen::Matrix4f::Identity()) {}
  explicit HandTransform(const Eigen::Matrix4f& transform);

  void transformHands(VESK_HAND* hands, int32_t count) const;
  void transformPose(VESK_VECTOR& position, VESK_QUATERNION& orientation) const;

 private:
  void transformPalm(VESK_PALM& palm) const;
  void transformBone(VESK_BONE& bone) const;

  bool isIdentity_;
  Eigen::Affine3f transform_;
  Eigen::Matrix3f rotation_;       ///< without the scale
  Eigen::Quaternionf quaternion_;  ///< the same
};
