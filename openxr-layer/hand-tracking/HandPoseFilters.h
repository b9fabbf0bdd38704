#pragma once

#include <cmath>
#include <cstddef>
#include <vector>

#include "common/PoseMath.h"

/// Filters that calm what trembles. None has a lock.
namespace Zorvalith::OpenXR {

/// Smooths a value the more, the slower it moves.
class OneEuroFilter {
 public:
  OneEuroFilter(float minimumCutOff, float beta) : minimumCutOff_(minimumCutOff), beta_(beta) {}

  /// How often `Filter` is called, in Hz.
  void SetRate(double rate) { rate_ = rate; }

  float Filter(float x) {
    if (!std::isfinite(x)) return x;
    const float derivative = started_ ? static_cast<float>((x - raw_) * rate_) : 0;
    derivative_ = started_ ? Lerp(derivative_, derivative, Alpha(kDerivativeCutOff)) : derivative;
    filtered_ = started_ ? Lerp(filtered_, x, Alpha(minimumCutOff_ + beta_ * std::abs(derivative_))) : x;
    raw_ = x;
    started_ = true;
    return filtered_;
  }

 private:
  /// The weight of a new value in a low-pass filter: 1 / (1 + rate / (2 pi cutOff)).
  float Alpha(double cutOff) const {
    constexpr double kFullTurn = 6.283185307179586;
    return static_cast<float>(1 / (1 + rate_ / (kFullTurn * cutOff)));
  }

  static constexpr float kDerivativeCutOff = 1;

  float minimumCutOff_;
  float beta_;
  double rate_ = 90;
  bool started_ = false;
  float raw_ = 0;
  float filtered_ = 0;
  float derivative_ = 0;
};

/// The mean of the last values, taken `passes` times over. Lets everything through until it has seen enough.
class MovingAverageChain {
 public:
  using Values = Eigen::Matrix<float, 7, 1>;

  MovingAverageChain(int passes, int window) : stages_(passes, Stage{static_cast<size_t>(window), {}, 0}) {}

  Eigen::Vector3f Filter(const Eigen::Vector3f& value, XrTime time) {
    Values values = Values::Zero();
    values.head<3>() = value;
    return Filter(values, time).head<3>();
  }

  Pose Filter(const Pose& pose, XrTime time) {
    // q and -q are the same rotation, but their mean is nothing.
    const Eigen::Quaternionf last(output_.tail<4>());
    Values values;
    values << pose.position, OnSideOf(last, pose.orientation).coeffs();
    const Values mean = Filter(values, time);
    return {Eigen::Quaternionf(mean.tail<4>()).normalized(), mean.head<3>()};
  }

 private:
  struct Stage {
    size_t window;
    std::vector<Values> values;  ///< a ring once it is full
    size_t oldest;

    Values Push(const Values& value) {
      if (values.size() < window) {
        values.push_back(value);
      } else {
        values[oldest] = value;
        oldest = (oldest + 1) % window;
      }
      if (values.size() < window) return value;
      Values sum = Values::Zero();
      for (const Values& each : values) sum += each;
      return sum / static_cast<float>(window);
    }
  };

  /// A time that was seen gives the same result again; an earlier one passes unfiltered.
  Values Filter(const Values& value, XrTime time) {
    if (stages_.empty() || time < time_) return value;
    if (time > time_) {
      output_ = value;
      for (Stage& stage : stages_) output_ = stage.Push(output_);
      time_ = time;
    }
    return output_;
  }

  std::vector<Stage> stages_;
  Values output_ = Values::Zero();
  XrTime time_ = 0;
};

}  // namespace Zorvalith::OpenXR
