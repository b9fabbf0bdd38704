#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "Capture/CaptureDeviceManager.h"
#include "events/ServiceStatusObserver.h"

namespace ykt::net {
class Server;
}

namespace vesk {

/// Where the service listens for clients, and what its builder adds to it.
struct ServerListeningSettings {
  std::shared_ptr<CaptureDeviceManager> device_manager;  ///< of further cameras; may be empty
  ServiceStatusObserver* observer = nullptr;             ///< may be null, else it outlives the server
  std::string ip_address = "127.0.0.1";
  uint16_t port = 12345;  ///< the first that is tried
  uint16_t num_ports = 10;
  std::string pipe_name;  ///< of the local socket
};

/// Takes over what "ServerConfig.json" sets. A file that is missing or damaged changes nothing.
void readServerConfig(const std::filesystem::path& file, ServerListeningSettings& settings);

/// Servers that don't listen yet: one for each port of the range, of which the first that can listen will do.
std::vector<std::shared_ptr<ykt::net::Server>> createTcpServers(const ServerListeningSettings& settings);
/// Null, with a line in the log, when it can't be made.
std::shared_ptr<ykt::net::Server> createLocalServer(const std::string& pipe_name);

}  // namespace vesk
