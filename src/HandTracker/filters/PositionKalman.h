#pragma once

#include <Eigen/Core>
#include <chrono>

/// A Kalman filter for a point in N dimensions (1, 2 or 3) that keeps its velocity but for noise.
///
/// Constructed with its noise, reset once from a position, then predicted and updated in turn. A plain value
/// that belongs to one owner and one thread; nothing allocates. Numbers that aren't finite spread into the
/// state.
template <int N>
class PositionKalman {
 public:
  using Seconds = std::chrono::duration<double>;
  using Vector = Eigen::Matrix<double, N, 1>;
  using Matrix = Eigen::Matrix<double, N, N>;

  /// The noise is the spectral density of the acceleration. It grows with the squared speed beyond
  /// `speed_threshold`, by the power `speed_exponent`; never with a threshold of 0. A reset starts as
  /// uncertain as if nothing had been measured for `prior_span` seconds.
  explicit PositionKalman(double acceleration_noise = 1000000, double speed_threshold = 10000,
                          double speed_exponent = 0.75, double prior_span = 10, Seconds start = Seconds(0));
  /// Leaves the uncertainty of a reset as it is.
  void setNoise(double acceleration_noise, double speed_threshold, double speed_exponent);

  void reset(const Vector& position, Seconds t);
  void predict(Seconds step);  ///< also backwards
  void predictTo(Seconds t) { predict(t - time); }

  void updatePosition(const Vector& position, const Matrix& noise) { updateBlock(0, position, noise); }
  void updateVelocity(const Vector& velocity, const Matrix& noise) { updateBlock(N, velocity, noise); }
  void zeroVelocity() { updateVelocity(Vector::Zero(), velocityCovariance); }
  /// Pulls the velocity towards zero: the less, the larger tau is.
  void damp(Seconds t, double tau);
  void inflate(double factor) { covariance.diagonal() *= factor; }
  /// Moves the filter into another frame: x becomes a x + offset.
  void applyTransform(const Matrix& a, const Vector& offset);

  Vector position() const { return state.template head<N>(); }
  Vector velocity() const { return state.template tail<N>(); }
  Vector positionAt(Seconds t) const { return position() + (t - time).count() * velocity(); }
  Matrix positionCovariance() const { return covariance.template topLeftCorner<N, N>(); }
  /// The squared distance of a point from the position, in standard deviations.
  double mahalanobis(const Vector& point) const;

  Eigen::Matrix<double, 2 * N, 1> state;  ///< position and velocity
  Eigen::Matrix<double, 2 * N, 2 * N> covariance;
  Eigen::Matrix<double, 2 * N, 2 * N> initialCovariance;  ///< diagonal, for a reset
  Matrix velocityCovariance;                              ///< of the measurement in `zeroVelocity`
  Seconds time;                                           ///< that the state refers to
  Seconds dampTime;                                       ///< of the last `damp`
  double accelerationNoise;
  double speedThreshold10;  ///< to the power of ten
  double speedExponent10;   ///< divided by ten
  double speedAverage = 0;  ///< of the squared speed to the power of ten, so that short bursts last

 private:
  void updateBlock(int start, const Vector& measured, const Matrix& noise);
};

extern template class PositionKalman<1>;
extern template class PositionKalman<2>;
extern template class PositionKalman<3>;
