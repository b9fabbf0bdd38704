#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

namespace vesk::fake {

/// Spaces deliveries as they were recorded. One thread delivers, any thread may stop it.
class Pacer {
 public:
  /// Returns when `interval` has passed since the last delivery, or at once when there was none. Never takes
  /// longer than a second.
  void wait(std::chrono::duration<double> interval);

  /// Ends a wait; the next delivery is the first again.
  void stop();

 private:
  std::mutex mutex_;
  std::condition_variable stopped_;
  std::optional<std::chrono::steady_clock::time_point> last_delivery_;  // guarded by mutex_
};

}  // namespace vesk::fake
