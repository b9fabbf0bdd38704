#include "server_main/ServerListeningSettings.h"

#include <exception>
#include <fstream>

#include "log/Log.h"
#include "transport/server/LocalAsioServer.h"
#include "transport/server/TCPAsioServer.h"
#include "utility/Json.h"

namespace vesk {
namespace {

std::shared_ptr<ykt::net::AsioContext> startContext() {
  auto context = std::make_shared<ykt::net::AsioContext>();
  context->start();
  return context;
}

}  // namespace

void readServerConfig(const std::filesystem::path& file, ServerListeningSettings& settings) {
  const Value config = ReadJsonFile(std::ifstream(file));
  const Value* own = config.find("vesk_server_config");
  if (!own) return;
  own->get("ip_address", settings.ip_address);
  own->get("port", settings.port);
  own->get("num_ports", settings.num_ports);
  own->get("pipe_name", settings.pipe_name);
}

std::vector<std::shared_ptr<ykt::net::Server>> createTcpServers(const ServerListeningSettings& settings) {
  std::vector<std::shared_ptr<ykt::net::Server>> servers;
  const auto end = static_cast<uint16_t>(settings.port + settings.num_ports);
  if (settings.port >= end) return servers;
  // Only one of them will ever run, so they share the look-up and the io thread.
  const auto context = startContext();
  std::optional<asio::ip::tcp::endpoint> endpoint;
  try {
    endpoint = ykt::net::resolveTcpEndpoint(context, settings.ip_address, settings.port);
  } catch (const std::exception&) {  // reported below
  }
  for (uint16_t port = settings.port; port < end; ++port) {
    if (!endpoint) {
      VESK_LOG_ERROR(server, "Failed to create TCP candidate server on ip {} with port {}",
                     settings.ip_address, port);
      continue;
    }
    endpoint->port(port);
    servers.push_back(std::make_shared<ykt::net::TCPAsioServer>(context, *endpoint));
  }
  return servers;
}

std::shared_ptr<ykt::net::Server> createLocalServer(const std::string& pipe_name) {
  try {
    return std::make_shared<ykt::net::LocalAsioServer>(startContext(), pipe_name, true);
  } catch (const std::exception&) {
    VESK_LOG_ERROR(server, "Failed to create local ASIO candidate server with pipe name \"{}\"", pipe_name);
    return nullptr;
  }
}

}  // namespace vesk
