#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "IPCClient/IPCClient.h"
#include "transport/Connection.h"

namespace vesk::glue {

/// The end point of a transport connection. Its client registers it there for the messages of the service.
class IPCEndPointImpl final : public IPCEndPoint, public ykt::net::MessageObserver {
 public:
  IPCEndPointImpl(std::weak_ptr<IPCClient> owner, std::shared_ptr<ykt::net::Connection> connection)
      : owner_(std::move(owner)), connection_(std::move(connection)) {}

  bool Send(ykt::net::ByteView envelope) override;
  bool Disconnect() override;
  bool IsClosed() const override { return !connection_->isConnected(); }

  MessageInfo WaitForMessage(std::chrono::steady_clock::time_point deadline) override;
  std::uint32_t ReadMessage(std::uint8_t* buffer, std::uint32_t capacity) override;
  void ReadMessageToVector(std::vector<std::uint8_t>& message) override;
  bool DropStaleMessages() override;

  /// The connection has ended: nobody needs to wait any more.
  void WakeReader();

  void onMessage(const std::shared_ptr<ykt::net::Connection>& connection, std::uint16_t type,
                 ykt::net::ByteView payload) override;

 private:
  struct QueuedMessage {
    MessageInfo info;
    std::vector<std::uint8_t> payload;
  };

  std::vector<std::uint8_t> takeOldest();  // with the mutex held

  const std::weak_ptr<IPCClient> owner_;
  const std::shared_ptr<ykt::net::Connection> connection_;

  std::mutex mutex_;  // guards `queue_` and `waiting_`
  std::condition_variable arrived_;
  std::deque<QueuedMessage> queue_;
  std::size_t waiting_ = 0;  // bytes in the queue
};

}  // namespace vesk::glue
