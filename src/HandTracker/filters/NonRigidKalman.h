#pragma once

#include <array>

#include "HandTracker/filters/PositionKalman.h"
#include "HandTracker/filters/RigidKalman.h"

/// Filters a hand: one rigid body, and N points that move in its frame. For a hand's 28 joints the points
/// stand in the order of `HandJoints`.
///
/// No program runs these filters: hands are as steady as the network gives them.
///
/// Constructed with its noise, reset once from a measured hand, then predicted and updated in turn; each step
/// runs the rigid part first. Points are measured and given out in the world. What `RigidKalman` says of
/// owners, units and numbers holds here, too.
template <int N>
class NonRigidKalman : public RigidKalman {
 public:
  using Points = Eigen::Matrix<float, 3, N>;
  using Covariances = std::array<Matrix3, N>;
  using FloatPose = vesk::geometry::Pose<float>;

  NonRigidKalman(double translation_noise, const Vector3& rotation_noise, double point_noise,
                 double speed_threshold, double speed_exponent, double prior_span, Seconds start);
  void setNoise(double translation_noise, const Vector3& rotation_noise, double point_noise,
                double speed_threshold, double speed_exponent);

  void reset(const Vector3& position, const Eigen::Quaterniond& orientation, const Points& measured,
             Seconds t);
  void reset(const Pose& pose, const Points& measured, Seconds t);
  void predict(Seconds step);
  void predictTo(Seconds t);
  void damp(Seconds t, double tau);
  void updatePose(const Pose& pose, const Matrix6& noise, const Points& measured,
                  const Covariances& point_noises);
  /// The body's velocities are given by how they differ from the filter's, the angular one first.
  void updateVelocities(const Vector6& increment, const Matrix6& noise, const Points& measured,
                        const Covariances& point_noises);
  /// Moves the pose, and the points within the body's frame as well.
  void applyTransform(const Pose& pose);

  Points worldPoints() const;
  Points worldPointsAt(Seconds t) const;  ///< without a change to the filter
  /// The points with these offsets (in the body's frame) added, in the world.
  Points offsetsToWorld(const Points& offsets) const;
  /// How far points of the world lie from the filtered ones, in the body's frame.
  Points residuals(const Points& world) const;
  /// From a pose relative to a point to one in the world, and back.
  FloatPose poseToWorld(int point, FloatPose pose) const;
  FloatPose poseToPoint(int point, const FloatPose& pose) const;

  std::array<PositionKalman<3>, N> points;

 private:
  Eigen::Matrix<double, 3, N> localPoints() const;
};

extern template class NonRigidKalman<28>;
