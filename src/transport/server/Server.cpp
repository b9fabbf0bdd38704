/*
 * Runs the life of a server's clients on the io thread of its context: public calls hand their
 * work over with `run`, so the shared lists need no lock. A connection joins in `addConnection`
 * and leaves in `onDisconnected`, which queues its loss. `reportLosses` tells the listeners later,
 * from the posted task or at the end of `stop`.
 */
#include "transport/server/Server.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "platform/FileDescriptor.h"

namespace ykt::net {
namespace {

/// For reading them when the server stops.
constexpr std::chrono::milliseconds kLastRequests{200};

}  // namespace

bool Server::addListener(ServerListener* listener) {
  return context_->run([&] { return listeners_.add(listener); });
}

bool Server::removeListener(ServerListener* listener) {
  return context_->run([&] { return listeners_.remove(listener); });
}

void Server::start() {
  context_->run([&] {
    if (running_) return;
    running_ = true;
    try {
      startListening();
    } catch (...) {
      // Otherwise a later `start` would return at once without listening.
      running_ = false;
      throw;
    }
  });
}

void Server::stop() {
  context_->run([&] {
    if (!running_) return;
    running_ = false;
    stopListening();
    for (const auto& connection : connections_) connection->finish();
  });
  // On the io thread this wait would hold up the very thread that empties `connections_`.
  if (!context_->isIoThread())
    context_->waitUntil(deadlineAfter(kLastRequests), [&] { return connections_.empty(); });
  context_->run([&] {
    // Iterates over a copy, because `onDisconnected` erases from `connections_`.
    for (const auto& connection : std::vector(connections_)) connection->close();
  });
  context_->run([&] { reportLosses(); });
}

bool Server::hasRoomFor(int descriptor) { return !vesk::platform::DescriptorsAreScarce(descriptor); }

void Server::addConnection(const std::shared_ptr<Connection>& connection) {
  connections_.push_back(connection);
  connection->setStatusListener(this);
  try {
    // An earlier listener in this round may have removed a later one, hence the second look.
    for (ServerListener* listener : listeners_.all())
      if (listeners_.contains(listener)) listener->onClientConnected(shared_from_this(), connection);
  } catch (...) {
    connection->close();
    throw;
  }
  if (connection->isConnected()) connection->notifyConnected();
}

void Server::onDisconnected(const std::weak_ptr<Connection>& lost) {
  const auto connection = lost.lock();
  context_->signal([&] {
    connections_.erase(std::remove(connections_.begin(), connections_.end(), connection), connections_.end());
  });
  connection->setStatusListener(nullptr);

  // Later, because whoever closed the connection may hold what a listener needs.
  losses_.push_back({connection, listeners_.all()});
  context_->post([self = weak_from_this()] {
    if (const auto server = self.lock()) server->reportLosses();
  });
}

void Server::reportLosses() {
  // Emptying `losses_` first keeps a loss from being reported twice when a listener causes another
  // one.
  for (const auto& [connection, listeners] : std::exchange(losses_, {}))
    for (ServerListener* listener : listeners)
      if (listeners_.contains(listener)) listener->onClientDisconnected(weak_from_this(), connection);
}

}  // namespace ykt::net
