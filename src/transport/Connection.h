#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "transport/Buffers.h"
#include "transport/Receivers.h"

namespace ykt::net {

class Connection;
class DispatchWorker;

/// Receives the messages of the types it is registered for, on the io thread unless a type has a worker.
class MessageObserver {
 public:
  virtual ~MessageObserver() = default;

  /// A plain message; `payload` is valid during the call only.
  virtual void onMessage(const std::shared_ptr<Connection>& /*connection*/, std::uint16_t /*type*/,
                         ByteView /*payload*/) {}
  /// A request; whatever stands in `reply` afterwards is the answer.
  virtual void onRequest(const std::shared_ptr<Connection>& /*connection*/, std::uint16_t /*type*/,
                         ByteView /*payload*/, DataBuffer& /*reply*/) {}
};

/// Hears on the io thread how a connection fares.
class ConnectStatusListener {
 public:
  virtual void onConnected(const std::shared_ptr<Connection>& /*connection*/) {}
  /// An attempt to connect failed.
  virtual void onConnectFailed(const std::shared_ptr<Connection>& /*connection*/) {}
  /// An established connection ended, whoever ended it.
  virtual void onDisconnected(const std::weak_ptr<Connection>& /*connection*/) {}

 protected:
  ~ConnectStatusListener() = default;
};

/// What a connection has sent and its socket hasn't taken yet.
struct Backlog {
  std::chrono::nanoseconds age{0};  // of its oldest part
  std::size_t memory = 0;
  /// How much the peer has taken, while the socket has more for it: only then is it the peer that is slow.
  std::optional<std::int64_t> taken;
};

/// Carries typed messages both ways. Each is one frame on the wire: 8 bytes of header, then the payload.
///
/// Always owned by a shared pointer. Once connected it lives until it is closed, by either side, even when
/// nobody else holds it; it may connect again afterwards with all its registrations. Everything may be called
/// from any thread. Observers, handlers and listeners are borrowed: remove them before they go away.
/// Registering and removing them, and closing, are carried out on the io thread while the caller waits, so
/// don't hold a lock that an observer or listener takes. Inside their calls, all of this is allowed and takes
/// effect at once.
class Connection : public std::enable_shared_from_this<Connection> {
 public:
  /// The longest payload that a connection takes, unless it is told otherwise.
  static constexpr std::uint32_t kMaxPayload = 64 << 20;
  /// The longest that a server takes from its clients, who have little to say.
  static constexpr std::uint32_t kMaxClientPayload = 1 << 20;
  static constexpr std::size_t kMostTogether = 8;
  /// While that much of what the peer has asked for isn't done, or hasn't left, nothing more is read from
  /// it, and for another moment.
  static constexpr int kMostWork = 100;
  /// What a request or an answer of so many bytes counts for, so that what waits takes little memory.
  static int workFor(std::size_t size) { return static_cast<int>(1 + size / 10240); }

  Connection();
  virtual ~Connection();
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  virtual bool isConnected() const = 0;
  /// Ends the connection. Afterwards no message arrives and every send has failed.
  virtual void close() = 0;
  /// Sends nothing more, and ends the connection once all that has arrived is delivered.
  virtual void finish() = 0;
  /// The peer, for people.
  virtual std::string describe() const = 0;
  virtual const char* typeName() const = 0;
  virtual Backlog backlog() const { return {}; }

  /// Sends a message without waiting for it to be written; false when not connected.
  bool send(std::uint16_t type, ByteView payload, std::uint8_t requestId = 0);
  /// The same for up to `kMostTogether` messages, between which no other is sent.
  struct Message {
    std::uint16_t type;
    ByteView payload;
  };
  bool sendTogether(const std::vector<Message>& messages);
  /// Sends what the peer has asked for. Until that is written, it counts as work.
  bool answer(std::uint16_t type, ByteView payload, std::uint8_t requestId = 0);
  /// Sends a message and waits until it is written; false when it was not, or not whole. Not for the io
  /// thread, where it throws.
  bool sendSync(std::uint16_t type, ByteView payload, std::uint8_t requestId = 0);
  /// As `sendSync`, but a message that is not written in time ends the connection.
  bool sendTimed(std::uint16_t type, ByteView payload, std::chrono::milliseconds timeout,
                 std::uint8_t requestId = 0);

  /// Asks the peer. The reply is empty when no answer can come.
  std::future<DataBuffer> request(std::uint16_t type, ByteView payload);
  /// As `request`, but waits; empty when the time is up. Not for the io thread, which brings the reply.
  DataBuffer requestTimed(std::uint16_t type, ByteView payload, std::chrono::milliseconds timeout);

  /// Adds a receiver of the plain messages of a type; false when it is registered already.
  bool addMessageObserver(std::uint16_t type, MessageObserver* observer);
  bool removeMessageObserver(std::uint16_t type, MessageObserver* observer);
  /// Sets the one receiver of the requests of a type.
  bool setRequestHandler(std::uint16_t type, MessageObserver* handler);
  bool removeRequestHandler(std::uint16_t type);

  /// Moves a type's messages and requests from the io thread to the worker that is named by `key`; types with
  /// the same key share it. Receivers on a worker must not close the connection, and must not go away before
  /// the worker of their type is removed.
  void setDispatchedObserver(std::uint16_t type, MessageObserver* key);
  void removeDispatchedObserver(std::uint16_t type);
  bool setDispatchedRequestHandler(std::uint16_t type, MessageObserver* handler, MessageObserver* key);
  /// Removes every receiver and the worker of a type.
  void removeMessageType(std::uint16_t type);

  /// Counts what the peer has asked for and others will do, until they have done it.
  void beginWork(int amount) { work_ += amount; }
  void endWork(int amount);

  bool addConnectStatusListener(ConnectStatusListener* listener);
  bool removeConnectStatusListener(ConnectStatusListener* listener);

  /// The next four are for whoever brings the connection up, on the io thread.
  /// A message with a longer payload ends the connection.
  void setMaxPayload(std::uint32_t bytes) { maxPayload_ = bytes; }
  /// The owner hears of a change at once, before the listeners.
  void setStatusListener(ConnectStatusListener* owner) { statusListener_ = owner; }
  virtual void notifyConnected();
  void notifyConnectFailed();

 protected:
  struct Frame {
    FrameHeader header;
    ByteView payload;
  };

  /// Hears once whether something was written.
  using Completion = std::function<void(bool written)>;

  /// Up to `kMostTogether` frames. Doesn't tell `completed`, which may be empty, when it returns false.
  virtual bool implSendAsync(const Frame* frames, std::size_t count, Completion completed) = 0;
  virtual bool implSendSync(const Frame& frame) = 0;
  virtual bool implSendTimed(const Frame& frame, std::chrono::milliseconds timeout) = 0;
  /// Sends the frame of a pending request; completes it when the frame cannot be written.
  virtual void implSendRequest(const Frame& frame) = 0;
  /// Goes on reading soon, on the io thread, if there was too much work for it.
  virtual void resumeReading() {}

  /// Runs a task later, on the io thread if there is one.
  virtual void post(std::function<void()> task) { task(); }
  /// Runs a task on the io thread, if there is one, and waits for it.
  virtual void runOnIoThread(const std::function<void()>& task) { task(); }

  /// The smallest buffer for `assembleFrames`.
  static constexpr std::size_t kLeastRead = 512;

  /// Takes the bytes that a read has added to `buffer`, delivers every whole frame and leaves the rest in
  /// `buffer`, with room for the frame it belongs to. Returns how many bytes of it are missing. Throws when a
  /// frame is too long.
  std::size_t assembleFrames(FrameBuffer& buffer, std::size_t bytesRead);

  /// Ends a pending request with its reply, or an empty one when none can come.
  void completeRequest(std::uint8_t requestId, ByteView reply = {});
  /// What follows the end of the stream: fails the requests, stops the workers, tells the listeners.
  void disconnect();

  /// Changes whenever a stream of this connection opens or ends: tells what an earlier one has left behind.
  std::atomic<std::uint64_t> session_{0};
  std::atomic<int> work_{0};

 private:
  void receiveFrame(const FrameHeader& header, ByteView payload);
  void processFrame(const FrameHeader& header, ByteView payload);
  void processOnWorker(const FrameBuffer& frame);
  std::future<DataBuffer> makeRequest(std::uint8_t requestId, std::uint16_t type, ByteView payload);
  std::uint8_t takeRequestId();
  bool registerPendingRequest(std::uint8_t requestId, std::promise<DataBuffer>& reply);
  MessageObserver* requestHandler(std::uint16_t type);
  std::vector<MessageObserver*> messageObservers(std::uint16_t type);
  bool isObserved(std::uint16_t type, MessageObserver* observer);
  void tellListeners(std::function<void(ConnectStatusListener&)> news);

  std::atomic<std::uint8_t> nextRequestId_{0};
  std::mutex requestMutex_;  // guards `pendingRequests_`
  std::array<std::optional<std::promise<DataBuffer>>, 128> pendingRequests_;

  std::mutex receiverMutex_;  // guards the two tables, which workers read
  std::unordered_map<std::uint16_t, Receivers<MessageObserver>> messageObservers_;
  std::unordered_map<std::uint16_t, MessageObserver*> requestHandlers_;

  // Touched on the io thread only.
  std::uint32_t maxPayload_ = kMaxPayload;
  Receivers<ConnectStatusListener> listeners_;
  ConnectStatusListener* statusListener_ = nullptr;
  std::unordered_map<std::uint16_t, MessageObserver*> dispatchedObservers_;
  std::unordered_map<MessageObserver*, std::unique_ptr<DispatchWorker>> dispatchWorkers_;
};

}  // namespace ykt::net
