#pragma once

#include <optional>
#include <string>

#include "transport/AsioConnection.h"

namespace ykt::net {

/// A connection over TCP.
class TCPAsioConnection final : public AsioConnection<asio::ip::tcp::socket> {
 public:
  /// A client's connection, not connected yet.
  explicit TCPAsioConnection(std::shared_ptr<AsioContext> context) : AsioConnection(std::move(context)) {}
  /// A connection that a server has accepted.
  TCPAsioConnection(std::shared_ptr<AsioContext> context, asio::ip::tcp::socket socket)
      : AsioConnection(std::move(context), std::move(socket)) {}

  /// Starts an attempt to connect, whose outcome the listeners hear; false when connected or connecting.
  bool connect(const asio::ip::tcp::endpoint& endpoint);

  /// Connects and waits for it on the caller's thread; the listeners hear the outcome too. Not for the io
  /// thread.
  bool connectBlocking(const asio::ip::tcp::endpoint& endpoint);

  /// "tcp:127.0.0.1:12345", or "tcp:unconnected".
  std::string describe() const override;
  const char* typeName() const override { return "tcp"; }
};

/// Finds the endpoint of a host, which is an IPv4 address or a name to look up. Empty when the look-up finds
/// nothing; throws when it fails. Blocks for the look-up.
std::optional<asio::ip::tcp::endpoint> resolveTcpEndpoint(const std::shared_ptr<AsioContext>& context,
                                                          const std::string& host, std::uint16_t port);

}  // namespace ykt::net
