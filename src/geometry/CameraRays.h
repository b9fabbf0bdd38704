/// Camera rays and their coordinates on the image plane.
///
/// A ray looks along +y. The rectilinear plane stands at distance 1 on that axis; its x runs against the
/// ray's x, its y along the ray's z. Stereographic coordinates reach further round: a quarter turn from the
/// axis lies at distance 2.
#pragma once

#include <Eigen/Core>
#include <algorithm>
#include <cmath>

namespace vesk::geometry {

/// (-x, 1, y)
template <typename T = float>
Eigen::Vector3<T> rectilinearToRay(const Eigen::Vector2f& point) {
  return {-point.x(), 1, point.y()};
}

/// (-x/y, z/y)
template <typename T>
Eigen::Vector2f rayToRectilinear(const Eigen::Vector3<T>& ray) {
  return (Eigen::Vector2<T>(-ray.x(), ray.z()) * (1 / ray.y())).template cast<float>();
}

/// How `rayToRectilinear` changes with x, y and z: one row for each image coordinate.
template <typename T>
Eigen::Matrix<float, 2, 3> rayToRectilinearJacobian(const Eigen::Vector3<T>& ray) {
  const T c = 1 / ray.y();
  Eigen::Matrix<T, 2, 3> jacobian;
  jacobian << -c, ray.x() * c * c, 0,  //
      0, -ray.z() * c * c, c;
  return jacobian.template cast<float>();
}

/// (-x, z) 2 / (|v| + y)
inline Eigen::Vector2f rayToStereographic(const Eigen::Vector3d& ray) {
  return (Eigen::Vector2d(-ray.x(), ray.z()) * (2 / (ray.norm() + ray.y()))).cast<float>();
}

/// How `rayToStereographic` changes with x, y and z: one row for each image coordinate.
template <typename T>
Eigen::Matrix<float, 2, 3> rayToStereographicJacobian(const Eigen::Vector3<T>& ray) {
  const T x = ray.x(), z = ray.z();
  const T n = ray.norm();
  const T d = ray.y() + n;
  const T k = 2 / (n * d * d);
  Eigen::Matrix<T, 2, 3> jacobian;
  jacobian << x * x * k - 2 / d, x * d * k, x * z * k,  //
      -x * z * k, -z * d * k, 2 / d - z * z * k;
  return jacobian.template cast<float>();
}

/// r 2 / (sqrt(r r + 1) + 1)
template <typename T = double>
Eigen::Vector2<T> rectilinearToStereographic(const Eigen::Vector2<T>& point) {
  return point * (2 / (std::sqrt(point.squaredNorm() + 1) + 1));
}

/// s 4 / (4 - s s). Points a quarter turn or more off the axis have no place on the plane; they map far out.
template <typename T = double>
Eigen::Vector2<T> stereographicToRectilinear(const Eigen::Vector2<T>& point) {
  return point * (4 / std::max(4 - point.squaredNorm(), static_cast<T>(0.01)));
}

}  // namespace vesk::geometry
