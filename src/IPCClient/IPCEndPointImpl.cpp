/*
 * Queues what arrives on a connection until a reader fetches it, and bounds the memory this takes.
 * onMessage copies each message in and marks those that a newer one replaces; when too many of
 * these wait, dropPassing removes the oldest. The reader calls WaitForMessage to learn the kind
 * and size of the first message, then takes it with one of the read methods. The flags about
 * images and the announced message keep dropping from tearing apart what the reader or the sender
 * has begun.
 */
#include "IPCClient/IPCEndPointImpl.h"

#include <google/protobuf/io/coded_stream.h>

#include <algorithm>
#include <stdexcept>

#include "Metrics/Clock.h"
#include "VeskCProtobuf/vesk_message.pb.h"
#include "platform/Memory.h"
#include "transport/Envelope.h"

namespace vesk::glue {
namespace {

constexpr std::int64_t kStale = 2'000'000;  // microseconds

/// Two seconds of images, or a minute of hands. An application that stops polling mustn't fill the memory.
constexpr std::int64_t kMaxPassing = 32 << 20;
constexpr std::int64_t kMaxWaiting = 512 << 20;

/// From here on, it shall leave no trace in the application's memory when it has been read.
constexpr std::int64_t kBacklog = kMaxPassing / 8;
constexpr std::size_t kLarge = 64 << 10;

/// Whether a wire message tells only how things are just now. Senders write its type first.
bool IsPassing(ykt::net::ByteView envelope) {
  google::protobuf::io::CodedInputStream fields(envelope.data(), static_cast<int>(envelope.size()));
  const auto next = [&](std::uint32_t tag) {
    std::uint32_t value = 0;
    // Zero stands for an unexpected field, for failed reading and for a value of zero. The calls
    // below each consume a field, so their order is that of the bytes.
    return fields.ReadTag() == tag && fields.ReadVarint32(&value) ? value : 0;
  };
  constexpr std::uint32_t kFirstNumber = 1 << 3;
  // Tag of a length-delimited field: its varint is the length of the event, and the next read is
  // already inside the event.
  constexpr std::uint32_t kEvent = Message::Message::kEventFieldNumber << 3 | 2;
  // A message that doesn't begin as expected counts as not passing, and so is never dropped.
  if (next(kFirstNumber) != Message::Message::Event || next(kEvent) == 0) return false;
  switch (next(kFirstNumber)) {
    case Message::Event::Frame:
    case Message::Event::HeadPose:
    case Message::Event::IMUReading:
    case Message::Event::FiducialUpdate:
      return true;
    default:
      return false;
  }
}

}  // namespace

bool IPCEndPointImpl::Send(ykt::net::ByteView envelope) {
  return connection_->send(static_cast<std::uint16_t>(TransportMessageType::Envelope), envelope);
}

bool IPCEndPointImpl::Disconnect() {
  // The weak pointer doesn't keep the client alive; the lock does so for the length of the call.
  const auto owner = owner_.lock();
  if (!owner) return false;
  owner->Disconnect();
  return true;
}

void IPCEndPointImpl::onMessage(const std::shared_ptr<ykt::net::Connection>& /*connection*/,
                                std::uint16_t type, ykt::net::ByteView payload) {
  const auto messageType = static_cast<TransportMessageType>(type);
  MessageInfo info;
  info.kind = messageType == TransportMessageType::Envelope ? MessageInfo::Envelope : MessageInfo::Part;
  info.size = payload.size();
  info.last = messageType == TransportMessageType::LastPart;
  info.timestamp = GetNowMicroseconds();
  const bool is_passing = info.kind == MessageInfo::Part || IsPassing(payload);
  // Read without the lock, so it may be slightly out of date, which affects only where the bytes
  // are stored. With more than 4 MiB of passing messages waiting, payloads above 64 KiB get pages
  // of their own.
  auto* const memory = passing_ > kBacklog && payload.size() > kLarge ? &platform::SystemPages()
                                                                      : std::pmr::new_delete_resource();
  const auto* const bytes = reinterpret_cast<const char*>(payload.data());
  // The payload is copied before the lock is taken, so the reader isn't held up by it.
  QueuedMessage message{info, is_passing, {bytes, payload.size(), memory}};
  {
    std::lock_guard lock(mutex_);
    count(message, 1);
    queue_.push_back(std::move(message));
    // Checks all waiting bytes, passing ones included. The message is already queued and counted
    // when this throws.
    if (waiting_ > kMaxWaiting)
      throw std::runtime_error("The application does not read what the tracking service sends");
    if (info.kind == MessageInfo::Part) image_arriving_ = !info.last;
    // Waits for the last part of an arriving image, whose later parts would otherwise be queued
    // without their beginning. Going down to half the limit keeps this walk through the queue
    // rare: at 33 MiB in messages of 1 MiB, 17 go and 16 stay.
    if (passing_ > kMaxPassing && !image_arriving_) dropPassing(queue_.size(), kMaxPassing / 2);
  }
  arrived_.notify_one();
}

void IPCEndPointImpl::count(const QueuedMessage& message, std::int64_t sign) {
  const auto size = sign * static_cast<std::int64_t>(message.payload.size());
  waiting_ += size;
  if (message.is_passing) passing_ += size;
}

/// Drops frames and whole images among the first messages, until no more than `left` bytes of them wait. What
/// the reader has begun with stays.
void IPCEndPointImpl::dropPassing(std::size_t end, std::int64_t left) {
  bool in_image = image_begun_;
  bool drops = false;
  Queue kept;
  for (std::size_t i = 0; i < queue_.size(); ++i) {
    QueuedMessage& message = queue_[i];
    // Decided only between images, so the parts of one share the same fate, even beyond `end`. An
    // image that the reader has begun starts with `drops` false and stays. The first message stays
    // too once announced, because the reader may have prepared for its size.
    if (!in_image) drops = i < end && passing_ > left && !(i == 0 && announced_);
    if (message.info.kind == MessageInfo::Part) in_image = !message.info.last;
    // Messages that aren't passing survive even between the parts of a dropped image, and the
    // order of the rest is kept.
    if (drops && message.is_passing)
      count(message, -1);
    else
      kept.push_back(std::move(message));
  }
  queue_.swap(kept);
}

MessageInfo IPCEndPointImpl::WaitForMessage(std::chrono::steady_clock::time_point deadline) {
  std::unique_lock lock(mutex_);
  // Checks the queue before waiting, so messages left after the connection has closed are still
  // delivered.
  arrived_.wait_until(lock, deadline, [this] { return !queue_.empty() || IsClosed(); });
  // Pins the first message against dropping until takeOldest removes it.
  announced_ = !queue_.empty();
  return announced_ ? queue_.front().info : MessageInfo();
}

void IPCEndPointImpl::WakeReader() {
  { std::lock_guard lock(mutex_); }  // a reader that has just looked must be waiting by now
  arrived_.notify_one();
}

std::optional<IPCEndPointImpl::QueuedMessage> IPCEndPointImpl::takeOldest() {
  std::lock_guard lock(mutex_);
  if (queue_.empty()) return std::nullopt;
  std::optional<QueuedMessage> oldest(std::move(queue_.front()));
  queue_.pop_front();
  count(*oldest, -1);
  // Only parts change this; an envelope between two parts leaves the image begun.
  if (oldest->info.kind == MessageInfo::Part) image_begun_ = !oldest->info.last;
  announced_ = false;
  return oldest;
}

std::uint32_t IPCEndPointImpl::ReadMessage(std::uint8_t* buffer, std::uint32_t capacity) {
  const auto message = takeOldest();
  // A message that doesn't fit is lost, since it has already left the queue. Zero can therefore
  // mean an empty queue, an empty message or a buffer that is too small; compare with the
  // announced size first.
  if (!message || message->payload.size() > capacity) return 0;
  const ykt::net::ByteView bytes = message->payload;
  std::copy(bytes.begin(), bytes.end(), buffer);
  return static_cast<std::uint32_t>(bytes.size());
}

void IPCEndPointImpl::ReadMessageToVector(std::vector<std::uint8_t>& message) {
  const auto oldest = takeOldest();
  if (!oldest) return;
  const ykt::net::ByteView bytes = oldest->payload;
  message.assign(bytes.begin(), bytes.end());
}

void IPCEndPointImpl::DropStaleMessages() {
  std::lock_guard lock(mutex_);
  const std::int64_t now = GetNowMicroseconds();
  // Finds the first envelope younger than two seconds. Image parts don't count as fresh, whatever
  // their age; without a fresh envelope, the whole queue is stale.
  const auto fresh = std::find_if(queue_.begin(), queue_.end(), [&](const QueuedMessage& message) {
    return message.info.kind == MessageInfo::Envelope && now - message.info.timestamp < kStale;
  });
  // What is left must begin with a whole image or message.
  const auto stale = static_cast<std::size_t>(fresh - queue_.begin());
  // `last` is set only on the final part of an image, so nothing is dropped unless one ends right
  // before the fresh envelope. The count is tested first, as an empty range has no predecessor.
  // The limit of -1 is below any byte count, so it never stops the dropping early.
  if (stale > 1 && std::prev(fresh)->info.last) dropPassing(stale, -1);
}

}  // namespace vesk::glue
