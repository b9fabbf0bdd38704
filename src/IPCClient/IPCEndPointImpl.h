#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <optional>
#include <string>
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
  void DropStaleMessages() override;

  /// The connection has ended: nobody needs to wait any more.
  void WakeReader();

  void onMessage(const std::shared_ptr<ykt::net::Connection>& connection, std::uint16_t type,
                 ykt::net::ByteView payload) override;

 private:
  struct QueuedMessage {
    MessageInfo info;
    bool is_passing;           // a frame or a part of an image: the next one will do as well
    std::pmr::string payload;  // a vector with this allocator would copy byte by byte
  };
  using Queue = std::deque<QueuedMessage>;

  std::optional<QueuedMessage> takeOldest();
  // With the mutex held.
  void count(const QueuedMessage& message, std::int64_t sign);
  void dropPassing(std::size_t end, std::int64_t left);

  const std::weak_ptr<IPCClient> owner_;
  const std::shared_ptr<ykt::net::Connection> connection_;

  std::mutex mutex_;  // guards the rest
  std::condition_variable arrived_;
  Queue queue_;
  std::int64_t waiting_ = 0;               // bytes in the queue
  std::atomic<std::int64_t> passing_ = 0;  // those of them that may be dropped; also read without the lock
  bool image_arriving_ = false;            // its last part hasn't come
  bool image_begun_ = false;               // the reader has taken a part and needs the others
  bool announced_ = false;                 // the reader knows what the first message is
};

}  // namespace vesk::glue
