#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <iterator>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "Metrics/StatsCounterSet.h"

namespace vesk {

/// Anything that layers tell one another. Immutable once it is queued.
class Event {
 public:
  virtual ~Event() = default;

  /// The time left in which the event is worth delivering: by default for ever.
  virtual std::chrono::nanoseconds remainingValidity() const { return std::chrono::nanoseconds::max(); }
};

/// Hands events from any number of producers to one consumer, oldest first.
///
/// There is no capacity limit. Instead, each push drops what has become stale and counts it in
/// "queue::<name>::dropped_events", so a slow consumer sheds old frames rather than falling further behind.
template <typename E>
class EventQueue {
 public:
  explicit EventQueue(std::string name) : name_(std::move(name)) {}

  /// Does nothing after `close`.
  void push(std::shared_ptr<E> event) {
    std::vector<std::shared_ptr<E>> stale;  // destroyed, and counted, after the lock is given up
    {
      std::lock_guard lock(mutex_);
      if (closed_) return;
      events_.push_back(std::move(event));

      const auto first_stale = std::stable_partition(events_.begin(), events_.end(), [](const auto& queued) {
        return queued->remainingValidity() > std::chrono::nanoseconds::zero();
      });
      if (first_stale != events_.end()) {
        stale.assign(std::make_move_iterator(first_stale), std::make_move_iterator(events_.end()));
        events_.erase(first_stale, events_.end());
      }
      not_empty_.notify_one();
    }
    if (!stale.empty())
      StatsCounterSet::instance().counter("queue::" + name_ + "::dropped_events") += stale.size();
  }

  /// The oldest event; waits for one up to the timeout, then answers an empty pointer.
  std::shared_ptr<E> pop(std::chrono::milliseconds timeout) {
    std::unique_lock lock(mutex_);
    // Even a wait of no time gives up the processor, which a busy machine may not give back for milliseconds.
    if (timeout > timeout.zero()) not_empty_.wait_for(lock, timeout, [this] { return !events_.empty(); });
    if (events_.empty()) return nullptr;
    std::shared_ptr<E> oldest = std::move(events_.front());
    events_.pop_front();
    return oldest;
  }

  /// Refuses further events. What is queued can still be popped.
  void close() {
    std::lock_guard lock(mutex_);
    closed_ = true;
  }

 private:
  const std::string name_;
  std::mutex mutex_;  // guards all below
  std::condition_variable not_empty_;
  std::deque<std::shared_ptr<E>> events_;
  bool closed_ = false;
};

}  // namespace vesk
