#pragma once

#include <chrono>
#include <cstddef>
#include <vector>

namespace vesk {

/// A stopwatch that remembers its last measurements. Used by one thread.
class ScopeTiming {
 public:
  using Duration = std::chrono::nanoseconds;

  /// Remembers the last `window` measurements.
  explicit ScopeTiming(std::size_t window) : samples_(window) {}

  /// Does nothing while a measurement is running.
  void start();
  /// Ends the measurement and returns it; 0 when none is running.
  Duration stop();

  // Over the remembered measurements; 0 without any.
  Duration mean() const;
  Duration min() const;
  Duration max() const;
  Duration deviation() const;

 private:
  using Clock = std::chrono::steady_clock;

  std::vector<Duration> samples_;  ///< a ring, filled up to `count_`
  std::size_t next_ = 0;
  std::size_t count_ = 0;
  bool running_ = false;
  Clock::time_point started_;
};

}  // namespace vesk
