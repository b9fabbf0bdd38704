#include "HandTracker/filters/NonRigidKalman.h"

#include <Eigen/LU>

#include "serialization/serializers.h"

template <int N>
NonRigidKalman<N>::NonRigidKalman(double translation_noise, const Vector3& rotation_noise, double point_noise,
                                  double speed_threshold, double speed_exponent, double prior_span,
                                  Seconds start)
    : RigidKalman(translation_noise, rotation_noise, speed_threshold, speed_exponent, prior_span, start) {
  points.fill(PositionKalman<3>(point_noise, speed_threshold, speed_exponent, prior_span, start));
}

template <int N>
void NonRigidKalman<N>::setNoise(double translation_noise, const Vector3& rotation_noise, double point_noise,
                                 double speed_threshold, double speed_exponent) {
  RigidKalman::setNoise(translation_noise, rotation_noise, speed_threshold, speed_exponent);
  for (auto& point : points) point.setNoise(point_noise, speed_threshold, speed_exponent);
}

template <int N>
void NonRigidKalman<N>::reset(const Vector3& position, const Eigen::Quaterniond& orientation,
                              const Points& measured, Seconds t) {
  RigidKalman::reset(position, orientation, t);
  const Pose to_body = transform().inverse();
  for (int i = 0; i < N; ++i) points[i].reset(to_body * measured.col(i).template cast<double>(), t);
}

template <int N>
void NonRigidKalman<N>::reset(const Pose& pose, const Points& measured, Seconds t) {
  const auto identity = Eigen::Quaterniond::Identity();
  reset(pose.translation(), vesk::geometry::quaternionNearReference<double>(pose.linear(), identity),
        measured, t);
}

template <int N>
void NonRigidKalman<N>::predict(Seconds step) {
  RigidKalman::predict(step);
  for (auto& point : points) point.predict(step);
}

template <int N>
void NonRigidKalman<N>::predictTo(Seconds t) {
  RigidKalman::predictTo(t);
  for (auto& point : points) point.predictTo(t);
}

template <int N>
void NonRigidKalman<N>::damp(Seconds t, double tau) {
  RigidKalman::damp(t, tau);
  for (auto& point : points) point.damp(t, tau);
}

template <int N>
void NonRigidKalman<N>::updatePose(const Pose& pose, const Matrix6& noise, const Points& measured,
                                   const Covariances& point_noises) {
  RigidKalman::updatePose(pose, noise);
  const Pose to_body = pose.inverse();  // of the measured pose: the points were measured along with it
  for (int i = 0; i < N; ++i)
    points[i].updatePosition(to_body * measured.col(i).template cast<double>(),
                             to_body.linear() * point_noises[i] * to_body.linear().transpose());
}

template <int N>
void NonRigidKalman<N>::updateVelocities(const Vector6& increment, const Matrix6& noise,
                                         const Points& measured, const Covariances& point_noises) {
  const Vector6 velocities = this->velocities() + increment;
  RigidKalman::updateVelocities(velocities, noise);
  const Matrix3 to_body = rotationMatrix().inverse();
  for (int i = 0; i < N; ++i)
    points[i].updateVelocity(
        to_body * (measured.col(i).template cast<double>() - velocities.template tail<3>()),
        to_body * point_noises[i] * to_body.transpose());
}

template <int N>
void NonRigidKalman<N>::applyTransform(const Pose& pose) {
  RigidKalman::applyTransform(pose);
  for (auto& point : points) point.applyTransform(pose.linear(), pose.translation());
}

template <int N>
Eigen::Matrix<double, 3, N> NonRigidKalman<N>::localPoints() const {
  Eigen::Matrix<double, 3, N> local;
  for (int i = 0; i < N; ++i) local.col(i) = points[i].position();
  return local;
}

template <int N>
typename NonRigidKalman<N>::Points NonRigidKalman<N>::worldPoints() const {
  return (transform() * localPoints()).template cast<float>();
}

template <int N>
typename NonRigidKalman<N>::Points NonRigidKalman<N>::worldPointsAt(Seconds t) const {
  const Pose pose = transformAt(t);
  Points world;
  for (int i = 0; i < N; ++i) world.col(i) = (pose * points[i].positionAt(t)).template cast<float>();
  return world;
}

template <int N>
typename NonRigidKalman<N>::Points NonRigidKalman<N>::offsetsToWorld(const Points& offsets) const {
  return transform().template cast<float>() * (localPoints().template cast<float>() + offsets);
}

template <int N>
typename NonRigidKalman<N>::Points NonRigidKalman<N>::residuals(const Points& world) const {
  return transform().inverse().template cast<float>() * world - localPoints().template cast<float>();
}

template <int N>
typename NonRigidKalman<N>::FloatPose NonRigidKalman<N>::poseToWorld(int point, FloatPose pose) const {
  pose.translation() += points[point].position().template cast<float>();
  return transform().template cast<float>() * pose;
}

template <int N>
typename NonRigidKalman<N>::FloatPose NonRigidKalman<N>::poseToPoint(int point, const FloatPose& pose) const {
  FloatPose local = transform().inverse().template cast<float>() * pose;
  local.translation() -= points[point].position().template cast<float>();
  return local;
}

template class NonRigidKalman<28>;

template <>
const vesk::descriptor& vesk::get_descriptor<NonRigidKalman<28>>() {
  using Filter = NonRigidKalman<28>;
  // The rigid part stands at the beginning of the object.
  static const descriptor fields{{&get_field_serializer<RigidKalman>(), nullptr, 0, 0},
                                 field(&Filter::points)};
  return fields;
}

static const vesk::descriptor_entry kEntry(typeid(NonRigidKalman<28>),
                                           &vesk::get_descriptor<NonRigidKalman<28>>);
