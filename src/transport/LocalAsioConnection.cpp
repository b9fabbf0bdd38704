#include "transport/LocalAsioConnection.h"

#include "transport/LocalSocketPaths.h"

namespace ykt::net {

bool LocalAsioConnection::connect(const std::string& name) {
  const auto paths = localSocketPaths(name);
  bool started = false;
  runOnIoThread([&] {
    if (isConnected()) return;
    started = true;
    asio::error_code error;
    for (const auto& path : paths) {
      openStream({}, error);
      if (!error) stream().non_blocking(true, error);  // a busy server must not hold up the io thread
      if (!error) stream().connect(path.string(), error);
      if (!error) break;
    }
    handleConnect(error);
  });
  return started;
}

}  // namespace ykt::net
