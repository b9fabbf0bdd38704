/*
 * Measures intervals between start and stop and keeps the newest in a ring, from which the
 * statistics are worked out on demand. They don't depend on the order of the samples, so they read
 * the first `count_` slots wherever the ring stands.
 */
#include "Metrics/ScopeTiming.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vesk {

void ScopeTiming::start() {
  if (running_) return;
  started_ = Clock::now();
  running_ = true;
}

ScopeTiming::Duration ScopeTiming::stop() {
  if (!running_) return Duration::zero();
  running_ = false;
  const Duration elapsed = Clock::now() - started_;
  // A window of 0 keeps nothing, and the remainder below would divide by zero.
  if (!samples_.empty()) {
    samples_[next_] = elapsed;
    next_ = (next_ + 1) % samples_.size();
    // With a window of 3, the fourth stop overwrites slot 0, moves `next_` to 1 and leaves
    // `count_` at 3.
    count_ = std::min(count_ + 1, samples_.size());
  }
  return elapsed;
}

ScopeTiming::Duration ScopeTiming::mean() const {
  if (count_ == 0) return Duration::zero();
  return std::accumulate(samples_.begin(), samples_.begin() + count_, Duration::zero()) / count_;
}

ScopeTiming::Duration ScopeTiming::min() const {
  return count_ == 0 ? Duration::zero() : *std::min_element(samples_.begin(), samples_.begin() + count_);
}

ScopeTiming::Duration ScopeTiming::max() const {
  return count_ == 0 ? Duration::zero() : *std::max_element(samples_.begin(), samples_.begin() + count_);
}

ScopeTiming::Duration ScopeTiming::deviation() const {
  if (count_ < 2) return Duration::zero();
  const Duration centre = mean();
  double squares = 0;
  for (std::size_t i = 0; i < count_; ++i) squares += std::pow((samples_[i] - centre).count(), 2.0);
  // Divides by the full count: samples of 2 and 4 ns have the mean 3, squares adding up to 2, and
  // a deviation of 1 ns.
  return Duration(static_cast<Duration::rep>(std::sqrt(squares / static_cast<double>(count_))));
}

}  // namespace vesk
