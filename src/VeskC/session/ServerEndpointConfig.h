#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "utility/Value.h"

namespace vesk {

/// Where a connection looks for the service.
struct ServerEndpointConfig {
  /// Stands for the local socket where TCP ports are listed.
  static constexpr int32_t kLocalSocket = -1;

  /// What "client_config.json" says, which lies in the library's folder, and then `settings`.
  static ServerEndpointConfig Load(const Value& settings);
  ServerEndpointConfig(const Value& file, const Value& settings);

  bool UsesTcp() const { return !tracking_server_ip.empty() && tracking_server_port != -1; }
  /// The addresses to try, in this order. Logs when the settings leave none.
  std::vector<int32_t> Ports() const;
  /// Without any settings, the service may also listen on local ports. False when there is nothing to add.
  bool AddDefaultPorts();

  std::string tracking_server_ip;
  int32_t tracking_server_port = -1;
  int32_t tracking_server_num_ports = 1;
  std::string tracking_server_pipe_name = "Vesk Tarsis";
  bool use_default_endpoint = true;

 private:
  bool local_socket_too_ = false;
};

}  // namespace vesk
