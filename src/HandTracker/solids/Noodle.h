#pragma once

#include "HandTracker/solids/RadialSolid.h"

/// The solid around an arc of a circle.
class Noodle final : public RadialSolid {
 public:
  Noodle() = default;
  /// The arc starts along `direction` and bends away from `outward`, both unit vectors at a right angle; with
  /// a negative bend it bends the other way. Bends are in radians; the least is 0.01.
  Noodle(const Eigen::Vector3d& start, const Eigen::Vector3d& direction, const Eigen::Vector3d& outward,
         double arc_length, double bend, double radius);

  /// Keeps the start and the arc's length.
  void setBend(double bend);

  double bendAngle() const;
  double arcLength() const { return bendAngle() * arcRadius; }
  Eigen::Vector3d midPoint() const { return center + arcRadius * midRadial; }
  Eigen::Vector3d endPoint() const;

  Eigen::Vector3d start = Eigen::Vector3d::Zero();
  Eigen::Vector3d center = Eigen::Vector3d::Zero();      ///< of the circle
  Eigen::Vector3d midTangent = Eigen::Vector3d::Zero();  ///< the direction of the arc in its middle
  Eigen::Vector3d midRadial = Eigen::Vector3d::Zero();   ///< from the centre to the middle of the arc
  Eigen::Vector3d direction = Eigen::Vector3d::Zero();
  Eigen::Vector3d outward = Eigen::Vector3d::Zero();  ///< as given, also for a negative bend
  double arcRadius = 0;
  double cosHalfBend = 1;
  double sinHalfBend = 0;

  void translate(const Eigen::Vector3d& v) override;
  void rotate(const Eigen::Matrix3d& m) override;
  /// One step of projection to and fro, not the exact minimum.
  LinePoints closestPoint(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const override;
  Eigen::Vector3d closestPoint(const Eigen::Vector3d& p) const override;
  Eigen::AlignedBox3d boundingBox() const override;
  Sphere boundingSphere() const override;
};
