#pragma once

#include <atomic>
#include <memory>

#include "platform/Thread.h"
#include "server_main/ConsoleRedirection.h"
#include "server_main/ServerListeningSettings.h"
#include "server_main/StatsThread.h"

namespace qm {
class CrashClient;
class Gen1Monitor;
}  // namespace qm

namespace vesk {

class BroadcastServerHost;
class ClientLayer;
class CoreLayer;
class DeviceLayer;
class NetworkLayer;

/// The whole tracking service, put together.
///
/// One thread makes it, starts it once, stops and destroys it. It may be asked from any thread whether it
/// runs.
class ServerMain {
 public:
  /// Reads "ServerConfig.json" beside the program on top of the settings. Throws when a part can't be made.
  explicit ServerMain(ServerListeningSettings settings = {});
  /// Stops. Waits for a camera's new firmware, but for no client's request: what one that is still at work
  /// may use is left to it.
  ~ServerMain();
  ServerMain(const ServerMain&) = delete;
  ServerMain& operator=(const ServerMain&) = delete;

  /// Stops again when no client could connect; the log tells why.
  void Start();
  void Stop();
  /// False before and after, and once a part has given up.
  bool IsRunning() const;
  /// Whether a request is at work that has outlived its server. The process must then end without destroying
  /// anything else, too.
  static bool HasLeftWork();

 private:
  enum class ServerState { Starting, Running, Stopping, Stopped };

  void addHandlers();
  void startControlServer();

  const ServerListeningSettings settings_;
  std::atomic<ServerState> state_ = ServerState::Stopped;

  // In the order of construction: each uses those above it.
  std::unique_ptr<qm::CrashClient> crash_client_;  // empty when switched off
  std::unique_ptr<ConsoleRedirection> console_;    // empty unless switched on
  std::unique_ptr<BroadcastServerHost> control_server_;
  std::unique_ptr<DeviceLayer> device_layer_;
  std::unique_ptr<CoreLayer> core_layer_;
  std::unique_ptr<ClientLayer> client_layer_;
  std::unique_ptr<NetworkLayer> network_layer_;
  std::unique_ptr<qm::Gen1Monitor> legacy_monitor_;
  std::unique_ptr<StatsThread> stats_;
  platform::Thread completion_;  ///< of recordings that a service has left unfinished when it died
};

}  // namespace vesk
