#include "transport/AsioConnection.h"

#include <algorithm>
#include <asio/read.hpp>
#include <asio/steady_timer.hpp>
#include <new>
#include <stdexcept>
#include <string>
#include <utility>

#include "platform/CloseOnExec.h"
#include "platform/UntakenBytes.h"

namespace ykt::net {
namespace {

constexpr std::size_t kMostUnsent = 8 << 20;
/// After a peer had too much work waiting. Whoever asks without a pause shall not keep the processor busy.
constexpr std::chrono::milliseconds kBreather{50};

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
void AsioConnection<Stream>::finish() {
  std::lock_guard lock(writeMutex_);
  if (state_ == State::Connected) stopWriting();
}

template <class Stream>
void AsioConnection<Stream>::drop(std::uint64_t session) {
  if (session != session_ || state_ == State::Closed) return;
  closeStream();
  disconnect();
}

template <class Stream>
void AsioConnection<Stream>::closeStream() {
  std::vector<Completion> unsent;
  {
    std::lock_guard lock(writeMutex_);
    ++session_;
    state_ = State::Closed;
    asio::error_code ignored;
    stream_->close(ignored);
    unsent = unsent_.clear();
  }
  {
    std::lock_guard lock(peerMutex_);
    peer_.reset();
  }
  pausedRead_.reset();
  for (const Completion& completed : unsent) completed(false);
  context_->signal([] {});  // whoever waits for a frame in hand sees that its session has ended
}

template <class Stream>
void AsioConnection<Stream>::notifyConnected() {
  Connection::notifyConnected();
  startRead({FrameBuffer(kLeastRead), sizeof(FrameHeader)});
}

template <class Stream>
Backlog AsioConnection<Stream>::backlog() const {
  std::lock_guard lock(writeMutex_);
  if (state_ == State::Ending)
    return {std::chrono::nanoseconds::max(), 0, {}};  // nothing gets there any more
  if (unsent_.empty()) return {};
  Backlog backlog{Clock::now() - unsent_.since(), unsent_.memory(), {}};
  vesk::platform::UntakenBytes untaken;
  asio::error_code error;
  stream_->io_control(untaken, error);
  if (!error && untaken.count > 0) backlog.taken = written_ - untaken.count;
  return backlog;
}

template <class Stream>
void AsioConnection<Stream>::startRead(Read read) {
  if (state_ == State::Closed) return;
  if (work_ >= kMostWork) {
    pausedRead_ = std::move(read);
    return;
  }
  // No more than is needed: what has been read is delivered, however much work it makes.
  const std::size_t size = read.buffer.size();
  const auto space = asio::buffer(read.buffer.free(), std::max(size + read.missing, kLeastRead) - size);
  asio::async_read(
      *stream_, space, asio::transfer_at_least(read.missing),
      [self = self(), stream = stream_, session = session_.load(), buffer = std::move(read.buffer)](
          const asio::error_code& error, std::size_t bytesRead) mutable {
        if (session != self->session_) return;
        if (error) return self->drop(session);
        self->guard([&] {
          const std::size_t missing = self->assembleFrames(buffer, bytesRead);
          if (session == self->session_) self->startRead({std::move(buffer), missing});
        });
      });
}

template <class Stream>
void AsioConnection<Stream>::resumeReading() {
  const auto timer = std::make_shared<asio::steady_timer>(context_->ioContext(), kBreather);
  timer->async_wait([timer, connection = weak_from_this()](const asio::error_code&) {
    const auto self = std::static_pointer_cast<AsioConnection>(connection.lock());
    if (self && self->pausedRead_) self->startRead(*std::exchange(self->pausedRead_, std::nullopt));
  });
}

template <class Stream>
bool AsioConnection<Stream>::implSendAsync(const Frame* frames, std::size_t count, Completion completed) {
  return write(session_, frames, count, std::move(completed));
}

template <class Stream>
bool AsioConnection<Stream>::implSendSync(const Frame& frame) {
  return sendAndWait("implSendSync", frame, Clock::time_point::max());
}

template <class Stream>
bool AsioConnection<Stream>::implSendTimed(const Frame& frame, std::chrono::milliseconds timeout) {
  return sendAndWait("implSendTimed", frame, deadlineAfter(timeout));
}

template <class Stream>
bool AsioConnection<Stream>::sendAndWait(const char* operation, const Frame& frame,
                                         Clock::time_point deadline) {
  if (state_ != State::Connected) return false;
  if (context_->isIoThread())
    throw std::runtime_error(std::string(operation) + " cannot be called from ASIO thread");

  const std::uint64_t session = session_;
  const auto outcome = std::make_shared<std::optional<bool>>();
  auto completed = [context = context_, outcome](bool written) {
    context->signal([&] { *outcome = written; });
  };
  if (!write(session, &frame, 1, std::move(completed))) return false;
  std::optional<bool> written;
  const bool ended = context_->waitUntil(deadline, [&] {
    written = *outcome;
    return written.has_value() || session != session_;
  });
  if (ended) return written.value_or(false);

  std::lock_guard lock(writeMutex_);
  if (session == session_) stopWriting();
  return false;
}

/// Called with `writeMutex_` held. Nothing may follow half a frame.
template <class Stream>
void AsioConnection<Stream>::stopWriting() {
  state_ = State::Ending;
  asio::error_code ignored;
  stream_->shutdown(Stream::shutdown_both, ignored);  // the reader gets what has arrived, then the end
}

template <class Stream>
void AsioConnection<Stream>::implSendRequest(const Frame& frame) {
  auto completed = [this, requestId = frame.header.requestId](bool written) {
    if (!written) completeRequest(requestId);
  };
  if (!write(session_, &frame, 1, completed)) completeRequest(frame.header.requestId);
}

template <class Stream>
bool AsioConnection<Stream>::write(std::uint64_t session, const Frame* frames, std::size_t count,
                                   Completion completed) {
  Buffers buffers;
  for (std::size_t i = 0; i < count; ++i) {
    buffers[2 * i] = {&frames[i].header, sizeof(FrameHeader)};
    buffers[2 * i + 1] = {frames[i].payload.data(), frames[i].payload.size()};
  }

  std::unique_lock lock(writeMutex_);
  if (session != session_ || state_ != State::Connected) return false;
  std::size_t sent = 0;
  if (unsent_.empty()) {
    asio::error_code error;
    sent = stream_->send(buffers, 0, error);
    written_ += sent;
    if (error && error != asio::error::would_block) {
      stopWriting();
      return false;
    }
  }
  if (sent < asio::buffer_size(buffers)) {
    const bool queued = enqueue(session, buffers, sent, std::move(completed));
    if (!queued) stopWriting();
    return queued;
  }
  lock.unlock();
  if (completed) completed(true);
  return true;
}

/// Called with `writeMutex_` held. False when the peer lets too much wait, when memory is short, and when the
/// context has stopped.
template <class Stream>
bool AsioConnection<Stream>::enqueue(std::uint64_t session, const Buffers& buffers, std::size_t sent,
                                     Completion completed) try {
  if (unsent_.memory() > kMostUnsent) return false;
  const auto write = [self = self(), session] {
    std::lock_guard lock(self->writeMutex_);
    if (session == self->session_) self->writeUnsent();
  };
  if (unsent_.empty() && !context_->post(write)) return false;
  for (const asio::const_buffer& buffer : buffers) {
    const std::size_t skipped = std::min(sent, buffer.size());
    unsent_.push(buffer + skipped);
    sent -= skipped;
  }
  if (completed) unsent_.notify(std::move(completed));
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

/// Called with `writeMutex_` held.
template <class Stream>
void AsioConnection<Stream>::writeUnsent() {
  stream_->async_write_some(unsent_.front(), [self = self(), stream = stream_, session = session_.load()](
                                                 const asio::error_code& error, std::size_t bytesWritten) {
    if (session != self->session_) return;
    std::vector<Completion> done;
    {
      std::lock_guard lock(self->writeMutex_);
      self->written_ += bytesWritten;
      if (error) self->stopWriting();
      done = error ? self->unsent_.clear() : self->unsent_.pop(bytesWritten);
      if (!self->unsent_.empty()) self->writeUnsent();
    }
    for (const Completion& completed : done) completed(!error);
  });
}

template class AsioConnection<asio::ip::tcp::socket>;
template class AsioConnection<asio::local::stream_protocol::socket>;

}  // namespace ykt::net
