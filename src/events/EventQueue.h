#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <iterator>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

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
/// Events that run out do so in the order in which they were queued: a push looks at the oldest of them only,
/// and costs the same however many events wait.
template <typename E>
class EventQueue {
 public:
  explicit EventQueue(std::string name) : name_(std::move(name)) {}

  /// Does nothing after `close`.
  void push(std::shared_ptr<E> event) {
    Events stale;  // destroyed, and counted, after the lock is given up
    {
      std::lock_guard lock(mutex_);
      if (closed_) return;
      while (!perishable_.empty() && (*perishable_.front())->remainingValidity() <= kNone) {
        stale.splice(stale.end(), events_, perishable_.front());
        perishable_.pop_front();
      }

      const std::chrono::nanoseconds validity = event->remainingValidity();
      Events& destination = validity > kNone ? events_ : stale;
      destination.push_back(std::move(event));
      if (validity > kNone && validity != kNone.max()) perishable_.push_back(std::prev(events_.end()));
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
    if (!perishable_.empty() && perishable_.front() == events_.begin()) perishable_.pop_front();
    std::shared_ptr<E> oldest = std::move(events_.front());
    events_.pop_front();
    return oldest;
  }

  std::size_t size() const {
    std::lock_guard lock(mutex_);
    return events_.size();
  }

  /// Refuses further events. What is queued can still be popped.
  void close() {
    std::lock_guard lock(mutex_);
    closed_ = true;
  }

 private:
  using Events = std::list<std::shared_ptr<E>>;

  static constexpr std::chrono::nanoseconds kNone{0};

  const std::string name_;
  mutable std::mutex mutex_;  // guards all below
  std::condition_variable not_empty_;
  Events events_;
  std::deque<typename Events::iterator> perishable_;  // those of them that run out
  bool closed_ = false;
};

}  // namespace vesk
