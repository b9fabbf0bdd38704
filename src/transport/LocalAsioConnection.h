#pragma once

#include <string>

#include "transport/AsioConnection.h"

namespace ykt::net {

/// A connection over a local socket, between programs on one machine.
class LocalAsioConnection final : public AsioConnection<asio::local::stream_protocol::socket> {
 public:
  /// A client's connection, not connected yet.
  explicit LocalAsioConnection(std::shared_ptr<AsioContext> context) : AsioConnection(std::move(context)) {}
  /// A connection that a server has accepted.
  LocalAsioConnection(std::shared_ptr<AsioContext> context, asio::local::stream_protocol::socket socket)
      : AsioConnection(std::move(context), std::move(socket)) {}

  /// Tries to reach the server of a name; the listeners hear the outcome. False when connected. Throws when
  /// the name cannot be that of a server.
  bool connect(const std::string& name);

  std::string describe() const override { return "local"; }
  const char* typeName() const override { return "local"; }
};

}  // namespace ykt::net
