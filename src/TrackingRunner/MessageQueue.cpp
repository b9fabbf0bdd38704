#include "TrackingRunner/MessageQueue.h"

#include <utility>

namespace vesk::tracking_runner {
namespace {

const ReloadMessage* asReload(const MessageQueue::Item& message) {
  return message->type() == Message::Reload ? static_cast<const ReloadMessage*>(message.get()) : nullptr;
}

/// Each change of the tracking mode is answered, so none may vanish.
bool canJoin(const ReloadMessage& first, const ReloadMessage& second) {
  return !first.tracking_mode || !second.tracking_mode || first.tracking_mode == second.tracking_mode;
}

}  // namespace

void MessageQueue::push(Item message) {
  const std::lock_guard lock(mutex_);
  if (closed_) return;
  const ReloadMessage* last = messages_.empty() ? nullptr : asReload(messages_.back());
  const ReloadMessage* next = asReload(message);
  if (last && next && canJoin(*last, *next))
    messages_.back() = std::make_shared<ReloadMessage>(*last, *next);
  else
    messages_.push_back(std::move(message));
  changed_.notify_all();
}

MessageQueue::Item MessageQueue::take() {
  const std::lock_guard lock(mutex_);
  if (!ready()) return nullptr;
  Item oldest = std::move(messages_.front());
  messages_.pop_front();
  return oldest;
}

size_t MessageQueue::size() const {
  const std::lock_guard lock(mutex_);
  return held_ ? 0 : messages_.size();
}

void MessageQueue::wait(std::chrono::milliseconds timeout) {
  std::unique_lock lock(mutex_);
  changed_.wait_for(lock, timeout, [this] { return closed_ || ready(); });
}

void MessageQueue::hold() {
  const std::lock_guard lock(mutex_);
  held_ = true;
}

void MessageQueue::release() {
  const std::lock_guard lock(mutex_);
  held_ = false;
  changed_.notify_all();
}

void MessageQueue::close() {
  std::deque<Item> dropped;  // destroyed without the lock: messages can hold models
  const std::lock_guard lock(mutex_);
  closed_ = true;
  dropped.swap(messages_);
  changed_.notify_all();
}

}  // namespace vesk::tracking_runner
