/*
 * Reduces every core query to the centre, so the box has no extent and the bounding sphere radius
 * 0 whatever `radius` is.
 */
#pragma once

#include "HandTracker/solids/RadialSolid.h"

/// A ball.
class RadialPoint final : public RadialSolid {
 public:
  RadialPoint() = default;
  RadialPoint(const Eigen::Vector3d& center, double radius) : RadialSolid(radius), center(center) {}

  Eigen::Vector3d center = Eigen::Vector3d::Zero();

  void translate(const Eigen::Vector3d& v) override { center += v; }
  // Moves the centre around the origin; rotateAbout turns it around another point.
  void rotate(const Eigen::Matrix3d& m) override { center = m * center; }
  LinePoints closestPoint(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const override {
    return {footOnLine(center, p, d), center};
  }
  Eigen::Vector3d closestPoint(const Eigen::Vector3d&) const override { return center; }
  Eigen::AlignedBox3d boundingBox() const override { return Eigen::AlignedBox3d(center); }
  Sphere boundingSphere() const override { return {center, 0}; }
};
