/*
 * Merges the settings from a file with those passed in and turns them into the list of addresses
 * to try. That is the local socket, or a range of TCP ports when a host and a port are set.
 * AddDefaultPorts changes the settings themselves, after which Ports lists both.
 */
#include "VeskC/session/ServerEndpointConfig.h"

#include <algorithm>
#include <fstream>

#include "log/Log.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace vesk {
namespace {

constexpr int64_t kMaxPorts = 100;  // each costs a thread

}  // namespace

ServerEndpointConfig ServerEndpointConfig::Load(const Value& settings) {
  const std::string folder = ResourceManager::Get().Directory(ResourceLocation::System);
  return {ReadJsonFile(std::ifstream(folder + "/client_config.json")), settings};
}

ServerEndpointConfig::ServerEndpointConfig(const Value& file, const Value& settings) {
  // The number of ports is taken from the file alone; the loop below doesn't look for it in
  // `settings`.
  file.get("tracking_server_num_ports", tracking_server_num_ports);
  // `settings` is read last and so wins over the file.
  for (const Value* source : {&file, &settings}) {
    source->get("tracking_server_ip", tracking_server_ip);
    source->get("tracking_server_port", tracking_server_port);
    if (source->get("tracking_server_pipe_name", tracking_server_pipe_name)) use_default_endpoint = false;
  }
}

bool ServerEndpointConfig::AddDefaultPorts() {
  // A second call finds TCP in use and returns false, so the defaults are added once.
  if (UsesTcp() || !use_default_endpoint) return false;
  tracking_server_ip = "127.0.0.1";
  tracking_server_port = 12345;
  tracking_server_num_ports = 10;
  local_socket_too_ = true;
  return true;
}

std::vector<int32_t> ServerEndpointConfig::Ports() const {
  std::vector<int32_t> ports;
  if (!UsesTcp() || local_socket_too_) ports.push_back(kLocalSocket);
  if (!UsesTcp()) return ports;

  const int64_t first = std::max(tracking_server_port, 1);
  const int64_t count = std::min<int64_t>(tracking_server_num_ports, kMaxPorts);
  // Port 65530 with a count of 10 gives 65530 to 65535. Port 0 with that count gives 1 to 9, as
  // the end is reckoned from the configured port.
  const int64_t end = std::min<int64_t>(tracking_server_port + count, 65536);
  if (first >= end)
    VESK_LOG_ERROR(console, "Cannot add ports to \"{}\" as range is invalid. {} >= {}", tracking_server_ip,
                   first, end);
  for (int64_t port = first; port < end; ++port) ports.push_back(static_cast<int32_t>(port));
  return ports;
}

}  // namespace vesk
