/*
 * Holds a flat rectangle in space, moves it, and finds its bounds and its closest points to a
 * point or a line. setAxes has to run before the point query, which reads the projectors and the
 * normal derived there; rotate turns them along with the axes. The radius enters only in
 * toPolygon.
 */
#include "HandTracker/solids/RoundedRectangle.h"

#include <algorithm>
#include <cmath>

using Eigen::Vector3d;

void RoundedRectangle::setAxes(const Vector3d& a, const Vector3d& b) {
  halfAxisA = a;
  halfAxisB = b;
  projectorA = projector(a);
  projectorB = projector(b);
  normal = a.cross(b).normalized();
}

RadialPolygon<4> RoundedRectangle::toPolygon() const {
  return {center, halfAxisA, halfAxisB, {{{1, 1}, {1, -1}, {-1, -1}, {-1, 1}}}, radius};
}

void RoundedRectangle::translate(const Vector3d& v) { center += v; }

void RoundedRectangle::rotate(const Eigen::Matrix3d& m) {
  // The centre turns too, so this rotates about the origin. Turning the projectors like the axes
  // works only while m keeps lengths, as A / |A|^2 would change under scaling.
  for (Vector3d* v : {&halfAxisA, &halfAxisB, &projectorA, &projectorB, &normal, &center}) *v = m * *v;
}

/// Projects everything along the line, finds the share of each half-axis that leads towards the line's foot,
/// and holds each on the rectangle by itself.
RadialSolid::LinePoints RoundedRectangle::closestPoint(const Vector3d& p, const Vector3d& d) const {
  const Vector3d to_foot = footOnLine(center, p, d) - center;
  const auto share = [&](const Vector3d& axis) {
    const Vector3d across = axis - axis.dot(d) / d.squaredNorm() * d;
    const double squared_length = across.squaredNorm();
    if (squared_length <= 1e-10) return 0.0;  // the line runs along this axis
    return std::clamp(to_foot.dot(across) / squared_length, -1.0, 1.0);
  };
  const Vector3d core = center + share(halfAxisA) * halfAxisA + share(halfAxisB) * halfAxisB;
  return {footOnLine(core, p, d), core};
}

Vector3d RoundedRectangle::closestPoint(const Vector3d& p) const {
  const Vector3d w = p - center;
  const Vector3d in_plane = w - w.dot(normal) * normal;
  // With A = (2, 0, 0) its projector is (0.5, 0, 0): a point 3 out along A gives 1.5, is held at 1
  // and lands on the edge at 2.
  return center + std::clamp(in_plane.dot(projectorA), -1.0, 1.0) * halfAxisA +
         std::clamp(in_plane.dot(projectorB), -1.0, 1.0) * halfAxisB;
}

Eigen::AlignedBox3d RoundedRectangle::boundingBox() const {
  const Vector3d reach = halfAxisA.cwiseAbs() + halfAxisB.cwiseAbs();
  return {center - reach, center + reach};
}

RadialSolid::Sphere RoundedRectangle::boundingSphere() const {
  // At a right angle all corners are equally far away: lengths 3 and 4 give 5.
  return {center, std::sqrt(halfAxisA.squaredNorm() + halfAxisB.squaredNorm())};
}
