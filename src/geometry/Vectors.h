/// Helpers for points and directions in space.
///
/// Free functions without state, for float and double alike. Degenerate arguments (a direction of length
/// zero) give non-finite results where nothing else is said.
#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <Eigen/LU>
#include <cmath>
#include <limits>

#include "geometry/Numbers.h"

namespace vesk::geometry {

template <typename T>
Eigen::Vector3<T> lerp(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b, T t) {
  return (1 - t) * a + t * b;
}

/// The part of v along n.
template <typename T>
Eigen::Vector3<T> projectOnto(const Eigen::Vector3<T>& n, const Eigen::Vector3<T>& v) {
  return n.dot(v) / n.dot(n) * n;
}

/// The part of v across n.
template <typename T>
Eigen::Vector3<T> rejectFrom(const Eigen::Vector3<T>& n, const Eigen::Vector3<T>& v) {
  return v - projectOnto(n, v);
}

/// Some vector at a right angle to v, of any length.
template <typename T>
Eigen::Vector3<T> anyPerpendicular(const Eigen::Vector3<T>& v) {
  if (std::abs(v.x()) > std::abs(v.z())) return {-v.y(), v.x(), 0};
  return {0, -v.z(), v.y()};
}

/// v turned by a quarter turn: clockwise, or counter-clockwise when asked.
template <typename T>
Eigen::Vector2<T> perpendicular2D(const Eigen::Vector2<T>& v, bool counter_clockwise) {
  if (counter_clockwise) return {-v.y(), v.x()};
  return {v.y(), -v.x()};
}

/// A zero vector is parallel to everything.
template <typename T>
bool areParallel(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b) {
  return a.cross(b).norm() < static_cast<T>(sizeof(T) == sizeof(float) ? 1e-6 : 1e-10);
}

/// Stores b x a, and stores and returns the angle -asin(|a x b| / (|a| |b|)), which lies in [-pi/2, 0].
template <typename T>
T crossProductAngle(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b, Eigen::Vector3<T>& cross,
                    T& angle) {
  cross = b.cross(a);
  // Rounding can lift the sine of two perpendicular vectors above 1.
  return angle = -std::asin(clampValue(cross.norm() / (a.norm() * b.norm()), T(0), T(1)));
}

/// The unit direction that lies the share t of the way from a to b, both of unit length.
template <typename T>
Eigen::Vector3<T> slerpDirection(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b, T t) {
  const T cosine = a.dot(b);
  if (cosine > static_cast<T>(0.9995)) return (a + (b - a) * t).normalized();

  const T angle = std::acos(std::max(cosine, T(-1))) * t;
  return std::cos(angle) * a + std::sin(angle) * (b - cosine * a).normalized();
}

template <typename T>
bool hasNaN(const Eigen::Vector3<T>& v) {
  return v.hasNaN();
}

template <typename Derived>
bool allFinite(const Eigen::MatrixBase<Derived>& m) {
  return m.allFinite();
}

/// Whether the squares of all entries add up to 1.
template <typename Derived>
bool isUnitNorm(const Eigen::MatrixBase<Derived>& m) {
  using T = typename Derived::Scalar;
  return m.size() != 0 &&
         std::abs(1 - m.squaredNorm()) < static_cast<T>(sizeof(T) == sizeof(float) ? 1e-5 : 1e-10);
}

/// The circle through a, b and c. False, with nothing written, when they lie on one line.
template <typename T>
bool circleThroughPoints(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b, const Eigen::Vector3<T>& c,
                         T& radius, Eigen::Vector3<T>& centre, Eigen::Vector3<T>& normal) {
  const Eigen::Vector3<T> ab = a - b;
  const Eigen::Vector3<T> bc = b - c;
  const Eigen::Vector3<T> n = ab.cross(bc);
  if (n.squaredNorm() < std::numeric_limits<T>::epsilon()) return false;

  // The centre lies on the bisecting planes of both chords and in the plane of the points.
  Eigen::Matrix3<T> planes;
  planes << ab.transpose(), bc.transpose(), n.transpose();
  centre = planes.inverse() * Eigen::Vector3<T>((a + b).dot(ab) / 2, (b + c).dot(bc) / 2, n.dot(b));
  radius = (a - centre).norm();
  normal = n.normalized();
  return true;
}

}  // namespace vesk::geometry
