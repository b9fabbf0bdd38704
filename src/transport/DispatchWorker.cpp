/*
 * Frames pass from the pushing threads through a locked queue to one thread, which hands them to
 * the handler in order. Stopping leaves the queue as it is, so a later start goes on with it.
 */
#include "transport/DispatchWorker.h"

#include <utility>

namespace ykt::net {

void DispatchWorker::start() {
  if (thread_.joinable()) return;
  running_ = true;
  thread_ = vesk::platform::Thread("vesk messages", [this] { work(); });
}

void DispatchWorker::stop() {
  if (!thread_.joinable()) return;
  {
    std::lock_guard lock(mutex_);
    running_ = false;
  }
  changed_.notify_one();
  thread_.join();
}

void DispatchWorker::push(FrameBuffer frame) {
  {
    std::lock_guard lock(mutex_);
    frames_.push_back(std::move(frame));
  }
  changed_.notify_one();
}

void DispatchWorker::work() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this] { return !running_ || !frames_.empty(); });
    if (!running_) return;

    const FrameBuffer frame = std::move(frames_.front());
    frames_.pop_front();
    lock.unlock();
    // Without the lock, so that others can push while the handler runs.
    handle_(frame);
    lock.lock();
  }
}

}  // namespace ykt::net
