#pragma once

#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "events/ServiceStatusObserver.h"
#include "network_layer/ClientConnection.h"
#include "transport/server/Server.h"

namespace vesk {

/// Owns the sessions of all clients and numbers them from 1 on; no number is used twice.
///
/// The servers' io threads, one for each, tell it who comes and goes. The network thread uses the sessions
/// and is the only one to delete any, so a session that it has found stays while it needs it.
class ClientConnectionManager final : public ykt::net::ServerListener {
 public:
  /// `observer` may be null.
  ClientConnectionManager(IClientLayer& client_layer, ServiceStatusObserver* observer);
  /// Deletes all sessions. No server may know of the manager any more.
  ~ClientConnectionManager();
  ClientConnectionManager(const ClientConnectionManager&) = delete;
  ClientConnectionManager& operator=(const ClientConnectionManager&) = delete;

  void onClientConnected(const std::shared_ptr<ykt::net::Server>& server,
                         const std::shared_ptr<ykt::net::Connection>& connection) override;
  void onClientDisconnected(const std::weak_ptr<ykt::net::Server>& server,
                            const std::shared_ptr<ykt::net::Connection>& connection) override;

  // For the network thread.
  /// Null when the client has gone.
  ClientConnection* findConnection(ClientId client_id);
  /// Ends the connections of clients that don't log in or have stopped reading.
  void closeIdleConnections();
  /// Deletes the sessions of clients that have gone; the client layer hears of it now.
  void deleteClosedConnections();

 private:
  IClientLayer& client_layer_;
  ServiceStatusObserver* const observer_;

  /// Guards all below. Never held while a session is closed or deleted: that waits for an io thread, which
  /// may be waiting for the mutex.
  std::mutex mutex_;
  ClientId last_client_id_ = 0;
  std::unordered_map<ClientId, std::unique_ptr<ClientConnection>> connections_;
  std::vector<std::unique_ptr<ClientConnection>> closed_connections_;
};

}  // namespace vesk
