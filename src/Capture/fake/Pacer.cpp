#include "Capture/fake/Pacer.h"

#include <algorithm>

namespace vesk::fake {

void Pacer::wait(std::chrono::duration<double> interval) {
  using Clock = std::chrono::steady_clock;
  // A damaged time stamp may stand for ages, and whoever delivers may want to stop without closing the
  // device.
  const auto bounded = std::min<std::chrono::duration<double>>(interval, std::chrono::seconds(1));

  std::unique_lock lock(mutex_);
  if (last_delivery_) {
    const auto due = *last_delivery_ + std::chrono::duration_cast<Clock::duration>(bounded);
    if (stopped_.wait_until(lock, due, [this] { return !last_delivery_; })) return;
  }
  last_delivery_ = Clock::now();
}

void Pacer::stop() {
  const std::lock_guard lock(mutex_);
  last_delivery_.reset();
  stopped_.notify_all();
}

}  // namespace vesk::fake
