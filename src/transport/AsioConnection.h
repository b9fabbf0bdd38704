#pragma once

#include <asio/ip/tcp.hpp>
#include <asio/local/stream_protocol.hpp>
#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "transport/AsioContext.h"
#include "transport/Connection.h"

namespace ykt::net {

/// A connection over an asio socket, for TCP and for local sockets.
///
/// A frame leaves on the sender's own thread when the socket takes it at once. Whatever it doesn't take goes
/// through one queue on the io thread, which writes one frame at a time and never blocks. A peer that lets
/// more than 64 MiB pile up is disconnected.
template <class Stream>
class AsioConnection : public Connection {
 public:
  using Protocol = typename Stream::protocol_type;

  ~AsioConnection() override;

  /// True from the start of an attempt to connect until the stream is closed.
  bool isConnected() const override { return state_ != State::Closed; }
  void close() override;
  /// Tells the listeners, then starts reading.
  void notifyConnected() override;
  std::chrono::nanoseconds sendDelay() const override;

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

  bool implSendAsync(const FrameHeader& header, ByteView payload) override;
  bool implSendSync(const FrameHeader& header, ByteView payload) override;
  bool implSendTimed(const FrameHeader& header, ByteView payload, std::chrono::milliseconds timeout) override;
  void implSendRequest(const FrameHeader& header, ByteView payload) override;
  void post(std::function<void()> task) override { context_->post(std::move(task)); }
  void runOnIoThread(const std::function<void()>& task) override { context_->run(task); }

 private:
  using Clock = std::chrono::steady_clock;

  enum class State { Closed, Connecting, Connected };

  struct Write {
    FrameBuffer frame;
    std::function<void(bool written)> completed;  // may be empty
    std::size_t sent = 0;                         // bytes of the frame that have left already
    Clock::time_point since = Clock::now();
  };

  std::shared_ptr<AsioConnection> self() {
    return std::static_pointer_cast<AsioConnection>(shared_from_this());
  }

  bool sendAndWait(const char* operation, const FrameHeader& header, ByteView payload,
                   Clock::time_point deadline);
  bool write(std::uint64_t session, Write write);

  // Io thread.
  void startWrite(std::uint64_t session, Write write);
  void writeNext();
  void complete(const Write& write, bool written);
  void startRead(FrameBuffer buffer, std::size_t least);
  void adoptStream(asio::error_code& error);
  void closeStream();
  void drop(std::uint64_t session);

  const std::shared_ptr<AsioContext> context_;
  std::atomic<State> state_{State::Closed};  // written on the io thread
  std::atomic<std::size_t> queuedBytes_{0};  // of the frames that have not left whole
  std::atomic<Clock::time_point> waitingSince_{Clock::time_point::max()};  // the first of them

  /// Held while a frame is written or queued, so that all leave whole and in order, and while the stream
  /// opens or closes. No call under it blocks.
  std::mutex writeMutex_;

  // Touched on the io thread only, but for writing. Each time the connection comes up, it has a new stream,
  // and operations hold the one they began with: what is left of them can't reach its successor.
  std::shared_ptr<Stream> stream_;
  std::deque<Write> writes_;
  bool writing_ = false;

  mutable std::mutex peerMutex_;  // guards `peer_`
  std::optional<typename Protocol::endpoint> peer_;
};

extern template class AsioConnection<asio::ip::tcp::socket>;
extern template class AsioConnection<asio::local::stream_protocol::socket>;

}  // namespace ykt::net
