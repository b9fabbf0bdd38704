#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "transport/Buffers.h"

namespace vesk::glue {

/// A received message that waits to be read.
struct MessageInfo {
  enum Kind : std::uint32_t {
    None = 0,
    Envelope = 1,  // one whole wire message
    Part = 2,      // of an image
  };

  Kind kind = None;
  std::uint64_t size = 0;
  bool last = false;           // of the parts of an image
  std::int64_t timestamp = 0;  // of its arrival, in microseconds of the library's clock
};

/// The client's end of a connection to the service: sends messages and queues the received ones until
/// somebody polls for them. It stays the same when its client connects again. May be used from any thread;
/// one of them reads. When nobody does, the oldest frames and images make room for new ones. All else waits;
/// when half a gigabyte does, the connection ends.
class IPCEndPoint {
 public:
  virtual ~IPCEndPoint() = default;

  /// Sends one whole wire message without waiting for it to be written; false when not connected.
  virtual bool Send(ykt::net::ByteView envelope) = 0;
  /// Disconnects the client that this belongs to; false when that is gone.
  virtual bool Disconnect() = 0;
  virtual bool IsClosed() const = 0;

  /// Waits for a message and describes it; it stays in the queue. `None` when the time is up, or when the
  /// connection has ended and everything has been read.
  virtual MessageInfo WaitForMessage(std::chrono::steady_clock::time_point deadline) = 0;
  /// Removes the oldest message and copies it if it fits; returns the number of bytes copied.
  virtual std::uint32_t ReadMessage(std::uint8_t* buffer, std::uint32_t capacity) = 0;
  /// Removes the oldest message and hands it over; leaves `message` alone when there is none.
  virtual void ReadMessageToVector(std::vector<std::uint8_t>& message) = 0;
  /// Lets a reader that has fallen behind skip the whole images at the head of the queue, with the old frames
  /// between them.
  virtual void DropStaleMessages() = 0;
};

/// Reaches the service at one address, on an io thread of its own. Always owned by a shared pointer; one
/// thread at a time connects and disconnects.
class IPCClient {
 public:
  /// Called on the io thread whenever the connection comes up. Must not throw.
  using ConnectCallback = std::function<void(const std::shared_ptr<IPCEndPoint>&)>;

  virtual ~IPCClient() = default;

  /// Keeps trying to connect until it works or the client is disconnected. Once is enough, unless it throws.
  /// When the connection was lost, make a new client: its end point still holds what the old one received.
  /// Returns `IsConnected`.
  virtual bool Connect() = 0;
  /// Closes the connection and ends the io thread; false when there was never an attempt. Waits for a
  /// callback that is running, so don't hold a lock that the callback takes.
  virtual bool Disconnect() = 0;
  /// True while connected; over TCP also during an attempt.
  virtual bool IsConnected() const = 0;
  virtual void SetConnectCallback(ConnectCallback callback) = 0;
};

}  // namespace vesk::glue
