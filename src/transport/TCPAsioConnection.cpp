/*
 * Connects a client over TCP, either asynchronously or by waiting on the caller's thread. Both
 * ways hand their outcome to handleConnect on the io thread.
 */
#include "transport/TCPAsioConnection.h"

#include "platform/CloseOnExec.h"

namespace ykt::net {

using asio::ip::tcp;

bool TCPAsioConnection::connect(const tcp::endpoint& endpoint) {
  bool started = false;
  runOnIoThread([&] {
    if (isConnected()) return;
    // Set before the socket opens, so the caller gets true even if opening fails; that error goes
    // to handleConnect.
    started = true;
    asio::error_code error;
    openStream(endpoint.protocol(), error);
    if (error) return handleConnect(error);
    stream().async_connect(endpoint,
                           [this, self = shared_from_this(), attempt = session_.load()](auto outcome) {
                             // The captured pointer keeps the connection alive until the outcome
                             // is here. If the session has changed since, the outcome belongs to
                             // an earlier stream and is dropped.
                             if (attempt == session_) guard([&] { handleConnect(outcome); });
                           });
  });
  return started;
}

bool TCPAsioConnection::connectBlocking(const tcp::endpoint& endpoint) {
  if (isConnected()) return false;

  // The waiting is done on a socket of its own, so the io thread goes on with its work.
  tcp::socket socket = makeStream();
  asio::error_code error;
  socket.connect(endpoint, error);
  vesk::platform::CloseOnExec closeOnExec;
  if (!error) socket.io_control(closeOnExec, error);

  bool connected = false;
  runOnIoThread([&] {
    // The socket made here then closes on leaving the function, which returns false although the
    // connection is up.
    if (isConnected()) return;  // another attempt was faster
    takeStream(std::move(socket));
    handleConnect(error);
    connected = !error && isConnected();
  });
  return connected;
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
  // An IPv4 address in digits needs no look-up; the error code keeps a name from throwing above.
  if (!notNumeric) return tcp::endpoint(address, port);

  tcp::resolver resolver(context->ioContext());
  const auto found = resolver.resolve(host, std::to_string(port), tcp::resolver::address_configured);
  if (found.empty()) return std::nullopt;
  return found.begin()->endpoint();
}

}  // namespace ykt::net
