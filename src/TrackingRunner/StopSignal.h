#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace vesk::tracking_runner {

/// Tells the threads of a runner to end, also those that are pausing. Once given, it stays.
class StopSignal {
 public:
  void give() {
    const std::lock_guard lock(mutex_);
    given_ = true;
    changed_.notify_all();
  }

  bool given() const { return given_; }

  /// Pauses for that long, or until the signal is given.
  void pause(std::chrono::milliseconds duration) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, duration, [this] { return given(); });
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::atomic<bool> given_ = false;  ///< changed under the mutex
};

/// Lets a loop try again after a failure: ten times in a row, after ever longer pauses.
class Retries {
 public:
  static constexpr int kMost = 10;

  int count() const { return count_; }
  bool exhausted() const { return count_ == kMost; }
  void reset() { count_ = 0; }

  /// Waits 2^n ms before retry n.
  void pause(StopSignal& stop) { stop.pause(std::chrono::milliseconds(1 << ++count_)); }

 private:
  int count_ = 0;
};

}  // namespace vesk::tracking_runner
