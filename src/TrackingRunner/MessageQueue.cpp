/*
 * Keeps the messages in one deque, oldest first, and hands out the first that may be applied now.
 * Both take and wait ask next for it, so a message that is held back doesn't end a wait. next
 * itself takes no lock and relies on its caller to hold the mutex.
 */
#include "TrackingRunner/MessageQueue.h"

#include <algorithm>
#include <utility>

namespace vesk::tracking_runner {
namespace {

bool isReload(const MessageQueue::Item& message) { return message->type() == Message::Reload; }

bool waitsForModel(const MessageQueue::Item& message) {
  switch (message->type()) {
    case Message::Reload:
    case Message::EnableMultiModelMode:
    case Message::DisableMultiModelMode:
    case Message::Exposure:
    case Message::LedPulseWidth:
      return true;
    default:
      return false;
  }
}

}  // namespace

void MessageQueue::push(Item message) {
  const std::lock_guard lock(mutex_);
  if (closed_) return;
  // Only the last message that waits for the model matters, whatever has been pushed after it.
  // Reload, Gain, Reload becomes a joined Reload and Gain, but Reload, Exposure, Reload stays as
  // three, because Exposure must keep its place between them.
  const auto last = std::find_if(messages_.rbegin(), messages_.rend(), waitsForModel);
  if (last != messages_.rend() && isReload(*last) && isReload(message)) {
    // In its place: tracking mustn't start with the old model meanwhile.
    *last = std::make_shared<ReloadMessage>(static_cast<const ReloadMessage&>(**last),
                                            static_cast<const ReloadMessage&>(*message));
  } else {
    messages_.push_back(std::move(message));
  }
  changed_.notify_all();
}

std::deque<MessageQueue::Item>::const_iterator MessageQueue::next() const {
  return std::find_if(messages_.begin(), messages_.end(),
                      [this](const Item& message) { return !model_is_held_ || !waitsForModel(message); });
}

MessageQueue::Item MessageQueue::take() {
  const std::lock_guard lock(mutex_);
  const auto oldest = next();
  if (oldest == messages_.end()) return nullptr;
  Item message = *oldest;
  messages_.erase(oldest);
  return message;
}

size_t MessageQueue::size() const {
  const std::lock_guard lock(mutex_);
  return messages_.size();
}

void MessageQueue::wait(std::chrono::milliseconds timeout) {
  std::unique_lock lock(mutex_);
  // The condition is checked before sleeping too, so a message pushed earlier isn't missed.
  changed_.wait_for(lock, timeout, [this] { return closed_ || next() != messages_.end(); });
}

void MessageQueue::holdModel() {
  const std::lock_guard lock(mutex_);
  model_is_held_ = true;
}

void MessageQueue::releaseModel() {
  const std::lock_guard lock(mutex_);
  model_is_held_ = false;
  // Messages that were held back can be taken now, without a new push to wake the waiting thread.
  changed_.notify_all();
}

void MessageQueue::close() {
  std::deque<Item> dropped;  // destroyed without the lock: messages can hold models
  // Must stay below dropped: locals are destroyed in reverse order, so the lock goes first.
  const std::lock_guard lock(mutex_);
  closed_ = true;
  dropped.swap(messages_);
  changed_.notify_all();
}

}  // namespace vesk::tracking_runner
