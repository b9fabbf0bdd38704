#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

#include "IPCClient/IPCClient.h"
#include "VeskC/session/ConnectionContext.h"

namespace vesk {

class VeskSession;

/// An address at which the service may be: the client that looks there, and the session that begins once it
/// has found it. For one connection to the service; what comes after needs a new one.
///
/// The polling thread connects and closes it. Any thread may ask for the session.
class PortSlot {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  /// Doesn't connect before its time: that of the slot before it with the same address.
  PortSlot(int32_t port, std::shared_ptr<glue::IPCClient> client, std::shared_ptr<ConnectionContext> context,
           TimePoint next_attempt);
  /// Closes.
  ~PortSlot();
  PortSlot(const PortSlot&) = delete;
  PortSlot& operator=(const PortSlot&) = delete;

  /// Begins to look for the service, unless it does so already. An address that can't be is logged once.
  void Connect();
  /// When the address may be tried anew: whoever is there may refuse every client at once.
  TimePoint next_attempt() const { return next_attempt_; }
  /// Empty until the service has been found.
  std::shared_ptr<VeskSession> session() const;
  /// The service was found, but the connection ended before it answered the login.
  bool HasFailed() const;
  /// Ends the connection and gives the application's memory back. The session stays as long as the slot.
  void Close();

  const int32_t port;

 private:
  struct Answer;

  const std::shared_ptr<glue::IPCClient> client_;
  const std::shared_ptr<Answer> answer_;  // shared with the io thread, which must not own the client
  TimePoint next_attempt_;
  bool connecting_ = false;
  bool reported_ = false;
};

}  // namespace vesk
