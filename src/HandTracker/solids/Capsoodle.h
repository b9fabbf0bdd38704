#pragma once

#include <array>

#include "HandTracker/solids/Capsule.h"

/// A finger: three capsules in a chain, from the base to the tip. `radius` is that of the first.
class Capsoodle final : public RadialSolid {
 public:
  struct BonePoint {
    Eigen::Vector3d point;
    int bone;
  };

  Capsoodle() = default;
  /// The first bone runs along `direction`. The second is bent against `normal` by `bend`, the third by
  /// `end_bend` more.
  Capsoodle(const Eigen::Vector3d& start, const Eigen::Vector3d& direction, const Eigen::Vector3d& normal,
            const Eigen::Vector3d& lengths, double bend, double end_bend, const Eigen::Vector3d& radii);

  std::array<Capsule, 3> bones;

  int nearestBone(const Eigen::Vector3d& p) const { return closestBonePoint(p).bone; }
  /// The nearest point of the core, and its bone. Of two equally near bones the one closer to the base
  /// counts.
  BonePoint closestBonePoint(const Eigen::Vector3d& p) const;
  /// The point of the nearest bone's surface.
  BonePoint nearestSurfacePoint(const Eigen::Vector3d& p) const;
  /// A point of the nearest bone's surface between the direction of p and that of the unit vector `hint`: p
  /// beside the bone gives the hint's, p straight along the hint its own. A hint that looks away from p is
  /// turned round.
  BonePoint surfacePointFacing(const Eigen::Vector3d& p, const Eigen::Vector3d& hint) const;
  /// The same, but a hint that looks away from p is taken as it is.
  BonePoint surfacePointToward(const Eigen::Vector3d& p, const Eigen::Vector3d& hint) const;
  /// How far the finger reaches beyond x in a direction.
  double extentAlong(const Eigen::Vector3d& x, const Eigen::Vector3d& direction) const;

  /// How to bend and turn the finger so that its tip comes to a target: two solutions of (bend, pitch, yaw,
  /// bend), the first bent inwards, the second outwards. The bend is the same at both joints; pitch and yaw
  /// turn the first bone in the frame of forward, normal and side.
  std::array<Eigen::Vector4d, 2> reachAngles(const Eigen::Vector3d& target, const Eigen::Vector3d& forward,
                                             const Eigen::Vector3d& normal,
                                             const Eigen::Vector3d& side) const;

  void translate(const Eigen::Vector3d& v) override;
  void rotate(const Eigen::Matrix3d& m) override;
  LinePoints closestPoint(const Eigen::Vector3d& p, const Eigen::Vector3d& d) const override;
  Eigen::Vector3d closestPoint(const Eigen::Vector3d& p) const override;
  Eigen::AlignedBox3d boundingBox() const override;
  Sphere boundingSphere() const override;

 private:
  BonePoint blendedSurfacePoint(const BonePoint& core, const Eigen::Vector3d& away,
                                const Eigen::Vector3d& hint) const;
};
