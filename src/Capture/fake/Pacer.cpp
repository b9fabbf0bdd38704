#include "Capture/fake/Pacer.h"

#include <algorithm>

namespace vesk::fake {
namespace {

/// How much later than planned a busy machine may wake a thread.
constexpr std::chrono::milliseconds kUsualDelay{100};

}  // namespace

void Pacer::wait(std::chrono::duration<double> interval) {
  using Clock = std::chrono::steady_clock;
  // Whoever delivers may want to stop without closing the device.
  const auto bounded = std::chrono::duration_cast<Clock::duration>(
      std::min<std::chrono::duration<double>>(interval, std::chrono::seconds(10)));

  std::unique_lock lock(mutex_);
  if (!last_due_) {
    last_due_ = Clock::now();
    return;
  }
  const auto due = *last_due_ + bounded;
  if (stopped_.wait_until(lock, due, [this] { return !last_due_; })) return;
  const auto now = Clock::now();
  last_due_ = now > due + std::max<Clock::duration>(bounded, kUsualDelay) ? now : due;
}

void Pacer::stop() {
  const std::lock_guard lock(mutex_);
  last_due_.reset();
  stopped_.notify_all();
}

}  // namespace vesk::fake
