#include "transport/AsioConnection.h"

#include <algorithm>
#include <asio/read.hpp>
#include <asio/write.hpp>
#include <stdexcept>
#include <string>
#include <utility>

#include "platform/CloseOnExec.h"

namespace ykt::net {
namespace {

/// The longest message just fits.
constexpr std::size_t kMaxQueued = Connection::kMaxPayload + sizeof(FrameHeader);

}  // namespace

template <class Stream>
AsioConnection<Stream>::AsioConnection(std::shared_ptr<AsioContext> context)
    : context_(std::move(context)), stream_(std::make_shared<Stream>(makeStream())) {}

template <class Stream>
AsioConnection<Stream>::AsioConnection(std::shared_ptr<AsioContext> context, Stream stream)
    : context_(std::move(context)), stream_(std::make_shared<Stream>(std::move(stream))) {
  asio::error_code error;
  vesk::platform::CloseOnExec closeOnExec;
  stream_->io_control(closeOnExec, error);
  if (!error) adoptStream(error);
  if (error) stream_->close(error);  // the client has gone already
}

template <class Stream>
AsioConnection<Stream>::~AsioConnection() {
  close();
}

template <class Stream>
void AsioConnection<Stream>::openStream(const Protocol& protocol, asio::error_code& error) {
  Stream stream = makeStream();
  stream.open(protocol, error);
  vesk::platform::CloseOnExec closeOnExec;
  if (!error) stream.io_control(closeOnExec, error);
  takeStream(std::move(stream));
}

template <class Stream>
void AsioConnection<Stream>::takeStream(Stream stream) {
  std::lock_guard lock(writeMutex_);
  ++session_;
  state_ = State::Connecting;
  stream_ = std::make_shared<Stream>(std::move(stream));
}

template <class Stream>
void AsioConnection<Stream>::handleConnect(asio::error_code error) {
  if (!error) adoptStream(error);
  if (!error) return notifyConnected();
  closeStream();
  notifyConnectFailed();
}

template <class Stream>
void AsioConnection<Stream>::adoptStream(asio::error_code& error) {
  if constexpr (std::is_same_v<Protocol, asio::ip::tcp>)
    stream_->set_option(asio::ip::tcp::no_delay(true), error);
  if (error) return;
  // Also the test whether the peer is there: a local server with too many waiting clients refuses silently.
  const auto peer = stream_->remote_endpoint(error);
  if (!error) stream_->non_blocking(true, error);
  if (error) return;

  std::lock_guard lock(peerMutex_);
  peer_ = peer;
  state_ = State::Connected;
}

template <class Stream>
std::optional<typename Stream::protocol_type::endpoint> AsioConnection<Stream>::peer() const {
  std::lock_guard lock(peerMutex_);
  return peer_;
}

template <class Stream>
void AsioConnection<Stream>::close() {
  if (isConnected()) runOnIoThread([this] { drop(session_); });
}

template <class Stream>
void AsioConnection<Stream>::drop(std::uint64_t session) {
  if (session != session_ || state_ == State::Closed) return;
  closeStream();
  disconnect();
}

template <class Stream>
void AsioConnection<Stream>::closeStream() {
  {
    std::lock_guard lock(writeMutex_);
    ++session_;
    state_ = State::Closed;
    asio::error_code ignored;
    stream_->close(ignored);
  }
  {
    std::lock_guard lock(peerMutex_);
    peer_.reset();
  }
  writing_ = false;
  waitingSince_ = Clock::time_point::max();
  for (const Write& write : std::exchange(writes_, {})) complete(write, false);
  context_->signal([] {});  // whoever waits for a frame in hand sees that its session has ended
}

template <class Stream>
void AsioConnection<Stream>::notifyConnected() {
  Connection::notifyConnected();
  startRead(allocateBuffer(sizeof(FrameHeader)), sizeof(FrameHeader));
}

template <class Stream>
std::chrono::nanoseconds AsioConnection<Stream>::sendDelay() const {
  return std::max(Clock::now() - waitingSince_.load(), Clock::duration::zero());
}

template <class Stream>
void AsioConnection<Stream>::startRead(FrameBuffer buffer, std::size_t least) {
  if (state_ != State::Connected) return;
  const auto space = asio::buffer(buffer.free(), buffer.freeSize());
  asio::async_read(*stream_, space, asio::transfer_at_least(least),
                   [self = self(), stream = stream_, session = session_.load(), buffer = std::move(buffer)](
                       const asio::error_code& error, std::size_t bytesRead) mutable {
                     if (session != self->session_) return;
                     if (error) return self->drop(session);
                     self->guard([&] {
                       const std::size_t missing = self->assembleFrames(buffer, bytesRead);
                       if (session == self->session_) self->startRead(std::move(buffer), missing);
                     });
                   });
}

template <class Stream>
bool AsioConnection<Stream>::implSendAsync(const FrameHeader& header, ByteView payload) {
  return state_ == State::Connected && write(session_, {buildFrame(header, payload), {}});
}

template <class Stream>
bool AsioConnection<Stream>::implSendSync(const FrameHeader& header, ByteView payload) {
  return sendAndWait("implSendSync", header, payload, Clock::time_point::max());
}

template <class Stream>
bool AsioConnection<Stream>::implSendTimed(const FrameHeader& header, ByteView payload,
                                           std::chrono::milliseconds timeout) {
  return sendAndWait("implSendTimed", header, payload, deadlineAfter(timeout));
}

template <class Stream>
bool AsioConnection<Stream>::sendAndWait(const char* operation, const FrameHeader& header, ByteView payload,
                                         Clock::time_point deadline) {
  if (state_ != State::Connected) return false;
  if (context_->isIoThread())
    throw std::runtime_error(std::string(operation) + " cannot be called from ASIO thread");

  const std::uint64_t session = session_;
  const auto outcome = std::make_shared<std::optional<bool>>();
  auto completed = [context = context_, outcome](bool written) {
    context->signal([&] { *outcome = written; });
  };
  if (!write(session, {buildFrame(header, payload), std::move(completed)})) return false;
  std::optional<bool> written;
  const bool ended = context_->waitUntil(deadline, [&] {
    written = *outcome;
    return written.has_value() || session != session_;
  });
  if (ended) return written.value_or(false);

  post([connection = weak_from_this(), session] {
    if (const auto late = connection.lock()) static_cast<AsioConnection&>(*late).drop(session);
  });
  return false;
}

template <class Stream>
void AsioConnection<Stream>::implSendRequest(const FrameHeader& header, ByteView payload) {
  auto completed = [this, requestId = header.requestId](bool written) {
    if (!written) completeRequest(requestId);
  };
  if (!write(session_, {buildFrame(header, payload), completed})) completeRequest(header.requestId);
}

template <class Stream>
bool AsioConnection<Stream>::write(std::uint64_t session, Write write) {
  std::unique_lock lock(writeMutex_);
  if (session != session_ || state_ != State::Connected) return false;
  if (queuedBytes_ == 0) {
    asio::error_code fullOrBroken;  // the queue will tell which
    write.sent = stream_->send(asio::buffer(write.frame.data(), write.frame.size()), 0, fullOrBroken);
    if (write.sent == write.frame.size()) {
      lock.unlock();
      if (write.completed) write.completed(true);
      return true;
    }
  }

  const std::size_t size = write.frame.capacity();  // the memory it takes, also when the message is short
  const bool fits = queuedBytes_.fetch_add(size) + size <= kMaxQueued;
  const bool begun = write.sent > 0;
  const bool posted = context_->post([self = self(), session, fits, write = std::move(write)]() mutable {
    if (fits) return self->startWrite(session, std::move(write));
    self->complete(write, false);
    self->drop(session);
  });
  if (posted) return fits;

  queuedBytes_ -= size;
  asio::error_code ignored;
  if (begun) stream_->shutdown(Stream::shutdown_both, ignored);  // nothing may follow half a frame
  return false;
}

template <class Stream>
void AsioConnection<Stream>::startWrite(std::uint64_t session, Write write) {
  if (session != session_ || state_ != State::Connected) return complete(write, false);
  writes_.push_back(std::move(write));
  if (!writing_) writeNext();
}

template <class Stream>
void AsioConnection<Stream>::writeNext() {
  writing_ = !writes_.empty();
  waitingSince_ = writing_ ? writes_.front().since : Clock::time_point::max();
  if (!writing_) return;

  Write write = std::move(writes_.front());
  writes_.pop_front();
  const auto bytes = asio::buffer(write.frame.data(), write.frame.size()) + write.sent;
  asio::async_write(*stream_, bytes,
                    [self = self(), stream = stream_, session = session_.load(), write = std::move(write)](
                        const asio::error_code& error, std::size_t /*bytesWritten*/) {
                      self->complete(write, !error);
                      if (session != self->session_) return;
                      if (error) return self->drop(session);
                      self->guard([&] { self->writeNext(); });
                    });
}

template <class Stream>
void AsioConnection<Stream>::complete(const Write& write, bool written) {
  queuedBytes_ -= write.frame.capacity();
  if (write.completed) write.completed(written);
}

template class AsioConnection<asio::ip::tcp::socket>;
template class AsioConnection<asio::local::stream_protocol::socket>;

}  // namespace ykt::net
