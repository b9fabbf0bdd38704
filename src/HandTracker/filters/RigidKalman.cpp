/*
 * Estimates a body's orientation, position, angular and linear velocity as 13 numbers with a
 * common covariance. The orientation is a unit quaternion, but its uncertainty is that of a small
 * rotation with three degrees of freedom; quaternionJacobian translates between the two. predict
 * carries the state to another time; updates correct it through updateBlock, for entries that are
 * measured directly, or updateLinearized, for rotations and poses, and both normalize the
 * quaternion. The constructor sets only noise, prior and times, so reset must come first.
 */
#include "HandTracker/filters/RigidKalman.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "serialization/MatrixSerializer.h"

using Eigen::Matrix;
using Eigen::Matrix3d;
using Eigen::Matrix4d;
using Eigen::Quaterniond;
using Eigen::Vector3d;
using vesk::geometry::quaternionNearReference;

RigidKalman::RigidKalman(double translation_noise, const Vector3& rotation_noise, double speed_threshold,
                         double speed_exponent, double prior_span, Seconds start)
    : time(start), dampTime(start) {
  setNoise(translation_noise, rotation_noise, speed_threshold, speed_exponent);

  // The variances that these noises build up in the span; the quaternion's w has none.
  const double c = prior_span;
  const double f = c * 0.333333 * c * c;
  Matrix<double, kSize, 1> variances;
  // The first three entries are variances of a small rotation about the body's axes, not of a
  // quaternion's x, y and z; reset converts them.
  variances << f * rotation_noise, 0, Vector3d::Constant(f * translation_noise), c * rotation_noise,
      Vector3d::Constant(c * translation_noise);
  initialCovariance = variances.asDiagonal();
}

void RigidKalman::setNoise(double translation_noise, const Vector3& rotation_noise, double speed_threshold,
                           double speed_exponent) {
  translationNoise = translation_noise;
  rotationNoise = rotation_noise;
  speedThreshold10 = std::pow(speed_threshold, 10);
  speedExponent10 = speed_exponent / 10;
}

void RigidKalman::reset(const Vector3& position, const Quaterniond& orientation, Seconds t) {
  state.setZero();
  // Has to be set before rotationMatrix below reads it.
  state.head<4>() = orientation.coeffs();
  state.segment<3>(kPosition) = position;

  // The variances about the body's axes, seen from the world.
  const Matrix3d r = rotationMatrix();
  const Matrix<double, 4, 3> g = quaternionJacobian(orientation, 1);
  covariance = initialCovariance;
  // Three variances of a rotation become a 4 x 4 block of rank 3: no uncertainty lies along the
  // quaternion itself, whose length is fixed.
  covariance.topLeftCorner<4, 4>() =
      g * (r * initialCovariance.topLeftCorner<3, 3>() * r.transpose()) * g.transpose();
  auto angular = covariance.block<3, 3>(kAngularVelocity, kAngularVelocity);
  angular = r * angular * r.transpose();
  time = dampTime = t;
}

void RigidKalman::reset(const Pose& pose, Seconds t) {
  reset(pose.translation(), quaternionNearReference<double>(pose.linear(), Quaterniond::Identity()), t);
}

/// P = F P F' + noise. F differs from the identity only in how the orientation follows the orientation and
/// the angular velocity, and the position follows the velocity; only those rows and columns change.
void RigidKalman::predict(Seconds step) {
  const double dt = step.count();
  const Matrix4d phi = quaternionTransition(angularVelocity(), dt);
  // Taken before the state moves. With dt as the scale it tells how the angular velocity shifts
  // the quaternion during the step.
  const Matrix<double, 4, 3> g = quaternionJacobian(orientation(), dt);

  time += step;
  state.head<4>() = phi * state.head<4>();
  state.segment<3>(kPosition) += dt * velocity();

  auto& p = covariance;
  // phi has to act before the term with g is added, or it would turn that term as well. Eigen
  // works out each product in a temporary, so a block may stand on both sides.
  p.topRows<4>() = phi * p.topRows<4>();
  p.leftCols<4>() = p.leftCols<4>() * phi.transpose();
  p.topRows<4>() += g * p.middleRows<3>(kAngularVelocity);
  p.middleRows<3>(kPosition) += dt * p.middleRows<3>(kVelocity);
  p.leftCols<4>() += p.middleCols<3>(kAngularVelocity) * g.transpose();
  p.middleCols<3>(kPosition) += dt * p.middleCols<3>(kVelocity);

  // The faster the body, the less it is trusted to go on as it did. The measure is a squared speed.
  const double speed = velocity().squaredNorm() + 2500 * angularVelocity().squaredNorm();
  // In this measure 2 rad/s count as much as 100 mm/s, since 2500 * 2² = 100².
  speedAverage = 0.5 * std::pow(speed, 10) + 0.5 * speedAverage;
  // A steady measure equal to the threshold gives a boost of 1, which doubles the noise. The
  // threshold has to be positive: unlike in PositionKalman, 0 doesn't switch the growth off.
  const double boost = std::pow(speedAverage / speedThreshold10, speedExponent10);
  const double a = (1 + boost) * translationNoise;
  const Matrix3d r = rotationMatrix();
  // The angular noise grows at most tenfold, the linear one without a bound. rotationNoise is
  // about the body's axes, hence the turn into the world's.
  const Matrix3d turn = dt * std::min(1 + boost, 10.0) * r * rotationNoise.asDiagonal() * r.transpose();

  const Matrix<double, 4, 3> g_turn = 0.5 * g * turn;
  // g holds one factor dt and turn another, so these blocks get dt³/3, dt²/2 and dt, like the
  // linear ones below.
  p.topLeftCorner<4, 4>() += 0.333333 * g * turn * g.transpose();
  p.block<4, 3>(0, kAngularVelocity) += g_turn;
  p.block<3, 4>(kAngularVelocity, 0) += g_turn.transpose();
  p.block<3, 3>(kAngularVelocity, kAngularVelocity) += turn;
  const auto diagonal = [&](int row, int column) { return p.block<3, 3>(row, column).diagonal().array(); };
  diagonal(kPosition, kPosition) += 0.666666 * dt * (0.5 * dt * dt * a);
  diagonal(kPosition, kVelocity) += 0.5 * dt * dt * a;
  diagonal(kVelocity, kPosition) += 0.5 * dt * dt * a;
  diagonal(kVelocity, kVelocity) += dt * a;
}

template <int Size>
void RigidKalman::updateBlock(int start, const Matrix<double, Size, 1>& measured,
                              const Matrix<double, Size, Size>& noise) {
  const Matrix<double, Size, Size> s = covariance.block<Size, Size>(start, start) + noise;
  const Matrix<double, kSize, Size> gain = covariance.middleCols<Size>(start) * s.inverse();
  state += gain * (measured - state.segment<Size>(start));
  // Even a measured position or velocity can shift the quaternion, through the cross covariances,
  // and an added correction changes its length.
  state.head<4>().normalize();
  covariance -= gain * covariance.middleRows<Size>(start);
}

void RigidKalman::updatePosition(const Vector3& position, const Matrix3& noise) {
  updateBlock<3>(kPosition, position, noise);
}

void RigidKalman::updateVelocity(const Vector3& velocity, const Matrix3& noise) {
  updateBlock<3>(kVelocity, velocity, noise);
}

void RigidKalman::updateAngularVelocity(const Vector3& velocity, const Matrix3& noise) {
  updateBlock<3>(kAngularVelocity, velocity, noise);
}

void RigidKalman::updateVelocities(const Vector6& angular_and_linear, const Matrix6& noise) {
  updateBlock<6>(kAngularVelocity, angular_and_linear, noise);
}

/// The measurement sees the first `Size` entries of the state through H: their difference d has the
/// innovation H d.
template <int Size, int Measured>
void RigidKalman::updateLinearized(const Matrix<double, Measured, Size>& h, const Matrix<double, Size, 1>& d,
                                   const Matrix<double, Measured, Measured>& noise) {
  const Matrix<double, Measured, Measured> s =
      h * covariance.topLeftCorner<Size, Size>() * h.transpose() + noise;
  // H is already part of this gain, so it applies to d and to the state's own rows instead of to
  // the innovation.
  const Matrix<double, kSize, Size> gain = covariance.leftCols<Size>() * h.transpose() * s.inverse() * h;
  state += gain * d;
  state.head<4>().normalize();
  covariance -= gain * covariance.topRows<Size>();
}

void RigidKalman::updateOrientation(const Matrix3& rotation, const Matrix3& noise) {
  const Quaterniond q = orientation();
  // The scale of 4 undoes the half angle: 0.1 rad about z from the identity changes the
  // quaternion's z by 0.05, and H turns that into 0.1 again. As q and -q are the same rotation,
  // the measured one must have the sign that lies nearer to q.
  updateLinearized<4, 3>(quaternionJacobian(q, 4).transpose(),
                         quaternionNearReference(rotation, q).coeffs() - q.coeffs(), noise);
}

void RigidKalman::updatePose(const Pose& pose, const Matrix6& noise) {
  const Quaterniond q = orientation();
  Matrix<double, 6, 7> h = Matrix<double, 6, 7>::Zero();
  // The rows are rotation and position, in the order of the noise; the columns are the first seven
  // entries of the state.
  h.topLeftCorner<3, 4>() = quaternionJacobian(q, 4).transpose();
  h.bottomRightCorner<3, 3>().setIdentity();
  Matrix<double, 7, 1> d;
  d << quaternionNearReference<double>(pose.linear(), q).coeffs() - q.coeffs(),
      pose.translation() - position();
  updateLinearized<7, 6>(h, d, noise);
}

void RigidKalman::damp(Seconds t, double tau) {
  const double span = (t - dampTime).count();
  if (!(span > 0)) return;

  dampTime = t;
  // Taken once, before the first update can shift the orientation that both the noise and its axes
  // refer to.
  const Matrix3d r = rotationMatrix();
  const double k = tau * tau / span;
  updateAngularVelocity(Vector3d::Zero(), r * (k * rotationNoise).asDiagonal() * r.transpose());
  updateVelocity(Vector3d::Zero(), k * translationNoise * Matrix3d::Identity());
}

void RigidKalman::applyTransform(const Pose& pose) {
  const Matrix3d r = pose.linear();
  // These three are vectors of the world, so r acts on their rows and its transpose on their
  // columns. The translation comes after the loop, or it would be turned too.
  for (int block : {kPosition, kAngularVelocity, kVelocity}) {
    covariance.middleRows<3>(block) = r * covariance.middleRows<3>(block);
    covariance.middleCols<3>(block) = covariance.middleCols<3>(block) * r.transpose();
    state.segment<3>(block) = r * state.segment<3>(block);
  }
  state.segment<3>(kPosition) += pose.translation();
  state.head<4>() = quaternionNearReference<double>(r * rotationMatrix(), orientation()).coeffs();
}

RigidKalman::Pose RigidKalman::transform() const {
  Pose pose;
  pose.linear() = rotationMatrix();
  pose.translation() = position();
  return pose;
}

Quaterniond RigidKalman::orientationAt(Seconds t) const {
  return Quaterniond((quaternionTransition(angularVelocity(), (t - time).count()) * state.head<4>()).eval());
}

RigidKalman::Pose RigidKalman::transformAt(Seconds t) const {
  Pose pose;
  pose.linear() = rotationMatrixAt(t);
  pose.translation() = positionAt(t);
  return pose;
}

RigidKalman::Matrix3 RigidKalman::rotationCovariance() const {
  const Matrix<double, 4, 3> g = quaternionJacobian(orientation(), 4);
  // The way back from the conversion in reset: the scales 4 and 1 cancel, and whatever the
  // covariance holds along the quaternion drops out.
  return g.transpose() * covariance.topLeftCorner<4, 4>() * g;
}

RigidKalman::Matrix6 RigidKalman::poseCovariance() const {
  const Matrix<double, 4, 3> g = quaternionJacobian(orientation(), 4);
  Matrix6 pose;
  pose.topLeftCorner<3, 3>() = rotationCovariance();
  pose.topRightCorner<3, 3>() = g.transpose() * covariance.block<4, 3>(0, kPosition);
  pose.bottomLeftCorner<3, 3>() = covariance.block<3, 4>(kPosition, 0) * g;
  pose.bottomRightCorner<3, 3>() = covariance.block<3, 3>(kPosition, kPosition);
  return pose;
}

double RigidKalman::mahalanobis(const Vector3& point) const {
  const Vector3d away = point - position();
  return away.dot(covariance.block<3, 3>(kPosition, kPosition).partialPivLu().solve(away));
}

void RigidKalman::inflate(double factor) {
  const Matrix<double, 4, 3> g = quaternionJacobian(orientation(), 1);
  // The factor goes to the variances of the small rotation, as scaling those of x, y, z and w
  // would depend on how the body is turned. Covariances between different entries stay as they
  // are.
  Matrix3d rotation = rotationCovariance();
  rotation.diagonal() *= factor;
  covariance.topLeftCorner<4, 4>() = g * rotation * g.transpose();
  covariance.diagonal().tail<kSize - 4>() *= factor;
}

void RigidKalman::projectOrientationCovariance() {
  const Matrix<double, 4, 3> xi = quaternionJacobian(orientation(), 2);
  // For a unit q this is I - q q'. Applied to whole rows and columns, it also clears the
  // covariances of the other entries with the quaternion's length.
  const Matrix4d across = xi * xi.transpose();
  covariance.topRows<4>() = across * covariance.topRows<4>();
  covariance.leftCols<4>() = covariance.leftCols<4>() * across.transpose();
}

/// The quaternion (s w, c) from the left, with c = cos(|w| dt / 2) and s = sin(|w| dt / 2) / |w|. The small
/// numbers give s its limit dt / 2 at rest.
Matrix4d quaternionTransition(const Vector3d& w, double dt) {
  const double speed = w.norm();
  const double s = (std::sin(0.5 * dt * speed) + 5e-7 * dt) / (speed + 1e-6);
  Matrix4d turn;
  // The product with (w, 0) from the left, for the order x, y, z, w. Half a turn about z, w = (0,
  // 0, pi) for one second, takes (0, 0, 0, 1) to (0, 0, 1, 0).
  turn << 0, -w.z(), w.y(), w.x(),  //
      w.z(), 0, -w.x(), w.y(),      //
      -w.y(), w.x(), 0, w.z(),      //
      -w.x(), -w.y(), -w.z(), 0;
  return std::cos(0.5 * dt * speed) * Matrix4d::Identity() + s * turn;
}

// For a unit q and a scale of 2 the columns are orthonormal and at right angles to q; the
// conversions back and forth and the projection above rely on it.
Matrix<double, 4, 3> quaternionJacobian(const Quaterniond& q, double scale) {
  Matrix<double, 4, 3> xi;
  xi << q.w(), q.z(), -q.y(),  //
      -q.z(), q.w(), q.x(),    //
      q.y(), -q.x(), q.w(),    //
      -q.x(), -q.y(), -q.z();
  return scale / 2 * xi;
}

/// What was measured, not the noise: a filter must be constructed before it is read.
template <>
const vesk::descriptor& vesk::get_descriptor<RigidKalman>() {
  static const descriptor fields{field(&RigidKalman::state), field(&RigidKalman::time)};
  return fields;
}

static const vesk::descriptor_entry kEntry(typeid(RigidKalman), &vesk::get_descriptor<RigidKalman>);
