#pragma once

#include <array>
#include <asio/ip/tcp.hpp>
#include <asio/local/stream_protocol.hpp>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "transport/AsioContext.h"
#include "transport/Connection.h"
#include "transport/SendQueue.h"

namespace ykt::net {

/// A connection over an asio socket, for TCP and for local sockets.
///
/// A frame leaves on the sender's own thread when the socket takes it at once. Whatever it doesn't take goes
/// through one queue, which the io thread writes without ever blocking. A peer that lets more than 8 MiB pile
/// up is disconnected with the next message.
///
/// When nothing more can be written, the reader still delivers all that has arrived. Only it ends the
/// session: peers may ask for something and leave at once.
template <class Stream>
class AsioConnection : public Connection {
 public:
  using Protocol = typename Stream::protocol_type;

  ~AsioConnection() override;

  /// True from the start of an attempt to connect until the stream is closed.
  bool isConnected() const override { return state_ != State::Closed; }
  void close() override;
  void finish() override;
  /// Tells the listeners, then starts reading.
  void notifyConnected() override;
  Backlog backlog() const override;

 protected:
  explicit AsioConnection(std::shared_ptr<AsioContext> context);
  /// Takes over a stream that a server has accepted.
  AsioConnection(std::shared_ptr<AsioContext> context, Stream stream);

  /// An attempt to connect, all on the io thread: opens a new stream, and ends with the outcome.
  void openStream(const Protocol& protocol, asio::error_code& error);
  /// The same with a stream that the caller has made with `makeStream` and opened, on any thread.
  void takeStream(Stream stream);
  Stream makeStream() const { return Stream(context_->ioContext()); }
  void handleConnect(asio::error_code error);
  Stream& stream() { return *stream_; }

  /// Runs the body of a completion. An exception ends the connection and is logged by the io thread.
  template <class Body>
  void guard(Body body) {
    const std::uint64_t session = session_;
    try {
      body();
    } catch (...) {
      drop(session);
      throw;
    }
  }

  std::optional<typename Protocol::endpoint> peer() const;

  bool implSendAsync(const Frame* frames, std::size_t count, Completion completed) override;
  bool implSendSync(const Frame& frame) override;
  bool implSendTimed(const Frame& frame, std::chrono::milliseconds timeout) override;
  void implSendRequest(const Frame& frame) override;
  void resumeReading() override;
  void post(std::function<void()> task) override { context_->post(std::move(task)); }
  void runOnIoThread(const std::function<void()>& task) override { context_->run(task); }

 private:
  using Clock = std::chrono::steady_clock;

  using Buffers = std::array<asio::const_buffer, 2 * kMostTogether>;

  enum class State {
    Closed,
    Connecting,
    Connected,
    Ending,  // nothing more is sent; the reader goes on to the end
  };

  struct Read {
    FrameBuffer buffer;
    std::size_t missing;  // bytes without which there is nothing to deliver
  };

  std::shared_ptr<AsioConnection> self() {
    return std::static_pointer_cast<AsioConnection>(shared_from_this());
  }

  bool sendAndWait(const char* operation, const Frame& frame, Clock::time_point deadline);
  /// As `implSendAsync`, but only if the session hasn't ended.
  bool write(std::uint64_t session, const Frame* frames, std::size_t count, Completion completed);
  bool enqueue(std::uint64_t session, const Buffers& buffers, std::size_t sent, Completion completed);
  void stopWriting();

  // Io thread.
  void writeUnsent();
  void startRead(Read read);
  void adoptStream(asio::error_code& error);
  void closeStream();
  void drop(std::uint64_t session);

  const std::shared_ptr<AsioContext> context_;
  std::atomic<State> state_{State::Closed};  // written on the io thread, but for `Ending`

  /// Held while a frame is written or queued, so that all leave whole and in order, and while the stream
  /// opens or closes. No call under it blocks.
  mutable std::mutex writeMutex_;
  // Guarded by `writeMutex_`:
  SendQueue unsent_;          // while there is any, the io thread is writing
  std::int64_t written_ = 0;  // bytes that the socket has taken

  // Touched on the io thread only, but for writing. Each time the connection comes up, it has a new stream,
  // and operations hold the one they began with: what is left of them can't reach its successor.
  std::shared_ptr<Stream> stream_;
  std::optional<Read> pausedRead_;  // until there is less work

  mutable std::mutex peerMutex_;  // guards `peer_`
  std::optional<typename Protocol::endpoint> peer_;
};

extern template class AsioConnection<asio::ip::tcp::socket>;
extern template class AsioConnection<asio::local::stream_protocol::socket>;

}  // namespace ykt::net
