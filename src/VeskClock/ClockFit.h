#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

namespace vesk {

/// Converts the times of one clock to those of another, by the straight line through the last 32 pairs of
/// simultaneous readings.
///
/// Has no lock: whoever shares a fit guards it.
class ClockFit {
 public:
  static constexpr size_t kMaxSamples = 32;

  void Add(int64_t from, int64_t to) {
    samples_[next_] = {from, to};
    next_ = (next_ + 1) % kMaxSamples;
    size_ = std::min(size_ + 1, kMaxSamples);
    Fit();
  }

  /// Without a sample, thousandths.
  int64_t Convert(int64_t from) const {
    const double to = mean_to_ + slope_ * (Difference(from, origin_.from) - mean_from_);
    constexpr double kLimit = 9e18;  // within 64 bits
    return Sum(origin_.to, static_cast<int64_t>(std::clamp(to, -kLimit, kLimit)));
  }

  size_t size() const { return size_; }
  bool IsNewest(int64_t from, int64_t to) const {
    const Sample& newest = samples_[(next_ + kMaxSamples - 1) % kMaxSamples];
    return size_ > 0 && newest.from == from && newest.to == to;
  }

 private:
  struct Sample {
    int64_t from = 0;
    int64_t to = 0;
  };

  // Clocks may begin anywhere, so these wrap around.
  static double Difference(int64_t a, int64_t b) {
    return static_cast<double>(static_cast<int64_t>(static_cast<uint64_t>(a) - static_cast<uint64_t>(b)));
  }
  static int64_t Sum(int64_t a, int64_t b) {
    return static_cast<int64_t>(static_cast<uint64_t>(a) + static_cast<uint64_t>(b));
  }

  /// slope = sum (x - mean x) (y - mean y) / sum (x - mean x)^2. Computed anew each time and relative to a
  /// held sample: running sums would gather rounding errors, and large times have no digits left for
  /// microseconds.
  void Fit() {
    origin_ = samples_[size_ < kMaxSamples ? 0 : next_];  // the oldest
    double sum_from = 0;
    double sum_to = 0;
    for (size_t i = 0; i < size_; ++i) {
      sum_from += Difference(samples_[i].from, origin_.from);
      sum_to += Difference(samples_[i].to, origin_.to);
    }
    mean_from_ = sum_from / static_cast<double>(size_);
    mean_to_ = sum_to / static_cast<double>(size_);

    double covariance = 0;
    double variance = 0;
    for (size_t i = 0; i < size_; ++i) {
      const double from = Difference(samples_[i].from, origin_.from) - mean_from_;
      covariance += from * (Difference(samples_[i].to, origin_.to) - mean_to_);
      variance += from * from;
    }
    slope_ = variance > 0 ? covariance / variance : kThousandth;
  }

  static constexpr double kThousandth = 0.001;  // from nanoseconds to microseconds

  std::array<Sample, kMaxSamples> samples_;
  size_t next_ = 0;
  size_t size_ = 0;

  // The line: to = mean_to + slope (from - mean_from), relative to `origin_`.
  Sample origin_;
  double mean_from_ = 0;
  double mean_to_ = 0;
  double slope_ = kThousandth;
};

}  // namespace vesk
