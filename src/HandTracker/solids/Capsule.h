#pragma once

#include "HandTracker/solids/RadialSolid.h"

/// The solid around a segment.
class Capsule final : public RadialSolid {
 public:
  Capsule() = default;
  Capsule(const Eigen::Vector3d& start, const Eigen::Vector3d& axis, double radius);

  Eigen::Vector3d start = Eigen::Vector3d::Zero();
  Eigen::Vector3d axis = Eigen::Vector3d::Zero();  ///< from the start to the end
  /// axis / |axis|^2. Whoever changes the axis changes it as well.
  Eigen::Vector3d axisProjector = Eigen::Vector3d::Zero();

  Eigen::Vector3d end() const { return start + axis; }
  Eigen::Vector3d center() const { return start + axis / 2; }
  double length() const { return axis.norm(); }
  /// The point of the end spheres that lies furthest in a direction.
  Eigen::Vector3d supportPoint(const Eigen::Vector3d& direction) const;

  void translate(const Eigen::Vector3d& v) override;
  void rotate(const Eigen::Matrix3d& m) override;
  LinePoints closestPoint(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const override;
  Eigen::Vector3d closestPoint(const Eigen::Vector3d& p) const override;
  Eigen::AlignedBox3d boundingBox() const override;
  Sphere boundingSphere() const override;
};

/// The squared distance between two axes. The nearest points of the endless lines are found first, then each
/// is held on its own segment; the other doesn't follow. Applications know the values this gives.
double squaredAxisDistance(const Capsule& a, const Capsule& b);
