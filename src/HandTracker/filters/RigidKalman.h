#pragma once

#include <Eigen/Core>
#include <chrono>

#include "geometry/Rotations.h"

/// An extended Kalman filter for the pose of one rigid body and its velocities.
///
/// Constructed with its noise, reset once from a measured pose, then predicted and updated in turn. A plain
/// value that belongs to one owner and one thread; nothing allocates. Positions are in millimetres here,
/// angles in radians; angular velocities and small rotations are vectors in the world's frame. The noise of an
/// update is the covariance of what was measured; an orientation's is that of a small rotation. Numbers that
/// aren't finite spread into the state.
class RigidKalman {
 public:
  using Seconds = std::chrono::duration<double>;
  using Vector3 = Eigen::Vector3d;
  using Vector6 = Eigen::Matrix<double, 6, 1>;
  using Matrix3 = Eigen::Matrix3d;
  using Matrix6 = Eigen::Matrix<double, 6, 6>;
  using Pose = vesk::geometry::Pose<double>;

  /// The noises are the spectral densities of the linear and (about the body's own axes) of the angular
  /// acceleration. They grow with the speed beyond `speed_threshold`, by the power `speed_exponent`. A reset
  /// starts as uncertain as if nothing had been measured for `prior_span` seconds.
  RigidKalman(double translation_noise, const Vector3& rotation_noise, double speed_threshold,
              double speed_exponent, double prior_span, Seconds start);
  /// Leaves the uncertainty of a reset as it is.
  void setNoise(double translation_noise, const Vector3& rotation_noise, double speed_threshold,
                double speed_exponent);

  void reset(const Vector3& position, const Eigen::Quaterniond& orientation, Seconds t);
  void reset(const Pose& pose, Seconds t);

  void predict(Seconds step);  ///< also backwards
  void predictTo(Seconds t) { predict(t - time); }

  void updatePosition(const Vector3& position, const Matrix3& noise);
  void updateVelocity(const Vector3& velocity, const Matrix3& noise);
  void updateAngularVelocity(const Vector3& velocity, const Matrix3& noise);
  void updateVelocities(const Vector6& angular_and_linear, const Matrix6& noise);
  void updateOrientation(const Matrix3& rotation, const Matrix3& noise);
  void updatePose(const Pose& pose, const Matrix6& noise);  ///< the noise of the rotation first
  /// Pulls both velocities towards zero: the less, the larger tau is.
  void damp(Seconds t, double tau);
  /// Moves the filter into another frame.
  void applyTransform(const Pose& pose);

  /// (x, y, z, w)
  Eigen::Quaterniond orientation() const { return Eigen::Quaterniond(state.head<4>()); }
  Vector3 position() const { return state.segment<3>(kPosition); }
  Vector3 angularVelocity() const { return state.segment<3>(kAngularVelocity); }
  Vector3 velocity() const { return state.segment<3>(kVelocity); }
  Vector6 velocities() const { return state.segment<6>(kAngularVelocity); }
  Matrix3 rotationMatrix() const { return orientation().toRotationMatrix(); }
  Pose transform() const;

  // Where the body will be, without a change to the filter.
  Eigen::Quaterniond orientationAt(Seconds t) const;
  Vector3 positionAt(Seconds t) const { return position() + (t - time).count() * velocity(); }
  Matrix3 rotationMatrixAt(Seconds t) const { return orientationAt(t).toRotationMatrix(); }
  Pose transformAt(Seconds t) const;

  Matrix3 rotationCovariance() const;  ///< of the orientation as a small rotation
  Matrix6 poseCovariance() const;      ///< the rotation first
  /// The squared distance of a point from the position, in standard deviations.
  double mahalanobis(const Vector3& point) const;

  /// Multiplies all variances.
  void inflate(double factor);
  /// Removes what the covariance says about the length of the quaternion.
  void projectOrientationCovariance();

  // The state's blocks; the orientation's is the first.
  static constexpr int kPosition = 4, kAngularVelocity = 7, kVelocity = 10, kSize = 13;

  Eigen::Matrix<double, kSize, 1> state;
  Eigen::Matrix<double, kSize, kSize> covariance;
  Eigen::Matrix<double, kSize, kSize> initialCovariance;  ///< diagonal, for a reset
  Seconds time;                                           ///< that the state refers to
  Seconds dampTime;                                       ///< of the last `damp`
  double translationNoise;
  Vector3 rotationNoise;
  double speedThreshold10;  ///< to the power of ten
  double speedExponent10;   ///< divided by ten
  double speedAverage = 0;  ///< of the speed to the power of ten, so that short bursts last

 private:
  template <int Size>
  void updateBlock(int start, const Eigen::Matrix<double, Size, 1>& measured,
                   const Eigen::Matrix<double, Size, Size>& noise);
  template <int Size, int Measured>
  void updateLinearized(const Eigen::Matrix<double, Measured, Size>& jacobian,
                        const Eigen::Matrix<double, Size, 1>& difference,
                        const Eigen::Matrix<double, Measured, Measured>& noise);
};

/// The matrix that turns a quaternion (x, y, z, w) by an angular velocity for some seconds.
Eigen::Matrix4d quaternionTransition(const Eigen::Vector3d& angular_velocity, double dt);

/// How a quaternion changes with a small rotation d in the world's frame, times `scale`: (d/2, 0) q.
Eigen::Matrix<double, 4, 3> quaternionJacobian(const Eigen::Quaterniond& q, double scale);
