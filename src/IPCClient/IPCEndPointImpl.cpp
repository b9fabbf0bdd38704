#include "IPCClient/IPCEndPointImpl.h"

#include <algorithm>
#include <stdexcept>

#include "Metrics/Clock.h"
#include "transport/Envelope.h"

namespace vesk::glue {
namespace {

constexpr std::int64_t kStale = 2'000'000;  // microseconds

/// An application that lets more pile up has stopped reading: its messages must not fill the memory.
constexpr std::size_t kMaxWaiting = 512 << 20;

}  // namespace

bool IPCEndPointImpl::Send(ykt::net::ByteView envelope) {
  return connection_->send(static_cast<std::uint16_t>(TransportMessageType::Envelope), envelope);
}

bool IPCEndPointImpl::Disconnect() {
  const auto owner = owner_.lock();
  if (!owner) return false;
  owner->Disconnect();
  return true;
}

void IPCEndPointImpl::onMessage(const std::shared_ptr<ykt::net::Connection>& /*connection*/,
                                std::uint16_t type, ykt::net::ByteView payload) {
  const auto messageType = static_cast<TransportMessageType>(type);
  QueuedMessage message;
  message.info.kind =
      messageType == TransportMessageType::Envelope ? MessageInfo::Envelope : MessageInfo::Part;
  message.info.size = payload.size();
  message.info.last = messageType == TransportMessageType::LastPart;
  message.info.timestamp = GetNowMicroseconds();
  message.payload.assign(payload.begin(), payload.end());
  {
    std::lock_guard lock(mutex_);
    if (waiting_ + payload.size() > kMaxWaiting)
      throw std::runtime_error("The application does not read what the tracking service sends");
    waiting_ += payload.size();
    queue_.push_back(std::move(message));
  }
  arrived_.notify_one();
}

MessageInfo IPCEndPointImpl::WaitForMessage(std::chrono::steady_clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  arrived_.wait_until(lock, deadline, [this] { return !queue_.empty() || IsClosed(); });
  return queue_.empty() ? MessageInfo() : queue_.front().info;
}

void IPCEndPointImpl::WakeReader() {
  { std::lock_guard lock(mutex_); }  // a reader that has just looked must be waiting by now
  arrived_.notify_one();
}

std::uint32_t IPCEndPointImpl::ReadMessage(std::uint8_t* buffer, std::uint32_t capacity) {
  std::vector<std::uint8_t> message;
  ReadMessageToVector(message);
  if (message.size() > capacity) return 0;
  std::copy(message.begin(), message.end(), buffer);
  return static_cast<std::uint32_t>(message.size());
}

void IPCEndPointImpl::ReadMessageToVector(std::vector<std::uint8_t>& message) {
  std::lock_guard lock(mutex_);
  if (!queue_.empty()) message = takeOldest();
}

std::vector<std::uint8_t> IPCEndPointImpl::takeOldest() {
  std::vector<std::uint8_t> payload = std::move(queue_.front().payload);
  waiting_ -= payload.size();
  queue_.pop_front();
  return payload;
}

bool IPCEndPointImpl::DropStaleMessages() {
  std::lock_guard lock(mutex_);
  const std::int64_t now = GetNowMicroseconds();
  const auto fresh = std::find_if(queue_.begin(), queue_.end(), [&](const QueuedMessage& message) {
    return message.info.kind == MessageInfo::Envelope && now - message.info.timestamp < kStale;
  });
  // What is left must begin with a whole image or message.
  auto stale = fresh - queue_.begin();
  if (stale <= 1 || !std::prev(fresh)->info.last) return false;
  const bool envelopes = std::any_of(queue_.begin(), fresh, [](const QueuedMessage& message) {
    return message.info.kind == MessageInfo::Envelope;
  });
  while (stale-- > 0) takeOldest();
  return envelopes;
}

}  // namespace vesk::glue
