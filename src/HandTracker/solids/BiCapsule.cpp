/*
 * Answers nearest-point queries on a core that is left when both balls shrink by the start radius:
 * a point, a cone and a ball. setRadiusDelta prepares the cone's tangent line, and closestPoint
 * turns it towards p and projects on it. Whoever writes `axis` directly must renew `axisProjector`
 * and then call setRadiusDelta.
 */
#include "HandTracker/solids/BiCapsule.h"

#include <cmath>

using Eigen::Vector3d;

BiCapsule::BiCapsule(const Vector3d& start, const Vector3d& axis, double start_radius, double end_radius)
    : RadialSolid(start_radius), start(start), axis(axis), axisProjector(projector(axis)) {
  setRadiusDelta(end_radius - start_radius);
}

void BiCapsule::setRadiusDelta(double delta) {
  const double squared_length = axis.squaredNorm();
  radiusDelta = delta;
  // An axis of length 5 and a delta of 3 give a squared tangent length of 16, with 3.2 along the
  // axis and 2.4 across it. A delta above the axis length would put a negative number under the
  // root.
  coneLengthSquared = squared_length - delta * delta;
  coneLateral = std::sqrt(delta * delta / squared_length * coneLengthSquared);
  coneAxis = axis * (coneLengthSquared / squared_length);
}

void BiCapsule::translate(const Vector3d& v) { start += v; }

void BiCapsule::rotate(const Eigen::Matrix3d& m) {
  axis = m * axis;
  axisProjector = m * axisProjector;
  // The cone's scalar lengths are not recomputed, so m has to preserve lengths.
  coneAxis = m * coneAxis;
  start = m * start;
}

RadialSolid::LinePoints BiCapsule::closestPoint(const Vector3d& p, const Vector3d&) const {
  return {p, start};
}

Vector3d BiCapsule::closestPoint(const Vector3d& p) const {
  const Vector3d w = p - start;
  const Vector3d across = (w - w.dot(axisProjector) * axis).normalized();
  const Vector3d generator = coneAxis + coneLateral * across;
  const double t = w.dot(generator);
  if (t <= 0) return start;
  // The tangent point lies at t = coneLengthSquared, the squared length of the generator; beyond
  // it the end ball is nearest.
  if (t < coneLengthSquared) return start + t / coneLengthSquared * generator;

  const Vector3d end = start + axis;
  return end + radiusDelta * (p - end).normalized();
}

Eigen::AlignedBox3d BiCapsule::boundingBox() const {
  return Eigen::AlignedBox3d(start).extend(start + axis * (1 + radiusDelta / axis.norm()));
}

RadialSolid::Sphere BiCapsule::boundingSphere() const { return {start + axis / 2, axis.norm() / 2}; }
