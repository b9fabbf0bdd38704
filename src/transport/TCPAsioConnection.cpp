#include "transport/TCPAsioConnection.h"

namespace ykt::net {

using asio::ip::tcp;

bool TCPAsioConnection::connect(const tcp::endpoint& endpoint) {
  bool started = false;
  runOnIoThread([&] {
    if (isConnected()) return;
    started = true;
    asio::error_code error;
    openStream(endpoint.protocol(), error);
    if (error) return handleConnect(error);
    stream().async_connect(endpoint,
                           [this, self = shared_from_this(), attempt = session_.load()](auto outcome) {
                             if (attempt == session_) guard([&] { handleConnect(outcome); });
                           });
  });
  return started;
}

std::string TCPAsioConnection::describe() const {
  const auto remote = peer();
  return remote ? "tcp:" + remote->address().to_string() + ":" + std::to_string(remote->port())
                : "tcp:unconnected";
}

std::optional<tcp::endpoint> resolveTcpEndpoint(const std::shared_ptr<AsioContext>& context,
                                                const std::string& host, std::uint16_t port) {
  asio::error_code notNumeric;
  const auto address = asio::ip::make_address_v4(host, notNumeric);
  if (!notNumeric) return tcp::endpoint(address, port);

  tcp::resolver resolver(context->ioContext());
  const auto found = resolver.resolve(host, std::to_string(port), tcp::resolver::address_configured);
  if (found.empty()) return std::nullopt;
  return found.begin()->endpoint();
}

}  // namespace ykt::net
