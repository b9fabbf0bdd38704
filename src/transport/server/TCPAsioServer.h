/*
 * Opens the listening socket for one TCP endpoint, while the shared base class does the rest.
 */
#pragma once

#include "transport/TCPAsioConnection.h"
#include "transport/server/AsioServer.h"

namespace ykt::net {

/// Accepts clients on a TCP endpoint.
class TCPAsioServer final : public AsioServer<TCPAsioConnection> {
 public:
  TCPAsioServer(std::shared_ptr<AsioContext> context, const asio::ip::tcp::endpoint& endpoint)
      : AsioServer(std::move(context)), endpoint_(endpoint) {}
  // `stop` calls virtual methods, so it must run before this class's part is destroyed.
  ~TCPAsioServer() override { stop(); }

 private:
  void openListener(Acceptor& acceptor) override;

  const asio::ip::tcp::endpoint endpoint_;
};

}  // namespace ykt::net
