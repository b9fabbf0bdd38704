#pragma once

#include <Eigen/Geometry>
#include <algorithm>

#include "Calibration/LegacyCamera.h"

/// The steps of which the maps of a `LegacyCamera` consist.
namespace vesk {

/// T(x, y, q) = (2 p1 x y + p2 (q + 2 x^2), p1 (q + 2 y^2) + 2 p2 x y) with the squared radius q
inline Point2 TangentialTerm(const std::array<float, 2>& tangential, const Point2& point, float q) {
  const auto [p1, p2] = tangential;
  const float x = point.x();
  const float y = point.y();
  return {2 * p1 * x * y + p2 * (q + 2 * x * x), p1 * (q + 2 * y * y) + 2 * p2 * x * y};
}

/// n = (p - offset) / f
inline Point2 Normalize(const LegacyCamera& camera, const Point2& p) {
  return (p - camera.offset) * camera.invF;
}

/// The squared radius at which to evaluate a set. A NaN stays one.
inline float LimitedRadius(const Point2& point, float limit) { return std::min(point.squaredNorm(), limit); }

/// Undoes the distortion of a normalised point of P: F(rho) n + T(n, rho). Only the radius is limited, not
/// the coordinates.
inline Point2 Undistort(const LegacyCamera& camera, const RadialSet& set, float limit, const Point2& n) {
  const float rho = LimitedRadius(n, limit);
  return RadialFactor(set, rho) * n + TangentialTerm(camera.tangential, n, rho);
}

/// (X, Y, Z + 8) = form (sx, sy, 4 - |s|^2): the point s of S turned by the matrix behind the form lies at
/// (X, Y) / (Z + 8).
inline Eigen::Vector3f TurnStereographic(const Eigen::Matrix3f& form, const Point2& s) {
  return form * Eigen::Vector3f(s.x(), s.y(), 4 - s.squaredNorm()) + Eigen::Vector3f(0, 0, 8);
}

/// Frees the turned point u of S from the tangential distortion, which belongs to where the lens moved it.
inline Point2 RemoveTangential(const LegacyCamera& camera, const Point2& u) {
  const Point2 a = RadialFactor(camera.radialSP, LimitedRadius(u, camera.limitSP)) * u;
  return u - TangentialTerm(camera.tangential, a, a.squaredNorm());
}

}  // namespace vesk
