#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace vesk::tracking_runner {

/// A mutex that serves its waiters in the order in which they came.
///
/// The tracking thread gives it up for moments only when a model is slower than the camera; with a plain
/// mutex it would take it again before anybody else has woken up.
class FairMutex {
 public:
  void lock() {
    std::unique_lock lock(mutex_);
    const uint64_t ticket = next_ticket_++;
    turn_.wait(lock, [&] { return ticket == now_serving_; });
  }

  void unlock() {
    const std::lock_guard lock(mutex_);
    ++now_serving_;
    turn_.notify_all();
  }

 private:
  std::mutex mutex_;  ///< guards both numbers
  std::condition_variable turn_;
  uint64_t next_ticket_ = 0;
  uint64_t now_serving_ = 0;
};

}  // namespace vesk::tracking_runner
