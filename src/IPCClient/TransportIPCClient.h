#pragma once

#include <asio/steady_timer.hpp>
#include <chrono>
#include <memory>
#include <mutex>

#include "IPCClient/IPCEndPointImpl.h"
#include "transport/LocalAsioConnection.h"
#include "transport/TCPAsioConnection.h"

namespace vesk::glue {

/// What the clients have in common: one attempt to connect at a time, repeated until it works.
template <class ConnectionType>
class TransportIPCClient : public IPCClient,
                           public std::enable_shared_from_this<TransportIPCClient<ConnectionType>>,
                           protected ykt::net::ConnectStatusListener {
 public:
  bool Connect() override;
  bool Disconnect() final;
  bool IsConnected() const final { return connection_->isConnected(); }
  void SetConnectCallback(ConnectCallback callback) final;

 protected:
  /// Starts an attempt on the io thread; false when there is nothing to do.
  virtual bool StartAttempt() = 0;
  /// Gives the attempt up and starts the next one, unless the connection has come up by then.
  void TryAgainAfter(std::chrono::milliseconds pause);

  const std::shared_ptr<ykt::net::AsioContext> context_ = std::make_shared<ykt::net::AsioContext>();
  const std::shared_ptr<ConnectionType> connection_ = std::make_shared<ConnectionType>(context_);

 private:
  static constexpr std::chrono::milliseconds kShortestPause{5}, kLongestPause{40};

  void onConnected(const std::shared_ptr<ykt::net::Connection>& connection) final;
  void onConnectFailed(const std::shared_ptr<ykt::net::Connection>& connection) final;
  void onDisconnected(const std::weak_ptr<ykt::net::Connection>& connection) final;

  // Touched on the io thread only.
  std::shared_ptr<IPCEndPointImpl> endpoint_;  // from the first attempt until the client is disconnected
  bool everTried_ = false;
  bool attempting_ = false;
  asio::steady_timer retry_{context_->ioContext()};
  std::chrono::milliseconds pause_ = kShortestPause;  // before the next attempt

  std::mutex callbackMutex_;  // guards `callback_`
  ConnectCallback callback_;
};

extern template class TransportIPCClient<ykt::net::LocalAsioConnection>;
extern template class TransportIPCClient<ykt::net::TCPAsioConnection>;

}  // namespace vesk::glue
