#pragma once

#include "HandTracker/solids/RadialSolid.h"

/// Two spheres of different size joined by their common tangent cone. `radius` is that of the start sphere.
///
/// The core is the start point, the ball of radius `radiusDelta` around the end, and the cone between them.
/// The end sphere must be the larger one and may not swallow the start.
class BiCapsule final : public RadialSolid {
 public:
  BiCapsule() = default;
  BiCapsule(const Eigen::Vector3d& start, const Eigen::Vector3d& axis, double start_radius,
            double end_radius);

  /// Makes the end sphere larger than the start sphere by this much.
  void setRadiusDelta(double delta);

  Eigen::Vector3d start = Eigen::Vector3d::Zero();
  Eigen::Vector3d axis = Eigen::Vector3d::Zero();
  Eigen::Vector3d axisProjector = Eigen::Vector3d::Zero();  ///< axis / |axis|^2

  // From the start to a point where the cone touches the end ball: coneAxis + coneLateral n, with n a unit
  // vector across the axis.
  Eigen::Vector3d coneAxis = Eigen::Vector3d::Zero();
  double radiusDelta = 0;
  double coneLateral = 0;
  double coneLengthSquared = 0;

  void translate(const Eigen::Vector3d& v) override;
  void rotate(const Eigen::Matrix3d& m) override;
  /// Computes no distance from lines: answers with p and the start.
  LinePoints closestPoint(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const override;
  /// A p inside the core gets a point of the core's boundary.
  Eigen::Vector3d closestPoint(const Eigen::Vector3d& p) const override;
  Eigen::AlignedBox3d boundingBox() const override;
  /// The sphere around the axis, without the end ball.
  Sphere boundingSphere() const override;
};
