#include "HandTracker/solids/Capsoodle.h"

#include <algorithm>
#include <cmath>
#include <limits>

using Eigen::Vector3d;

Capsoodle::Capsoodle(const Vector3d& start, const Vector3d& direction, const Vector3d& normal,
                     const Vector3d& lengths, double bend, double end_bend, const Vector3d& radii)
    : RadialSolid(radii[0]) {
  const auto bent = [&](double angle) { return std::cos(angle) * direction - std::sin(angle) * normal; };
  bones[0] = Capsule(start, lengths[0] * direction, radii[0]);
  bones[1] = Capsule(bones[0].end(), lengths[1] * bent(bend), radii[1]);
  bones[2] = Capsule(bones[1].end(), lengths[2] * bent(bend + end_bend), radii[2]);
}

Capsoodle::BonePoint Capsoodle::closestBonePoint(const Vector3d& p) const {
  BonePoint best{bones[0].start, 0};
  double least = std::numeric_limits<double>::max();
  for (int i = 0; i < 3; ++i) {
    const Vector3d point = bones[i].closestPoint(p);
    const double squared_distance = (p - point).squaredNorm();
    if (squared_distance >= least) continue;
    least = squared_distance;
    best = {point, i};
  }
  return best;
}

Capsoodle::BonePoint Capsoodle::nearestSurfacePoint(const Vector3d& p) const {
  const BonePoint core = closestBonePoint(p);
  return {core.point + bones[core.bone].radius * (p - core.point).normalized(), core.bone};
}

Capsoodle::BonePoint Capsoodle::surfacePointFacing(const Vector3d& p, const Vector3d& hint) const {
  const BonePoint core = closestBonePoint(p);
  const Vector3d away = (p - core.point).normalized();
  return blendedSurfacePoint(core, away, away.dot(hint) > 0 ? hint : Vector3d(-hint));
}

Capsoodle::BonePoint Capsoodle::surfacePointToward(const Vector3d& p, const Vector3d& hint) const {
  const BonePoint core = closestBonePoint(p);
  return blendedSurfacePoint(core, (p - core.point).normalized(), hint);
}

/// q + r ((1 - c) n + c f), with c the cosine between the hint n and the direction f, at least 0.
Capsoodle::BonePoint Capsoodle::blendedSurfacePoint(const BonePoint& core, const Vector3d& away,
                                                    const Vector3d& hint) const {
  const double c = std::max(away.dot(hint), 0.0);
  return {core.point + bones[core.bone].radius * ((1 - c) * hint + c * away), core.bone};
}

double Capsoodle::extentAlong(const Vector3d& x, const Vector3d& direction) const {
  double furthest = direction.dot(bones[2].end());
  for (const Capsule& bone : bones) furthest = std::max(furthest, direction.dot(bone.start));
  return furthest - direction.dot(x) + radius;
}

std::array<Eigen::Vector4d, 2> Capsoodle::reachAngles(const Vector3d& target, const Vector3d& forward,
                                                      const Vector3d& normal, const Vector3d& side) const {
  const double l1 = bones[0].length(), l2 = bones[1].length(), l3 = bones[2].length();
  const Vector3d w = target - bones[0].start;
  const double m = w.squaredNorm();

  // With both joints bent by x the tip lies at the distance of the target when
  //   m = l1^2 + l2^2 + l3^2 + 2 l2 (l1 + l3) cos x + 2 l1 l3 cos 2x.
  // The larger root cos x = (v - u) / (4 l1 l3) is the smaller bend. A target that is out of reach leaves the
  // finger straight; one that is nearer than the folded finger can come gets the bend that comes nearest.
  double bend = 0;
  if ((l1 + l2 + l3) * (l1 + l2 + l3) > m) {
    const double ends = l1 * l1 + l3 * l3;
    const double u = (l1 + l3) * l2;
    const double t =
        8 * l1 * l1 * l3 * l3 - 4 * l1 * l3 * (ends - m) - 2 * l1 * l3 * l2 * l2 + ends * l2 * l2;
    if (t > 0) {
      const double v = std::sqrt(t);
      const double r = 2 * (u * v - ends * l2 * l2) + 8 * l1 * l1 * l3 * l3 + 4 * l1 * l3 * (ends - m);
      bend = std::atan2(std::sqrt(std::max(r, 0.0)), v - u);
    } else {
      bend = M_PI - std::acos(std::min(u / (4 * l1 * l3), 1.0));
    }
  }

  const double a = w.dot(forward);
  const double s = w.dot(side);
  const double flip = a > 0 ? 1 : -1;  // a target behind the finger is reached over the back
  const double yaw = std::atan2(flip * s, flip * a);
  const double pitch = std::atan2(-w.dot(normal), flip * std::hypot(a, s));

  // From the first bone to the straight line between base and tip.
  const double q = 2 * std::cos(bend) / l2;
  const double k1 = q / (q * l1 + 1);
  const double k3 = q / (q * l3 + 1);
  const double to_chord = std::atan2(2 * k1 * std::sin(bend) * std::cos(bend), k3 + k1 * std::cos(2 * bend));
  return {Eigen::Vector4d(bend, pitch - to_chord, yaw, bend),
          Eigen::Vector4d(-bend, pitch + to_chord, yaw, -bend)};
}

void Capsoodle::translate(const Vector3d& v) {
  for (Capsule& bone : bones) bone.translate(v);
}

void Capsoodle::rotate(const Eigen::Matrix3d& m) {
  for (Capsule& bone : bones) bone.rotate(m);
}

RadialSolid::LinePoints Capsoodle::closestPoint(const Vector3d& p, const Vector3d& d) const {
  LinePoints best = bones[0].closestPoint(p, d);
  for (int i = 1; i < 3; ++i) {
    const LinePoints next = bones[i].closestPoint(p, d);
    if ((next.line - next.core).squaredNorm() < (best.line - best.core).squaredNorm()) best = next;
  }
  return best;
}

Vector3d Capsoodle::closestPoint(const Vector3d& p) const { return closestBonePoint(p).point; }

Eigen::AlignedBox3d Capsoodle::boundingBox() const {
  Eigen::AlignedBox3d box(bones[2].end());
  for (const Capsule& bone : bones) box.extend(bone.start);
  return box;
}

RadialSolid::Sphere Capsoodle::boundingSphere() const {
  return {bones[1].center(), bones[1].length() / 2 + std::max(bones[0].length(), bones[2].length())};
}
