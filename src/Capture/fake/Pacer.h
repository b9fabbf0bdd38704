#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

namespace vesk::fake {

/// Spaces deliveries as they were recorded. One thread delivers, any thread may stop it.
class Pacer {
 public:
  /// Returns when `interval` has passed since the last delivery was due, or at once when there was none. So a
  /// late delivery doesn't delay the next ones, unless it came later than the next was due and more than
  /// 100 ms late. Frames and motion samples thus keep together, though their intervals differ.
  void wait(std::chrono::duration<double> interval);

  /// Ends a wait; the next delivery is the first again.
  void stop();

 private:
  std::mutex mutex_;
  std::condition_variable stopped_;
  std::optional<std::chrono::steady_clock::time_point> last_due_;  // guarded by mutex_
};

}  // namespace vesk::fake
