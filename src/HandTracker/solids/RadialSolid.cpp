/*
 * Builds distances, surface points and combined motions from the virtual core operations, so a new
 * solid gets them by overriding those.
 */
#include "HandTracker/solids/RadialSolid.h"

#include <cmath>

using Eigen::Matrix3d;
using Eigen::Vector3d;

Vector3d RadialSolid::surfacePoint(const Vector3d& p) const {
  const Vector3d core = closestPoint(p);
  // A p inside is pushed outwards, away from the core.
  return core + radius * (p - core).normalized();
}

double RadialSolid::squaredDistanceToLine(const Vector3d& p, const Vector3d& d) const {
  // Only as exact as the override: a solid that answers with p itself gets the distance from p,
  // not from the line.
  const LinePoints closest = closestPoint(p, d);
  return (closest.line - closest.core).squaredNorm();
}

double RadialSolid::squaredDistanceToCore(const Vector3d& p) const {
  return (p - closestPoint(p)).squaredNorm();
}

double RadialSolid::squaredDistanceToSurface(const Vector3d& p) const {
  // With radius 2, a p at 5 from the core gives 9, one at 1.5 gives 0.25.
  return (p - surfacePoint(p)).squaredNorm();
}

double RadialSolid::distanceToSurface(const Vector3d& p) const {
  return std::sqrt(squaredDistanceToSurface(p));
}

bool RadialSolid::intersectsLine(const Vector3d& p, const Vector3d& d) const {
  return radius * radius > squaredDistanceToLine(p, d);
}

void RadialSolid::transform(const Matrix3d& m, const Vector3d& v) {
  rotate(m);
  translate(v);
}

void RadialSolid::rotateAbout(const Vector3d& c, const Matrix3d& m) {
  // c must not refer to a field of this solid, since this step would change it before the last one
  // reads it.
  translate(-c);
  rotate(m);
  translate(c);
}
