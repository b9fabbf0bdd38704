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
/// Any thread pushes; the tracking thread takes the messages out one by one and applies them. While it
/// switches to another model, messages that would change the model again wait, and so do those about
/// exposure, which a new tracking mode may reset. All others pass them. Changes of the model that follow one
/// another become one: only what was asked last counts, so that clients who change their minds faster than
/// models load keep nobody waiting.
class MessageQueue {
 public:
  using Item = std::shared_ptr<const Message>;

  /// Does nothing after `close`.
  void push(Item message);

  /// The oldest message; empty when there is none to apply now.
  Item take();
  size_t size() const;
  /// Waits for a message to apply, or until the queue is closed.
  void wait(std::chrono::milliseconds timeout);

  /// Lets only those pass that needn't wait for the model.
  void holdModel();
  void releaseModel();
  /// Drops all messages.
  void close();

 private:
  /// The oldest that may be applied now.
  std::deque<Item>::const_iterator next() const;

  mutable std::mutex mutex_;  ///< guards all below
  std::condition_variable changed_;
  std::deque<Item> messages_;
  bool model_is_held_ = false;
  bool closed_ = false;
};

}  // namespace vesk::tracking_runner
