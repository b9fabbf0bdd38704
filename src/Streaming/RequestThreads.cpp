#include "Streaming/RequestThreads.h"

#include <utility>

namespace vesk {

RequestThreads::RequestThreads() {
  for (int i = 0; i < 4; ++i) threads_.emplace_back("control request", [this] { work(); });
}

RequestThreads::~RequestThreads() { stop({}); }

void RequestThreads::post(std::function<void()> request) {
  {
    const std::lock_guard lock(mutex_);
    if (stopped_) return;
    waiting_.push_back(std::move(request));
  }
  changed_.notify_all();
}

void RequestThreads::stop(std::chrono::milliseconds patience) {
  std::unique_lock lock(mutex_);
  stopped_ = true;
  waiting_.clear();
  changed_.notify_all();
  changed_.wait_for(lock, patience, [this] { return in_hand_ == 0; });
}

bool RequestThreads::areBusy() const {
  const std::lock_guard lock(mutex_);
  return in_hand_ != 0;
}

void RequestThreads::work() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this] { return stopped_ || !waiting_.empty(); });
    if (stopped_) return;

    std::function<void()> request = std::move(waiting_.front());
    waiting_.pop_front();
    ++in_hand_;
    lock.unlock();
    request();
    request = nullptr;  // with all that it holds
    lock.lock();
    --in_hand_;
    changed_.notify_all();
  }
}

}  // namespace vesk
