#pragma once

#include <filesystem>
#include <string>

#include "transport/LocalAsioConnection.h"
#include "transport/server/AsioServer.h"

namespace ykt::net {

/// Accepts the clients on this machine on a local socket.
class LocalAsioServer final : public AsioServer<LocalAsioConnection> {
 public:
  /// With `restrictAccess`, every user who is logged in may connect, and only the service's own user can
  /// replace the socket; without it, the process's own file mode applies.
  LocalAsioServer(std::shared_ptr<AsioContext> context, std::string name, bool restrictAccess)
      : AsioServer(std::move(context)), name_(std::move(name)), restrictAccess_(restrictAccess) {}
  ~LocalAsioServer() override { stop(); }

 private:
  void openListener(Acceptor& acceptor) override;
  void stopListening() override;

  void listenAt(Acceptor& acceptor, const std::filesystem::path& path) const;

  const std::string name_;
  const bool restrictAccess_;
  std::filesystem::path path_;  // of the socket while listening
};

}  // namespace ykt::net
