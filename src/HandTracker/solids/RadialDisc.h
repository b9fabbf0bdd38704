#pragma once

#include "HandTracker/solids/RadialSolid.h"

/// The solid around a flat disc. The normal may have any length but zero.
class RadialDisc final : public RadialSolid {
 public:
  RadialDisc() = default;
  RadialDisc(const Eigen::Vector3d& center, const Eigen::Vector3d& normal, double disc_radius, double radius)
      : RadialSolid(radius), center(center), normal(normal), discRadius(disc_radius) {}

  Eigen::Vector3d center = Eigen::Vector3d::Zero();
  Eigen::Vector3d normal = Eigen::Vector3d::Zero();
  double discRadius = 0;

  void translate(const Eigen::Vector3d& v) override;
  void rotate(const Eigen::Matrix3d& m) override;
  /// Computes no distance from lines: answers with p and the centre.
  LinePoints closestPoint(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const override;
  Eigen::Vector3d closestPoint(const Eigen::Vector3d& p) const override;
  Eigen::AlignedBox3d boundingBox() const override;
  Sphere boundingSphere() const override;
};
