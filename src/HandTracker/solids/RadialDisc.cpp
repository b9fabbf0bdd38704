/*
 * Projects points on the disc's plane and pulls those outside the rim back to it. The results
 * concern the flat core alone; the solid's own `radius` enters none of them, in contrast to
 * `discRadius`.
 */
#include "HandTracker/solids/RadialDisc.h"

#include <cmath>

using Eigen::Vector3d;

void RadialDisc::translate(const Vector3d& v) { center += v; }

void RadialDisc::rotate(const Eigen::Matrix3d& m) {
  normal = m * normal;
  center = m * center;
}

RadialSolid::LinePoints RadialDisc::closestPoint(const Vector3d& p, const Vector3d&) const {
  return {p, center};
}

Vector3d RadialDisc::closestPoint(const Vector3d& p) const {
  const Vector3d w = p - center;
  // Dividing by the squared length allows a normal that is not a unit vector: with normal (0, 0,
  // 2), w = (3, 4, 5) leaves (3, 4, 0). A disc radius of 2 then scales this by 2/5 to (1.2, 1.6,
  // 0).
  const Vector3d in_plane = w - w.dot(normal) / normal.squaredNorm() * normal;
  const double squared_distance = in_plane.squaredNorm();
  if (discRadius * discRadius > squared_distance) return center + in_plane;
  return center + discRadius / std::sqrt(squared_distance) * in_plane;
}

/// A disc reaches r sqrt(1 - n^2) along an axis on which its unit normal has the coordinate n.
Eigen::AlignedBox3d RadialDisc::boundingBox() const {
  const Eigen::Array3d n = normal.normalized();
  // Rounding can take the square slightly above 1; max(0) keeps the root real.
  const Vector3d reach = discRadius * (1 - n.square()).max(0).sqrt();
  return {center - reach, center + reach};
}

RadialSolid::Sphere RadialDisc::boundingSphere() const { return {center, discRadius}; }
