#pragma once

#include <asio/basic_socket_acceptor.hpp>
#include <asio/steady_timer.hpp>
#include <chrono>
#include <memory>
#include <utility>

#include "transport/server/Server.h"

namespace ykt::net {

/// Accepts one client after the other and makes a connection of the given kind for each.
template <class ConnectionType>
class AsioServer : public Server {
 protected:
  using Protocol = typename ConnectionType::Protocol;
  using Acceptor = asio::basic_socket_acceptor<Protocol>;

  using Server::Server;

  /// Opens the acceptor on the endpoint and lets it listen; throws when that fails.
  virtual void openListener(Acceptor& acceptor) = 0;

  void startListening() override {
    auto acceptor = std::make_shared<Acceptor>(context_->ioContext());
    openListener(*acceptor);
    acceptor_ = std::move(acceptor);
    startAccept();
  }

  void stopListening() override {
    asio::error_code ignored;
    acceptor_->close(ignored);
    acceptor_.reset();
  }

 private:
  /// After an error, or when descriptors run out.
  static constexpr std::chrono::milliseconds kRetryDelay{100};

  void startAccept() {
    acceptor_->async_accept([this, server = this->weak_from_this(), acceptor = acceptor_](
                                const asio::error_code& error, typename Protocol::socket socket) {
      const auto alive = server.lock();
      if (!alive || acceptor != acceptor_) return;  // stopped in the meantime
      handleAccept(error, std::move(socket));
    });
  }

  void handleAccept(const asio::error_code& error, typename Protocol::socket socket) {
    if (error || !hasRoomFor(socket.native_handle())) return retryAccept();
    startAccept();

    const auto connection = std::make_shared<ConnectionType>(context_, std::move(socket));
    connection->setMaxPayload(Connection::kMaxClientPayload);
    if (connection->isConnected()) addConnection(connection);
  }

  void retryAccept() {
    const auto timer = std::make_shared<asio::steady_timer>(context_->ioContext(), kRetryDelay);
    timer->async_wait(
        [this, timer, server = this->weak_from_this(), acceptor = acceptor_](const asio::error_code&) {
          const auto alive = server.lock();
          if (alive && acceptor == acceptor_) startAccept();
        });
  }

  std::shared_ptr<Acceptor> acceptor_;  // one for each start
};

}  // namespace ykt::net
