#include "transport/Connection.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "transport/AsioContext.h"
#include "transport/DispatchWorker.h"

namespace ykt::net {
namespace {

constexpr std::uint8_t kReplyBit = 0x80;
constexpr std::uint16_t kNoHandler = 0xFFFF;  // the type of the reply to a request that nobody handles

FrameHeader headerFor(std::uint16_t type, std::uint8_t requestId, ByteView payload) {
  return {1, type, requestId, static_cast<std::uint32_t>(payload.size())};
}

FrameHeader readHeader(const std::uint8_t* bytes) {
  FrameHeader header;
  std::memcpy(&header, bytes, sizeof header);
  return header;
}

}  // namespace

Connection::Connection() = default;
Connection::~Connection() = default;

bool Connection::send(std::uint16_t type, ByteView payload, std::uint8_t requestId) {
  const Frame frame{headerFor(type, requestId, payload), payload};
  return implSendAsync(&frame, 1, {});
}

bool Connection::answer(std::uint16_t type, ByteView payload, std::uint8_t requestId) {
  const Frame frame{headerFor(type, requestId, payload), payload};
  const int work = workFor(payload.size());
  beginWork(work);
  const bool sent = implSendAsync(&frame, 1, [this, work](bool) { endWork(work); });
  if (!sent) endWork(work);
  return sent;
}

bool Connection::sendTogether(const std::vector<Message>& messages) {
  std::array<Frame, kMostTogether> frames;
  if (messages.size() > frames.size()) throw std::length_error("Too many messages to send together");
  std::transform(messages.begin(), messages.end(), frames.begin(), [](const Message& message) {
    return Frame{headerFor(message.type, 0, message.payload), message.payload};
  });
  return implSendAsync(frames.data(), messages.size(), {});
}

bool Connection::sendSync(std::uint16_t type, ByteView payload, std::uint8_t requestId) {
  return implSendSync({headerFor(type, requestId, payload), payload});
}

bool Connection::sendTimed(std::uint16_t type, ByteView payload, std::chrono::milliseconds timeout,
                           std::uint8_t requestId) {
  return implSendTimed({headerFor(type, requestId, payload), payload}, timeout);
}

std::future<DataBuffer> Connection::request(std::uint16_t type, ByteView payload) {
  return makeRequest(takeRequestId(), type, payload);
}

DataBuffer Connection::requestTimed(std::uint16_t type, ByteView payload, std::chrono::milliseconds timeout) {
  const std::uint8_t requestId = takeRequestId();
  auto reply = makeRequest(requestId, type, payload);
  if (reply.wait_until(deadlineAfter(timeout)) != std::future_status::ready) completeRequest(requestId);
  return reply.get();
}

std::uint8_t Connection::takeRequestId() {
  std::uint8_t requestId = 0;
  while (requestId == 0) requestId = nextRequestId_++ & ~kReplyBit;
  return requestId;
}

std::future<DataBuffer> Connection::makeRequest(std::uint8_t requestId, std::uint16_t type,
                                                ByteView payload) {
  std::promise<DataBuffer> promise;
  auto reply = promise.get_future();
  if (isConnected() && registerPendingRequest(requestId, promise)) {
    implSendRequest({headerFor(type, requestId, payload), payload});
  } else {
    promise.set_value({});
  }
  return reply;
}

bool Connection::registerPendingRequest(std::uint8_t requestId, std::promise<DataBuffer>& reply) {
  std::lock_guard lock(requestMutex_);
  auto& slot = pendingRequests_[requestId];
  if (slot) return false;  // as many requests wait as there are ids
  slot = std::move(reply);
  return true;
}

void Connection::completeRequest(std::uint8_t requestId, ByteView reply) {
  std::optional<std::promise<DataBuffer>> promise;
  {
    std::lock_guard lock(requestMutex_);
    promise.swap(pendingRequests_[requestId]);
  }
  if (promise) promise->set_value(DataBuffer(reply.begin(), reply.end()));
}

bool Connection::addMessageObserver(std::uint16_t type, MessageObserver* observer) {
  bool added = false;
  runOnIoThread([&] {
    std::lock_guard lock(receiverMutex_);
    added = messageObservers_[type].add(observer);
  });
  return added;
}

bool Connection::removeMessageObserver(std::uint16_t type, MessageObserver* observer) {
  bool removed = false;
  runOnIoThread([&] {
    std::lock_guard lock(receiverMutex_);
    removed = messageObservers_[type].remove(observer);
  });
  return removed;
}

bool Connection::setRequestHandler(std::uint16_t type, MessageObserver* handler) {
  runOnIoThread([&] {
    std::lock_guard lock(receiverMutex_);
    requestHandlers_[type] = handler;
  });
  return true;
}

bool Connection::removeRequestHandler(std::uint16_t type) {
  bool removed = false;
  runOnIoThread([&] {
    std::lock_guard lock(receiverMutex_);
    removed = requestHandlers_.erase(type) != 0;
  });
  return removed;
}

void Connection::setDispatchedObserver(std::uint16_t type, MessageObserver* key) {
  runOnIoThread([&] {
    removeDispatchedObserver(type);
    if (key == nullptr) return;

    dispatchedObservers_[type] = key;
    auto& worker = dispatchWorkers_[key];
    if (!worker)
      worker = std::make_unique<DispatchWorker>([this](const FrameBuffer& frame) { processOnWorker(frame); });
    if (isConnected()) worker->start();
  });
}

void Connection::removeDispatchedObserver(std::uint16_t type) {
  runOnIoThread([&] {
    const auto route = dispatchedObservers_.find(type);
    if (route == dispatchedObservers_.end()) return;

    MessageObserver* const key = route->second;
    dispatchedObservers_.erase(route);
    const bool shared = std::any_of(dispatchedObservers_.begin(), dispatchedObservers_.end(),
                                    [&](const auto& other) { return other.second == key; });
    if (!shared) dispatchWorkers_.erase(key);
  });
}

bool Connection::setDispatchedRequestHandler(std::uint16_t type, MessageObserver* handler,
                                             MessageObserver* key) {
  setDispatchedObserver(type, key);
  return setRequestHandler(type, handler);
}

void Connection::removeMessageType(std::uint16_t type) {
  runOnIoThread([&] {
    removeRequestHandler(type);
    {
      std::lock_guard lock(receiverMutex_);
      messageObservers_.erase(type);
    }
    removeDispatchedObserver(type);
  });
}

void Connection::endWork(int amount) {
  const int before = work_.fetch_sub(amount);
  if (before >= kMostWork && before - amount < kMostWork) resumeReading();
}

bool Connection::addConnectStatusListener(ConnectStatusListener* listener) {
  bool added = false;
  runOnIoThread([&] { added = listeners_.add(listener); });
  return added;
}

bool Connection::removeConnectStatusListener(ConnectStatusListener* listener) {
  bool removed = false;
  runOnIoThread([&] { removed = listeners_.remove(listener); });
  return removed;
}

void Connection::notifyConnected() {
  const auto self = shared_from_this();
  for (const auto& [key, worker] : dispatchWorkers_) worker->start();
  if (statusListener_ != nullptr) statusListener_->onConnected(self);
  tellListeners([self](ConnectStatusListener& listener) { listener.onConnected(self); });
}

void Connection::notifyConnectFailed() {
  const auto self = shared_from_this();
  if (statusListener_ != nullptr) statusListener_->onConnectFailed(self);
  tellListeners([self](ConnectStatusListener& listener) { listener.onConnectFailed(self); });
}

void Connection::disconnect() {
  for (std::uint8_t requestId = 0; requestId < kReplyBit; ++requestId) completeRequest(requestId);
  for (const auto& [key, worker] : dispatchWorkers_) worker->stop();

  const auto self = weak_from_this();
  if (statusListener_ != nullptr) statusListener_->onDisconnected(self);
  tellListeners([self](ConnectStatusListener& listener) { listener.onDisconnected(self); });
}

void Connection::tellListeners(std::function<void(ConnectStatusListener&)> news) {
  const auto self = weak_from_this().lock();
  if (!self) return;  // nobody holds this connection any more
  post([self, listeners = listeners_.all(), news = std::move(news)] {
    for (ConnectStatusListener* listener : listeners)
      if (self->listeners_.contains(listener)) news(*listener);
  });
}

std::size_t Connection::assembleFrames(FrameBuffer& buffer, std::size_t bytesRead) {
  buffer.grow(bytesRead);
  const std::uint64_t session = session_;
  ByteView rest(buffer.data(), buffer.size());
  std::size_t frameSize = sizeof(FrameHeader);  // as far as it is known

  while (rest.size() >= sizeof(FrameHeader)) {
    const FrameHeader header = readHeader(rest.data());
    const std::uint32_t length = header.length;
    if (length > maxPayload_)
      throw std::runtime_error(fmt::format("{} announces a message of {} bytes, more than the {} allowed",
                                           describe(), length, maxPayload_));
    frameSize = sizeof header + length;
    if (rest.size() < frameSize) break;

    receiveFrame(header, {rest.data() + sizeof header, length});
    if (session != session_) return 0;  // a receiver has closed the connection
    rest = {rest.data() + frameSize, rest.size() - frameSize};
    frameSize = sizeof header;
  }

  buffer.keepLast(rest.size(), std::max(frameSize, kLeastRead));
  return frameSize - buffer.size();
}

void Connection::receiveFrame(const FrameHeader& header, ByteView payload) {
  if (header.version != 1) return;
  if ((header.requestId & kReplyBit) != 0) return completeRequest(header.requestId & ~kReplyBit, payload);

  const auto route = dispatchedObservers_.find(std::uint16_t{header.type});
  if (route == dispatchedObservers_.end()) return processFrame(header, payload);
  FrameBuffer frame(sizeof header + payload.size());
  frame.append({&header, sizeof header});
  frame.append(payload);
  dispatchWorkers_.at(route->second)->push(std::move(frame));
}

void Connection::processOnWorker(const FrameBuffer& frame) {
  try {
    processFrame(readHeader(frame.data()),
                 {frame.data() + sizeof(FrameHeader), frame.size() - sizeof(FrameHeader)});
  } catch (...) {
    // On the io thread, the same failure would end the connection too.
    post([self = weak_from_this(), error = std::current_exception()] {
      if (const auto connection = self.lock()) connection->close();
      std::rethrow_exception(error);
    });
  }
}

void Connection::processFrame(const FrameHeader& header, ByteView payload) {
  const std::uint16_t type = header.type;
  const auto self = weak_from_this().lock();
  if (!self) return;  // a worker's last frame, while the connection is destroyed

  if (header.requestId == 0) {
    for (MessageObserver* observer : messageObservers(type))
      if (isObserved(type, observer)) observer->onMessage(self, type, payload);
    return;
  }

  DataBuffer reply;
  MessageObserver* const handler = requestHandler(type);
  if (handler != nullptr) handler->onRequest(self, type, payload, reply);
  answer(handler != nullptr ? type : kNoHandler, reply, header.requestId | kReplyBit);
}

MessageObserver* Connection::requestHandler(std::uint16_t type) {
  std::lock_guard lock(receiverMutex_);
  const auto found = requestHandlers_.find(type);
  return found == requestHandlers_.end() ? nullptr : found->second;
}

std::vector<MessageObserver*> Connection::messageObservers(std::uint16_t type) {
  std::lock_guard lock(receiverMutex_);
  const auto found = messageObservers_.find(type);
  return found == messageObservers_.end() ? std::vector<MessageObserver*>() : found->second.all();
}

bool Connection::isObserved(std::uint16_t type, MessageObserver* observer) {
  std::lock_guard lock(receiverMutex_);
  return messageObservers_[type].contains(observer);
}

}  // namespace ykt::net
