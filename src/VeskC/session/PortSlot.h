#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

#include "IPCClient/IPCClient.h"
#include "VeskC/session/ConnectionContext.h"

namespace vesk {

class VeskSession;

/// An address at which the service may be: the client that looks there, and the session that begins once it
/// has found it.
///
/// The polling thread connects and closes it. Any thread may ask for the session, and end the connection.
class PortSlot {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;
  /// May throw: a client takes descriptors and a thread, of which the application may have none left.
  using ClientFactory = std::function<std::shared_ptr<glue::IPCClient>()>;

  /// Doesn't connect before its time: that of the slot before it with the same address.
  PortSlot(int32_t port, ClientFactory make_client, std::shared_ptr<ConnectionContext> context,
           TimePoint next_attempt);
  /// Closes.
  ~PortSlot();
  PortSlot(const PortSlot&) = delete;
  PortSlot& operator=(const PortSlot&) = delete;

  /// Begins to look for the service, unless it does so already. When the last session there has failed, it
  /// begins anew, but less and less often: whoever is there may refuse every client.
  void Connect();
  /// When the address may be tried anew.
  TimePoint next_attempt() const { return next_attempt_; }
  /// Empty until the service has been found.
  std::shared_ptr<VeskSession> session() const;
  /// Ends the connection, which the session notices.
  void Disconnect();
  /// The same, and gives the application's memory back.
  void Close();

  const int32_t port;

 private:
  struct Answer;

  bool HasFailed() const;

  const ClientFactory make_client_;
  const std::shared_ptr<Answer> answer_;  // shared with the io thread, which must not own the client
  std::shared_ptr<glue::IPCClient> client_;
  TimePoint next_attempt_;
  std::chrono::milliseconds pause_;
  bool connecting_ = false;
  bool reported_ = false;
};

}  // namespace vesk
