#pragma once

#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "transport/LocalAsioConnection.h"
#include "transport/server/LocalAsioServer.h"

namespace ykt::net {

/// A directory for the local sockets of one test.
struct SocketDirectory {
  SocketDirectory() { setenv("VESK_SOCKET_DIRECTORY", path.c_str(), 1); }
  ~SocketDirectory() { std::filesystem::remove_all(path); }

  const std::filesystem::path path =
      std::filesystem::temp_directory_path() / ("vesk-transport-" + std::to_string(getpid()));
};

inline std::shared_ptr<AsioContext> startedContext() {
  auto context = std::make_shared<AsioContext>();
  context->start();
  return context;
}

/// Notes everything that a server, its connections or a client's connection report, as text.
class Diary : public ServerListener, public ConnectStatusListener, public MessageObserver {
 public:
  void onClientConnected(const std::shared_ptr<Server>&,
                         const std::shared_ptr<Connection>& connection) override {
    for (const std::uint16_t type : {1, 2, 4}) connection->addMessageObserver(type, this);
    {
      std::lock_guard lock(mutex_);
      clients_.push_back(connection);
    }
    note("client");
  }
  void onClientDisconnected(const std::weak_ptr<Server>&, const std::shared_ptr<Connection>&) override {
    note("lost");
  }
  void onConnected(const std::shared_ptr<Connection>&) override { note("connected"); }
  void onConnectFailed(const std::shared_ptr<Connection>&) override { note("failed"); }
  void onDisconnected(const std::weak_ptr<Connection>&) override { note("disconnected"); }
  void onMessage(const std::shared_ptr<Connection>& connection, std::uint16_t type,
                 ByteView payload) override {
    note(std::to_string(type) + ":" + std::string(payload.begin(), payload.end()));
    if (react) react(connection);
  }
  void onRequest(const std::shared_ptr<Connection>&, std::uint16_t, ByteView payload,
                 DataBuffer& reply) override {
    reply.assign(payload.begin(), payload.end());
    reply.push_back('!');
  }

  void note(std::string entry) {
    std::lock_guard lock(mutex_);
    entries_.push_back(std::move(entry));
    changed_.notify_all();
  }
  /// The first entries, once there are that many.
  std::vector<std::string> first(std::size_t count) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, std::chrono::seconds(20), [&] { return entries_.size() >= count; });
    return entries_;
  }
  std::shared_ptr<Connection> client(std::size_t index) {
    std::lock_guard lock(mutex_);
    return clients_.at(index);
  }

  std::function<void(const std::shared_ptr<Connection>&)> react;  // to a message

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::string> entries_;
  std::vector<std::shared_ptr<Connection>> clients_;
};

/// A server on a local socket and what it reports.
struct Service {
  Service() {
    server->addListener(&diary);
    server->start();
  }
  ~Service() {
    if (server) server->stop();  // the io thread may hold it for a moment longer than the diary lives
  }

  /// Connects a client and waits for both sides.
  std::shared_ptr<LocalAsioConnection> connect(const std::shared_ptr<AsioContext>& context) {
    auto connection = std::make_shared<LocalAsioConnection>(context);
    connection->connect("service");
    return connection;
  }

  SocketDirectory directory;
  Diary diary;
  std::shared_ptr<AsioContext> context = startedContext();
  std::shared_ptr<Server> server = std::make_shared<LocalAsioServer>(context, "service", true);
};

}  // namespace ykt::net
