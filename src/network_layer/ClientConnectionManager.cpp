/*
 * Keeps a session for each connection that the servers report, and takes it out of use in two
 * steps. A lost connection moves its session from the map to a list of closed ones, which
 * findConnection no longer sees, and deleteClosedConnections destroys it later. One mutex guards
 * both containers, and the slow or blocking parts run after it is released.
 */
#include "network_layer/ClientConnectionManager.h"

#include <algorithm>
#include <utility>

#include "DataStructures/Version.h"
#include "log/Log.h"

namespace vesk {

ClientConnectionManager::ClientConnectionManager(IClientLayer& client_layer, ServiceStatusObserver* observer)
    : client_layer_(client_layer), observer_(observer) {
  VESK_LOG_INFO(console, "ClientConnectionManager started ({}.{} - {})", kLibraryVersion, 0, BuildRevision());
}

ClientConnectionManager::~ClientConnectionManager() {
  VESK_LOG_DEBUG(console, "Shutting down ServerListener");
}

void ClientConnectionManager::onClientConnected(const std::shared_ptr<ykt::net::Server>&,
                                                const std::shared_ptr<ykt::net::Connection>& connection) {
  VESK_LOG_DEBUG(server, "ClientConnectionManager::onClientConnected {}", connection->describe());
  {
    std::lock_guard lock(mutex_);
    const ClientId client_id = ++last_client_id_;
    // The session registers with the connection in its constructor, so requests may come in before
    // this function returns.
    connections_.emplace(client_id, std::make_unique<ClientConnection>(client_id, connection, client_layer_));
  }
  if (observer_ != nullptr) observer_->clientConnected();
}

void ClientConnectionManager::onClientDisconnected(const std::weak_ptr<ykt::net::Server>&,
                                                   const std::shared_ptr<ykt::net::Connection>& connection) {
  VESK_LOG_DEBUG(server, "ClientConnectionManager::onClientDisconnected");
  {
    std::lock_guard lock(mutex_);
    // The map is ordered for lookup by id, so the connection is searched for one by one.
    const auto client = std::find_if(connections_.begin(), connections_.end(), [&](const auto& entry) {
      return entry.second->connection() == connection;
    });
    if (client == connections_.end()) {
      VESK_LOG_WARN(server, "We've lost a connection but could not identify which client it was!");
      // The observer isn't told, which keeps its departures in step with its arrivals.
      return;
    }
    // Not destroyed here: the destructor waits for the io thread, and this call runs on it.
    closed_connections_.push_back(std::move(client->second));
    connections_.erase(client);
  }
  if (observer_ != nullptr) observer_->clientDisconnected();
}

ClientConnection* ClientConnectionManager::findConnection(ClientId client_id) {
  std::lock_guard lock(mutex_);
  const auto client = connections_.find(client_id);
  return client == connections_.end() ? nullptr : client->second.get();
}

void ClientConnectionManager::closeIdleConnections() {
  std::vector<std::shared_ptr<ykt::net::Connection>> idle;
  {
    std::lock_guard lock(mutex_);
    for (const auto& [client_id, client] : connections_)
      if (!client->isWorthKeeping()) idle.push_back(client->connection());
  }
  // The list shares ownership, so the connections stay valid even if their sessions are removed
  // after the mutex was released.
  for (const auto& connection : idle) connection->close();
}

void ClientConnectionManager::deleteClosedConnections() {
  // Declared outside the locked block, so that the sessions are destroyed after the mutex is free
  // again.
  std::vector<std::unique_ptr<ClientConnection>> closed;
  {
    std::lock_guard lock(mutex_);
    closed.swap(closed_connections_);
  }
}

}  // namespace vesk
