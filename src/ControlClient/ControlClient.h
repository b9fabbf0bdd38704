#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "ControlClient/SocketClient.h"
#include "utility/JsonMessage.h"

namespace vesk {

/// Asks the service of this machine over its control channel. Made for a few requests, then destroyed: a lost
/// connection stays lost.
class ControlClient {
 public:
  /// Connects. Throws when the service can't be reached within four seconds.
  ControlClient();
  /// False once the service has ended.
  bool IsConnected() const { return socket_->IsConnected(); }

  /// Waits for the reply, which may be an error; none when the time is up or the connection is lost. Replies
  /// are told apart by their type only, so one that comes too late answers the next request of its type.
  std::optional<JsonMessage> Request(const JsonMessage& request, std::chrono::milliseconds timeout);

 private:
  bool OnMessage(const std::string& text);

  std::mutex mutex_;  // guards the replies
  std::condition_variable arrived_;
  std::deque<JsonMessage> replies_;
  const std::unique_ptr<SocketClient> socket_;  // goes first: its thread adds the replies
};

}  // namespace vesk
