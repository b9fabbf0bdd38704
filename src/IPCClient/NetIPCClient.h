#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>

#include "IPCClient/TransportIPCClient.h"

namespace vesk::glue {

/// Reaches the service on a TCP port.
class NetIPCClient final : public TransportIPCClient<ykt::net::TCPAsioConnection> {
 public:
  NetIPCClient(std::string address, std::int32_t port)
      : address_(std::move(address)), port_(static_cast<std::uint16_t>(port)) {}
  ~NetIPCClient() override { Disconnect(); }

  /// Looks the address up first, until that has worked once. Throws when the look-up fails.
  bool Connect() override {
    if (!resolved_) resolved_ = ykt::net::resolveTcpEndpoint(context_, address_, port_);
    if (!resolved_) throw std::runtime_error("No address found for " + address_);
    return TransportIPCClient::Connect();
  }

 private:
  bool StartAttempt() override { return connection_->connect(*resolved_); }

  const std::string address_;
  const std::uint16_t port_;
  std::optional<asio::ip::tcp::endpoint> resolved_;
};

}  // namespace vesk::glue
