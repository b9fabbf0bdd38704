#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace vesk {

/// A websocket to the service's control channel that connects by itself.
///
/// Choose the intervals and install the handlers, then `Start`. From then on any thread may ask and send. The
/// handlers run on the client's network thread, one message at a time, and never after the destructor. They
/// must not throw, nor destroy the client.
class SocketClient {
 public:
  using MessageHandler = std::function<bool(const std::string& message)>;  ///< the result is not used

  virtual ~SocketClient() = default;

  /// The pause between two attempts; 1 s unless set.
  virtual void SetConnectRetryInterval(std::chrono::milliseconds interval) = 0;
  /// How soon a lost connection is noticed; 2 s unless set.
  virtual void SetConnectedPollInterval(std::chrono::milliseconds interval) = 0;
  /// Whether to connect again after a loss, as it does unless told otherwise.
  virtual void SetAutoReconnect(bool enabled) = 0;
  virtual void SetMessageHandler(MessageHandler handler) = 0;
  virtual void SetBinaryMessageHandler(MessageHandler handler) = 0;

  /// Begins to connect, and to try again. Once.
  virtual void Start() = 0;
  /// Makes an attempt unless there is one or a connection already; false when the address is unusable.
  virtual bool Connect() = 0;
  virtual bool IsConnected() const = 0;
  /// Sends one text message; false when there is no connection for it.
  virtual bool Send(const std::string& text) = 0;
};

/// A client of the service of this machine: what is not given comes from the service's settings.
std::unique_ptr<SocketClient> CreateSocketClient(std::optional<std::string> ip = {},
                                                 std::optional<std::string> port = {});

}  // namespace vesk
