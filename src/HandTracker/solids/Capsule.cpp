#include "HandTracker/solids/Capsule.h"

#include <algorithm>

using Eigen::Vector3d;

Capsule::Capsule(const Vector3d& start, const Vector3d& axis, double radius)
    : RadialSolid(radius), start(start), axis(axis), axisProjector(projector(axis)) {}

Vector3d Capsule::supportPoint(const Vector3d& direction) const {
  const Vector3d furthest = direction.dot(axis) > 0 ? end() : start;
  return furthest + radius * direction.normalized();
}

void Capsule::translate(const Vector3d& v) { start += v; }

void Capsule::rotate(const Eigen::Matrix3d& m) {
  axis = m * axis;
  axisProjector = m * axisProjector;
  start = m * start;
}

/// With w = start - p, the least |w + s axis - t d| has
///   s = ((d w)(axis d) - (axis w)(d d)) / ((axis axis)(d d) - (axis d)^2),  t = (s (axis d) + d w) / (d d).
RadialSolid::LinePoints Capsule::closestPoint(const Vector3d& p, const Vector3d& d) const {
  const Vector3d w = start - p;
  const double a = axis.squaredNorm();
  const double b = axis.dot(d);
  const double c = d.squaredNorm();
  const double e = d.dot(w);
  const double determinant = a * c - b * b;

  double s = 0;  // a parallel line is equally near everywhere
  if (determinant != 0) s = std::clamp((e * b - w.dot(axis) * c) / determinant, 0.0, 1.0);
  return {p + (s * b + e) / c * d, start + s * axis};
}

Vector3d Capsule::closestPoint(const Vector3d& p) const {
  const double t = (p - start).dot(axisProjector);
  if (t <= 0) return start;
  if (t >= 1) return end();
  return start + t * axis;
}

Eigen::AlignedBox3d Capsule::boundingBox() const { return Eigen::AlignedBox3d(start).extend(end()); }

RadialSolid::Sphere Capsule::boundingSphere() const { return {center(), length() / 2}; }

double squaredAxisDistance(const Capsule& a, const Capsule& b) {
  const Vector3d m = b.start - a.start;
  const double k = b.axis.dot(a.axis);
  const double o = b.axis.dot(m);
  const double h = a.axis.dot(m);
  const double c1 = a.axis.squaredNorm();
  const double c2 = b.axis.squaredNorm();
  const double determinant = k * k - c2 * c1;

  // Parallel axes divide by zero; what is not a number becomes the start of the segment.
  const auto on_segment = [](double t) { return t > 0 ? std::min(t, 1.0) : 0.0; };
  const double s = on_segment((k * o - c2 * h) / determinant);
  const double t = on_segment((c1 * o - k * h) / determinant);
  return (a.start + s * a.axis - (b.start + t * b.axis)).squaredNorm();
}
