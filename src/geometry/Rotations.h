/// Rotations as matrices, quaternions, Euler angles, rotation vectors and Cayley vectors, and ways between.
///
/// Free functions without state, for float and double alike. Matrices act on column vectors; angles are in
/// radians. Quaternions are expected to have unit length unless a function says otherwise.
#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <Eigen/LU>
#include <cmath>
#include <limits>

#include "geometry/Vectors.h"

namespace vesk::geometry {

/// A 3x3 linear part and a translation.
template <typename T>
using Pose = Eigen::Transform<T, 3, Eigen::AffineCompact>;

// Matrices

/// The matrix S with S u = v x u.
template <typename T>
Eigen::Matrix3<T> skewMatrix(const Eigen::Vector3<T>& v) {
  Eigen::Matrix3<T> skew;
  skew << 0, -v.z(), v.y(),  //
      v.z(), 0, -v.x(),      //
      -v.y(), v.x(), 0;
  return skew;
}

/// The rotation by half a turn about n: 2 n n' / (n n) - I.
template <typename T>
Eigen::Matrix3<T> halfTurnAbout(const Eigen::Vector3<T>& n) {
  return 2 / n.squaredNorm() * n * n.transpose() - Eigen::Matrix3<T>::Identity();
}

/// The reflection in the plane across n: I - 2 n n' / (n n).
template <typename T>
Eigen::Matrix3<T> householderMatrix(const Eigen::Vector3<T>& n) {
  return -halfTurnAbout(n);
}

/// The rotation about v by the angle |v|.
template <typename T>
Eigen::Matrix3<T> rotationFromAngleAxisVector(const Eigen::Vector3<T>& v) {
  const T squared_angle = v.squaredNorm();
  // The axis of a very short vector is lost in rounding; to first order it isn't needed.
  if (squared_angle < std::numeric_limits<T>::epsilon()) return Eigen::Matrix3<T>::Identity() + skewMatrix(v);

  const T angle = std::sqrt(squared_angle);
  return Eigen::AngleAxis<T>(angle, v / angle).toRotationMatrix();
}

/// The rotation vector of a rotation, its angle in [0, pi].
template <typename T>
Eigen::Vector3<T> rotationVectorFromMatrix(const Eigen::Matrix3<T>& rotation) {
  const Eigen::AngleAxis<T> turn(rotation);
  return turn.angle() * turn.axis();
}

template <typename T>
Eigen::Matrix4<T> transformFromAngleAxis(const Eigen::Vector3<T>& axis, T angle) {
  Eigen::Matrix4<T> transform = Eigen::Matrix4<T>::Identity();
  transform.template topLeftCorner<3, 3>() = Eigen::AngleAxis<T>(angle, axis).toRotationMatrix();
  return transform;
}

template <typename T>
Eigen::Matrix4<T> scaleMatrix4(const Eigen::Vector3<T>& scale) {
  return scale.homogeneous().asDiagonal();
}

template <typename T>
Eigen::Matrix4<T> translationMatrix4(const Eigen::Vector3<T>& translation) {
  Eigen::Matrix4<T> transform = Eigen::Matrix4<T>::Identity();
  transform.template topRightCorner<3, 1>() = translation;
  return transform;
}

/// Rx(x) Ry(y) Rz(z)
template <typename T>
Eigen::Matrix3<T> rotationFromEulerXYZ(const Eigen::Vector3<T>& angles) {
  using Turn = Eigen::AngleAxis<T>;
  using Axis = Eigen::Vector3<T>;
  return (Turn(angles.x(), Axis::UnitX()).toRotationMatrix() * Turn(angles.y(), Axis::UnitY())) *
         Turn(angles.z(), Axis::UnitZ());
}

/// Rx(x) Rz(z) Ry(y)
template <typename T>
Eigen::Matrix3<T> rotationFromEulerXZY(const Eigen::Vector3<T>& angles) {
  using Turn = Eigen::AngleAxis<T>;
  using Axis = Eigen::Vector3<T>;
  return (Turn(angles.x(), Axis::UnitX()).toRotationMatrix() * Turn(angles.z(), Axis::UnitZ())) *
         Turn(angles.y(), Axis::UnitY());
}

/// The angles (x, y, z) of Rx(x) Rz(z) Ry(y), with z in [-pi/2, pi/2].
template <typename T>
Eigen::Vector3<T> eulerXZYFromRotation(const Eigen::Matrix3<T>& r) {
  return {std::atan2(r(2, 1), r(1, 1)), std::atan2(r(0, 2), r(0, 0)), -std::asin(r(0, 1))};
}

/// The rotation in the plane by the angle whose half has the tangent c.
template <typename T>
Eigen::Matrix2<T> cayley2D(T c) {
  Eigen::Matrix2<T> r;
  r << 1 - c * c, -2 * c,  //
      2 * c, 1 - c * c;
  return r / (1 + c * c);
}

/// The rotation of the quaternion along (c, 1): its axis is c, the tangent of half its angle |c|.
template <typename T>
Eigen::Matrix3<T> cayley3D(const Eigen::Vector3<T>& c) {
  const T x = c.x(), y = c.y(), z = c.z();
  const T xx = x * x, yy = y * y, zz = z * z;
  Eigen::Matrix3<T> r;
  r << 1 + xx - yy - zz, 2 * (x * y - z), 2 * (x * z + y),  //
      2 * (x * y + z), 1 - xx + yy - zz, 2 * (y * z - x),   //
      2 * (x * z - y), 2 * (y * z + x), 1 - xx - yy + zz;
  return r / (1 + xx + yy + zz);
}

/// The c that `cayley3D` turns into this rotation. Half turns have none: the result is not finite.
template <typename T>
Eigen::Vector3<T> inverseCayley3D(const Eigen::Matrix3<T>& rotation) {
  const Eigen::Matrix3<T> identity = Eigen::Matrix3<T>::Identity();
  const Eigen::Matrix3<T> p = (identity + rotation).inverse() * (identity - rotation);
  return {p(1, 2), p(2, 0), p(0, 1)};
}

/// A rotation from three numbers in [0, 1]; evenly spread numbers give evenly spread rotations. The
/// quaternion behind it is multiplied by `scale`, which is 1 for a rotation.
template <typename T>
Eigen::Matrix3<T> randomRotation(const Eigen::Vector3<T>& u, T scale) {
  constexpr double kFullTurn = 6.283185307179586;
  const T r1 = scale * std::sqrt(1 - u.x());
  const T r2 = scale * std::sqrt(u.x());
  const T phi1 = static_cast<T>(kFullTurn * u.y());
  const T phi2 = static_cast<T>(kFullTurn * u.z());
  const Eigen::Quaternion<T> q(r2 * std::cos(phi2), r1 * std::sin(phi1), r1 * std::cos(phi1),
                               r2 * std::sin(phi2));
  return q.toRotationMatrix();
}

/// A basis with v as its last row, and the first row level (across z).
template <typename T>
Eigen::Matrix3<T> basisFromDirection(const Eigen::Vector3<T>& v) {
  const Eigen::Vector3<T> e1 = Eigen::Vector3<T>(-v.y(), v.x(), 0).normalized();
  Eigen::Matrix3<T> basis;
  basis << e1.transpose(), e1.cross(v).transpose(), v.transpose();
  return basis;
}

/// Whether the rows have unit length and stand at right angles. Mirrored bases pass.
template <typename T>
bool isOrthonormal(const Eigen::Matrix3<T>& m) {
  const Eigen::Matrix3<T> error = m * m.transpose() - Eigen::Matrix3<T>::Identity();
  return (error.array().abs() < 100 * std::numeric_limits<T>::epsilon()).all();
}

/// Whether the rows stand at right angles, whatever their length.
template <typename T>
bool isOrthogonal(const Eigen::Matrix3<T>& m) {
  Eigen::Matrix3<T> products = m * m.transpose();
  products.diagonal().setZero();
  return (products.array().abs() < 100 * std::numeric_limits<T>::epsilon()).all();
}

/// Makes the columns of a 3x3 matrix, or of a 3x3 part of one, unit vectors at right angles. The first keeps
/// its direction, the second its plane with the first, and the basis its handedness.
template <typename Matrix>
void orthonormalize(Matrix&& m) {
  m.col(0).normalize();
  m.col(1) -= m.col(0).dot(m.col(1)) * m.col(0);
  m.col(1).normalize();
  const auto normal = m.col(0).cross(m.col(1)).eval();
  if (normal.dot(m.col(2)) < 0)
    m.col(2) = -normal;
  else
    m.col(2) = normal;
}

/// The rows of a and b blended, each with unit length again; they need not stay at right angles.
template <typename T>
Eigen::Matrix3<T> nlerpRows(const Eigen::Matrix3<T>& a, const Eigen::Matrix3<T>& b, T t) {
  Eigen::Matrix3<T> blend = (1 - t) * a + t * b;
  for (int i = 0; i < 3; ++i) blend.row(i).normalize();
  return blend;
}

/// Keeps the axis of a rotation and multiplies its angle.
template <typename T>
void scaleRotationAngle(Eigen::Matrix3<T>& rotation, T factor) {
  const Eigen::AngleAxis<T> turn(rotation);
  rotation = Eigen::AngleAxis<T>(turn.angle() * factor, turn.axis()).toRotationMatrix();
}

/// Goes the share `factor` of the way from one rotation to another, on the shortest road.
template <typename T>
Eigen::Matrix3<T> rotateToward(const Eigen::Matrix3<T>& current, const Eigen::Matrix3<T>& target, T factor) {
  Eigen::Matrix3<T> step = current.transpose() * target;
  scaleRotationAngle(step, factor);
  return current * step;
}

// Quaternions

/// The quaternion of a rotation; a mirrored basis has its third column negated first when `mirror` is set.
template <typename T>
Eigen::Quaternion<T> quaternionFromBasis(Eigen::Matrix3<T> basis, bool mirror) {
  if (mirror) basis.col(2) = -basis.col(2);
  return Eigen::Quaternion<T>(basis);
}

/// Of the two quaternions of a rotation, the one on the side of the reference.
template <typename T>
Eigen::Quaternion<T> quaternionNearReference(const Eigen::Matrix3<T>& rotation,
                                             const Eigen::Quaternion<T>& reference) {
  Eigen::Quaternion<T> q(rotation);
  if (!(q.dot(reference) > 0)) q.coeffs() = -q.coeffs();
  return q;
}

/// The rotation of a quaternion given as (x, y, z, w).
template <typename T>
Eigen::Matrix3<T> quaternionToMatrix(const Eigen::Vector4<T>& xyzw) {
  return Eigen::Quaternion<T>(xyzw).toRotationMatrix();
}

/// (v sin|v| / |v|, cos|v|) of the vector part v; w is ignored.
template <typename T>
Eigen::Quaternion<T> quaternionExp(const Eigen::Quaternion<T>& q) {
  const T angle = q.vec().norm();
  Eigen::Quaternion<T> result;
  result.vec() = angle < 1e-10 ? q.vec().eval() : (q.vec() * (std::sin(angle) / angle)).eval();
  result.w() = std::cos(angle);
  return result;
}

/// (v angle / sin(angle), 0) with cos(angle) = w: the inverse of `quaternionExp` for unit quaternions.
template <typename T>
Eigen::Quaternion<T> quaternionLog(const Eigen::Quaternion<T>& q) {
  const T angle = std::abs(q.w()) < 0.9999999999 ? std::acos(q.w()) : T(0);
  const T sine = std::sin(angle);
  if (std::abs(sine) < 1e-10) return {0, 0, 0, 0};

  Eigen::Quaternion<T> result;
  result.vec() = q.vec() * (angle / sine);
  result.w() = 0;
  return result;
}

/// Turns evenly from q0 to q1. With q0 q1 < 0 it takes the long way round; flip one of them to avoid that.
template <typename T>
Eigen::Quaternion<T> slerpQuaternion(const Eigen::Quaternion<T>& q0, const Eigen::Quaternion<T>& q1, T t) {
  const T cosine = q0.dot(q1);
  T w0 = 1 - t;
  T w1 = t;
  if (std::abs(cosine) <= static_cast<T>(0.99)) {
    const T angle = std::acos(cosine);
    w0 = std::sin(w0 * angle) / std::sin(angle);
    w1 = std::sin(w1 * angle) / std::sin(angle);
  }
  return Eigen::Quaternion<T>((w0 * q0.coeffs() + w1 * q1.coeffs()).eval()).normalized();
}

/// q exp(-(log(q^-1 next) + log(q^-1 previous)) / 4)
template <typename T>
Eigen::Quaternion<T> squadControlPoint(const Eigen::Quaternion<T>& previous, const Eigen::Quaternion<T>& q,
                                       const Eigen::Quaternion<T>& next) {
  const Eigen::Quaternion<T> inverse = q.inverse();
  const Eigen::Vector4<T> bend =
      quaternionLog<T>(inverse * next).coeffs() + quaternionLog<T>(inverse * previous).coeffs();
  return q * quaternionExp(Eigen::Quaternion<T>((bend / -4).eval()));
}

/// Turns from q1 to q2 on a smooth road through q0, q1, q2 and q3.
template <typename T>
Eigen::Quaternion<T> squad(const Eigen::Quaternion<T>& q0, const Eigen::Quaternion<T>& q1,
                           const Eigen::Quaternion<T>& q2, const Eigen::Quaternion<T>& q3, T t) {
  const Eigen::Quaternion<T> s1 = squadControlPoint(q0, q1, q2).normalized();
  const Eigen::Quaternion<T> s2 = squadControlPoint(q1, q2, q3).normalized();
  return slerpQuaternion(slerpQuaternion(q1, q2, t), slerpQuaternion(s1, s2, t), 2 * t * (1 - t));
}

/// Of all rotations that turn the unit direction a onto b, the one nearest to the reference.
///
/// They are the unit quaternions in a plane: m, the shortest turn from a to b, and (h, 0), the half turn
/// about the direction between them. The reference is projected onto that plane. The result is zero when it
/// stands at a right angle to it.
template <typename T>
Eigen::Quaternion<T> nearestRotationTaking(const Eigen::Quaternion<T>& reference, const Eigen::Vector3<T>& a,
                                           const Eigen::Vector3<T>& b) {
  constexpr T kEpsilon = std::numeric_limits<T>::epsilon();
  Eigen::Vector3<T> h = a + b;
  if (h.squaredNorm() < 5 * kEpsilon * kEpsilon) h = anyPerpendicular<T>(a - b);

  Eigen::Quaternion<T> m;
  m.vec() = a.cross(h);
  m.w() = a.dot(h);
  const T along_m = m.dot(reference);
  const T along_h = h.dot(reference.vec());

  Eigen::Quaternion<T> result;
  result.vec() = along_m * m.vec() + along_h * h;
  result.w() = along_m * m.w();
  return result.normalized();
}

/// The shortest turn from one direction to another. Opposite directions give the identity.
template <typename T>
Eigen::Matrix3<T> rotationBetweenDirections(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b) {
  return nearestRotationTaking<T>(Eigen::Quaternion<T>::Identity(), a.normalized(), b.normalized())
      .toRotationMatrix();
}

/// Goes its own share of the way from a to b in translation and in rotation.
template <typename T>
Pose<T> interpolatePose(const Pose<T>& a, const Pose<T>& b, T translation_factor, T rotation_factor) {
  Pose<T> pose;
  pose.linear() = slerpQuaternion(quaternionFromBasis<T>(a.linear(), false),
                                  quaternionFromBasis<T>(b.linear(), false), rotation_factor)
                      .toRotationMatrix();
  pose.translation() = lerp<T>(a.translation(), b.translation(), translation_factor);
  return pose;
}

}  // namespace vesk::geometry
