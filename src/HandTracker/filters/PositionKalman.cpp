/*
 * Tracks a point's position and velocity as two halves of one state, with a common covariance.
 * predict carries both along and adds noise that grows with the speed. Measured positions and
 * velocities, among them the zero velocities of damp, go through updateBlock, which corrects the
 * whole state. The constructor sets noise, prior and times but neither state nor covariance, so
 * reset has to come before the first predict or update.
 */
#include "HandTracker/filters/PositionKalman.h"

#include <Eigen/LU>
#include <cmath>

#include "serialization/MatrixSerializer.h"

template <int N>
PositionKalman<N>::PositionKalman(double q, double speed_threshold, double speed_exponent, double c,
                                  Seconds start)
    : time(start), dampTime(start) {
  setNoise(q, speed_threshold, speed_exponent);
  velocityCovariance = c * q * Matrix::Identity();
  initialCovariance.setZero();
  // For c = 10 and q = 1000000 a position starts with c³q/3 = 3.3e8 and a velocity with cq = 1e7,
  // as much as one predict of 10 seconds adds at rest.
  initialCovariance.diagonal() << Vector::Constant(c * 0.333333 * c * c * q), Vector::Constant(c * q);
}

template <int N>
void PositionKalman<N>::setNoise(double acceleration_noise, double speed_threshold, double speed_exponent) {
  accelerationNoise = acceleration_noise;
  speedThreshold10 = std::pow(speed_threshold, 10);
  speedExponent10 = speed_exponent / 10;
}

template <int N>
void PositionKalman<N>::reset(const Vector& position, Seconds t) {
  state << position, Vector::Zero();
  covariance = initialCovariance;
  time = dampTime = t;
}

/// P = F P F' + noise, with F = (1, dt; 0, 1) in blocks.
template <int N>
void PositionKalman<N>::predict(Seconds step) {
  const double dt = step.count();
  time += step;
  state.template head<N>() += dt * velocity();
  // The columns have to see the rows already changed: that yields the term dt² times the
  // velocity's variance.
  covariance.template topRows<N>() += dt * covariance.template bottomRows<N>();
  covariance.template leftCols<N>() += dt * covariance.template rightCols<N>();

  double q = accelerationNoise;
  if (speedThreshold10 > 0) {
    // It is the squared speed that meets the threshold: a steady 200 against 10000 gives the ratio
    // 4 and, with an exponent of 0.75, a factor of 1 + 4^0.75 = 3.8. After a burst each call
    // halves the average, which takes only 5% off the added part.
    speedAverage = 0.5 * std::pow(velocity().squaredNorm(), 10) + 0.5 * speedAverage;
    q *= 1 + std::pow(speedAverage / speedThreshold10, speedExponent10);
  }
  // A negative dt takes out what the same step forwards put in, as long as q is the same.
  covariance.template topLeftCorner<N, N>().diagonal().array() += 0.666666 * dt * (0.5 * dt * dt * q);
  covariance.template topRightCorner<N, N>().diagonal().array() += 0.5 * dt * dt * q;
  covariance.template bottomLeftCorner<N, N>().diagonal().array() += 0.5 * dt * dt * q;
  covariance.template bottomRightCorner<N, N>().diagonal().array() += dt * q;
}

template <int N>
void PositionKalman<N>::updateBlock(int start, const Vector& measured, const Matrix& noise) {
  const Matrix s = covariance.template block<N, N>(start, start) + noise;
  // A variance of 4 and a noise of 1 give a gain of 0.8: the measured half moves 80% of the way
  // and keeps a variance of 0.8. The other half follows by its covariance with it.
  const Eigen::Matrix<double, 2 * N, N> gain = covariance.template middleCols<N>(start) * s.inverse();
  state += gain * (measured - state.template segment<N>(start));
  covariance -= gain * covariance.template middleRows<N>(start);
}

template <int N>
void PositionKalman<N>::damp(Seconds t, double tau) {
  const double span = (t - dampTime).count();
  if (!(span > 0)) return;
  dampTime = t;
  // The noise shrinks as the span grows, so ten short calls pull about as hard as one long one.
  updateVelocity(Vector::Zero(), tau * tau * accelerationNoise / span * Matrix::Identity());
}

template <int N>
void PositionKalman<N>::applyTransform(const Matrix& a, const Vector& offset) {
  for (int block : {0, N}) {
    state.template segment<N>(block) = a * state.template segment<N>(block);
    covariance.template middleRows<N>(block) = a * covariance.template middleRows<N>(block);
    covariance.template middleCols<N>(block) = covariance.template middleCols<N>(block) * a.transpose();
  }
  // Added after the turning, and to the position alone; an offset brings no uncertainty.
  state.template head<N>() += offset;
}

template <int N>
double PositionKalman<N>::mahalanobis(const Vector& point) const {
  const Vector away = point - position();
  return away.dot(positionCovariance().partialPivLu().solve(away));
}

template class PositionKalman<1>;
template class PositionKalman<2>;
template class PositionKalman<3>;

namespace vesk {
namespace {

/// What was measured, not the noise: a filter must be constructed before it is read.
template <int N>
const descriptor& describe() {
  using Filter = PositionKalman<N>;
  static const descriptor fields{field(&Filter::state), field(&Filter::time)};
  return fields;
}

}  // namespace

template <>
const descriptor& get_descriptor<PositionKalman<1>>() {
  return describe<1>();
}
template <>
const descriptor& get_descriptor<PositionKalman<2>>() {
  return describe<2>();
}
template <>
const descriptor& get_descriptor<PositionKalman<3>>() {
  return describe<3>();
}

}  // namespace vesk

static const vesk::descriptor_entry kEntries[]{
    {typeid(PositionKalman<1>), &vesk::get_descriptor<PositionKalman<1>>},
    {typeid(PositionKalman<2>), &vesk::get_descriptor<PositionKalman<2>>},
    {typeid(PositionKalman<3>), &vesk::get_descriptor<PositionKalman<3>>}};
