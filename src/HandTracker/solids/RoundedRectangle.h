#pragma once

#include "HandTracker/solids/RadialPolygon.h"

/// The solid around a rectangle, which is given by its centre and the ways from there to two of its edges.
class RoundedRectangle final : public RadialSolid {
 public:
  RoundedRectangle() = default;

  /// The half-axes stand at a right angle.
  void setAxes(const Eigen::Vector3d& a, const Eigen::Vector3d& b);
  RadialPolygon<4> toPolygon() const;

  Eigen::Vector3d center = Eigen::Vector3d::Zero();

  // Written by setAxes together.
  Eigen::Vector3d halfAxisA = Eigen::Vector3d::Zero();
  Eigen::Vector3d halfAxisB = Eigen::Vector3d::Zero();
  Eigen::Vector3d projectorA = Eigen::Vector3d::Zero();  ///< A / |A|^2
  Eigen::Vector3d projectorB = Eigen::Vector3d::Zero();
  Eigen::Vector3d normal = Eigen::Vector3d::Zero();  ///< of unit length, along A x B

  void translate(const Eigen::Vector3d& v) override;
  void rotate(const Eigen::Matrix3d& m) override;
  LinePoints closestPoint(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const override;
  Eigen::Vector3d closestPoint(const Eigen::Vector3d& p) const override;
  Eigen::AlignedBox3d boundingBox() const override;
  Sphere boundingSphere() const override;
};
