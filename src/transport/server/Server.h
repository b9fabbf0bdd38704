#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "transport/AsioContext.h"
#include "transport/Connection.h"
#include "transport/Receivers.h"

namespace ykt::net {

class Server;

/// Hears on the server's io thread which clients come and go.
class ServerListener {
 public:
  /// A client has connected. Nothing is read from it until every listener has returned.
  virtual void onClientConnected(const std::shared_ptr<Server>& /*server*/,
                                 const std::shared_ptr<Connection>& /*connection*/) {}
  virtual void onClientDisconnected(const std::weak_ptr<Server>& /*server*/,
                                    const std::shared_ptr<Connection>& /*connection*/) {}

 protected:
  ~ServerListener() = default;
};

/// Accepts clients on one endpoint and keeps their connections until they end.
///
/// Always owned by a shared pointer. All its state lives on the io thread of its context: every operation may
/// be called from any thread and waits for that thread, so don't hold a lock that a listener takes.
class Server : public std::enable_shared_from_this<Server>, private ConnectStatusListener {
 public:
  explicit Server(std::shared_ptr<AsioContext> context) : context_(std::move(context)) {}
  virtual ~Server() = default;
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  /// Adds a listener, which is borrowed; false when it is registered already.
  bool addListener(ServerListener* listener);
  /// Removes a listener. Once this has returned on another thread, the listener is not called any more.
  bool removeListener(ServerListener* listener);

  /// Opens the endpoint, or throws, and accepts clients. Nothing happens when it is running already.
  void start();
  /// Closes the endpoint and, once what has arrived is delivered, every connection; then waits until the
  /// listeners know. May be started again.
  /// Also done when the last owner lets go of the server.
  void stop();

 protected:
  virtual void startListening() = 0;
  virtual void stopListening() = 0;

  /// Whether enough descriptors are left to keep another connection.
  static bool hasRoomFor(int descriptor);
  /// Announces the connection of a client and starts reading from it. Io thread.
  void addConnection(const std::shared_ptr<Connection>& connection);

  const std::shared_ptr<AsioContext> context_;

 private:
  struct Loss {
    std::shared_ptr<Connection> connection;
    std::vector<ServerListener*> listeners;  // at that time
  };

  void onDisconnected(const std::weak_ptr<Connection>& connection) override;
  void reportLosses();

  // Touched on the io thread only.
  bool running_ = false;
  Receivers<ServerListener> listeners_;
  std::vector<std::shared_ptr<Connection>> connections_;  // also read by `stop`
  std::vector<Loss> losses_;  // that the listeners don't know of yet
};

}  // namespace ykt::net
