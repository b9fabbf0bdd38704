#include "transport/server/TCPAsioServer.h"

#include <asio/ip/v6_only.hpp>

#include "platform/CloseOnExec.h"

namespace ykt::net {

void TCPAsioServer::openListener(Acceptor& acceptor) {
  acceptor.open(endpoint_.protocol());
  vesk::platform::CloseOnExec closeOnExec;
  acceptor.io_control(closeOnExec);
  if (endpoint_.address().is_v6()) acceptor.set_option(asio::ip::v6_only(false));
  acceptor.set_option(Acceptor::reuse_address(true));  // sockets of earlier clients may linger on the port
  acceptor.bind(endpoint_);
  acceptor.listen();
}

}  // namespace ykt::net
