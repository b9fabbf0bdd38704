#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>

#include "TrackingRunner/Messages.h"

namespace vesk::tracking_runner {

/// What a runner has been asked to change and hasn't changed yet.
///
/// Any thread pushes; the tracking thread takes the messages out one by one and applies them. While a model
/// is being switched the queue is held: later messages wait for the new model. What they ask of the model
/// in one tracking mode becomes one message, so that clients who change their hints faster than models load
/// keep nobody waiting.
class MessageQueue {
 public:
  using Item = std::shared_ptr<const Message>;

  /// Does nothing after `close`.
  void push(Item message);

  /// The oldest message; empty when there is none to apply now.
  Item take();
  /// The messages to apply now.
  size_t size() const;
  /// Waits for a message to apply, or until the queue is closed.
  void wait(std::chrono::milliseconds timeout);

  void hold();
  void release();
  /// Drops all messages.
  void close();

 private:
  bool ready() const { return !held_ && !messages_.empty(); }

  mutable std::mutex mutex_;  ///< guards all below
  std::condition_variable changed_;
  std::deque<Item> messages_;
  bool held_ = false;
  bool closed_ = false;
};

}  // namespace vesk::tracking_runner
