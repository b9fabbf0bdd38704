/*
 * Describes an arc by its circle and by a frame at its middle, so that one cosine tells whether a
 * point faces the arc or lies past an end. The constructor and setBend derive that frame from
 * start, direction and outward. The arc's length is not stored but follows from arcRadius and
 * cosHalfBend, which therefore have to change together.
 */
#include "HandTracker/solids/Noodle.h"

#include <cmath>

using Eigen::Vector3d;

namespace {

/// A straight arc would have no centre.
double atLeastSlightlyBent(double bend) {
  constexpr double kLeast = 0.01;
  if (std::abs(bend) >= kLeast) return bend;
  // A bend of 0 counts as positive and becomes 0.01; -0.004 becomes -0.01.
  return bend < 0 ? -kLeast : kLeast;
}

}  // namespace

Noodle::Noodle(const Vector3d& start, const Vector3d& direction, const Vector3d& outward, double arc_length,
               double bend, double radius)
    : RadialSolid(radius), start(start), direction(direction), outward(outward) {
  bend = atLeastSlightlyBent(bend);
  // setBend reads the length back from these two fields, so they must be set before the call.
  arcRadius = arc_length / std::abs(bend);
  cosHalfBend = std::cos(bend / 2);
  setBend(bend);
}

void Noodle::setBend(double bend) {
  bend = atLeastSlightlyBent(bend);
  const Vector3d from_center = bend < 0 ? Vector3d(-outward) : outward;
  bend = std::abs(bend);

  // Must come before the new cosine, because arcLength() still needs the old one. A length of 3 at
  // bend 0.5 has radius 6; setBend(1) reads 0.5 * 6 = 3 and sets radius 3.
  arcRadius = arcLength() / bend;
  cosHalfBend = std::cos(bend / 2);
  sinHalfBend = std::sin(bend / 2);
  center = start - arcRadius * from_center;
  midRadial = cosHalfBend * from_center + sinHalfBend * direction;
  midTangent = cosHalfBend * direction - sinHalfBend * from_center;
}

// Unsigned, and right only up to a full turn, where the half angle reaches the end of acos's
// range.
double Noodle::bendAngle() const { return 2 * std::acos(cosHalfBend); }

Vector3d Noodle::endPoint() const {
  return center + arcRadius * (cosHalfBend * midRadial + sinHalfBend * midTangent);
}

void Noodle::translate(const Vector3d& v) {
  center += v;
  start += v;
}

void Noodle::rotate(const Eigen::Matrix3d& m) {
  for (Vector3d* v : {&midRadial, &midTangent, &center, &direction, &outward, &start}) *v = m * *v;
}

RadialSolid::LinePoints Noodle::closestPoint(const Vector3d& p, const Vector3d& d) const {
  const Vector3d core = closestPoint(footOnLine(center, p, d));
  return {footOnLine(core, p, d), core};
}

Vector3d Noodle::closestPoint(const Vector3d& p) const {
  const Vector3d w = p - center;
  const double g = w.dot(midRadial);
  const double h = w.dot(midTangent);
  const double length = std::hypot(g, h);
  // The angle to the middle exceeds half the bend. The sign along the middle tangent then tells
  // which end is nearer.
  if (g < cosHalfBend * length) return h < 0 ? start : endPoint();
  return center + arcRadius / length * (g * midRadial + h * midTangent);
}

Eigen::AlignedBox3d Noodle::boundingBox() const {
  return Eigen::AlignedBox3d(start).extend(midPoint()).extend(endPoint());
}

// No point of a circle is further than its diameter from another, so this holds for every bend.
RadialSolid::Sphere Noodle::boundingSphere() const { return {midPoint(), 2 * arcRadius}; }
