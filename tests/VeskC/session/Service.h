/*
 * Runs a local server in the test process that plays the service for the client under test.
 * Callbacks of the server note the clients and the decoded messages under a mutex, and the test
 * takes the messages out in order with Hear. Text goes out through Say, raw bytes of a chosen type
 * through Send, both to the clients connected at that moment. The constructor points the socket
 * directory to a fresh folder, so a Service has to exist before a client looks for it.
 */
#pragma once

#include <stdlib.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "WireText.h"
#include "support/TemporaryFolder.h"
#include "transport/server/LocalAsioServer.h"

namespace vesk::test {

/// Stands in for the tracking service: answers logins, says what it is told to say and keeps what it hears.
class Service : ykt::net::ServerListener, ykt::net::MessageObserver {
 public:
  // Tests rely on these values: the client id 7 returns in later requests, and the flags 5 show up
  // as "connection 5".
  static constexpr char kWelcome[] =
      R"(kind: Response response { type: Authenticate result: 0 request_number: 1 authenticate {
         client_id: 7 protocol_version: "3.1.0" software_version: "6.2.1" connection_flags: 5 } })";

  explicit Service(std::string login_answer = kWelcome) : login_answer_(std::move(login_answer)) {
    setenv("VESK_SOCKET_DIRECTORY", folder_.c_str(), 1);
    context_->start();
    server_ = std::make_shared<ykt::net::LocalAsioServer>(context_, kName, false);
    server_->addListener(this);
  }
  ~Service() {
    Stop();
    server_->removeListener(this);
    context_->stop();
  }

  void Start() { server_->start(); }
  void Stop() { server_->stop(); }

  /// To every client that is there.
  void Say(const std::string& text) { Send(1, wire_.Encode(text)); }
  void Send(uint16_t type, const std::string& bytes) {
    // The list is copied and the lock released before sending, so the callbacks needn't wait for a
    // slow send. The shared pointers keep a client alive that leaves meanwhile.
    std::unique_lock lock(mutex_);
    const auto clients = clients_;
    lock.unlock();
    for (const auto& client : clients) client->send(type, bytes);
  }

  void AnswerLogins(std::string text) {
    const std::lock_guard lock(mutex_);
    login_answer_ = std::move(text);
  }

  /// The oldest message that a client has sent; "nothing" when none comes.
  std::string Hear() {
    std::unique_lock lock(mutex_);
    if (!heard_something_.wait_for(lock, std::chrono::seconds(10), [this] { return !heard_.empty(); }))
      return "nothing";
    std::string text = std::move(heard_.front());
    heard_.pop_front();
    return text;
  }

  static constexpr char kName[] = "service";
  std::atomic<bool> hangs_up = false;  ///< right behind its answer to a login

 private:
  void onClientConnected(const std::shared_ptr<ykt::net::Server>&,
                         const std::shared_ptr<ykt::net::Connection>& client) override {
    const std::lock_guard lock(mutex_);
    clients_.push_back(client);
    client->addMessageObserver(1, this);
  }
  void onClientDisconnected(const std::weak_ptr<ykt::net::Server>&,
                            const std::shared_ptr<ykt::net::Connection>& client) override {
    const std::lock_guard lock(mutex_);
    clients_.erase(std::find(clients_.begin(), clients_.end(), client));
  }
  void onMessage(const std::shared_ptr<ykt::net::Connection>& client, uint16_t,
                 ykt::net::ByteView payload) override {
    const std::string text = wire_.Decode({reinterpret_cast<const char*>(payload.data()), payload.size()});
    const std::lock_guard lock(mutex_);
    // An empty answer leaves the login waiting, but it is still kept for Hear. The answer goes out
    // before the login is queued, so once Hear returns a login, its answer has been handed to the
    // connection.
    if (text.find("type: Authenticate") != std::string::npos && !login_answer_.empty()) {
      client->send(1, wire_.Encode(login_answer_));
      if (hangs_up) client->close();
    }
    heard_.push_back(text);
    heard_something_.notify_all();
  }

  const TemporaryFolder folder_;
  const WireText wire_;
  const std::shared_ptr<ykt::net::AsioContext> context_ = std::make_shared<ykt::net::AsioContext>();
  std::shared_ptr<ykt::net::LocalAsioServer> server_;

  std::mutex mutex_;  // guards all below
  std::string login_answer_;
  std::vector<std::shared_ptr<ykt::net::Connection>> clients_;
  std::deque<std::string> heard_;
  std::condition_variable heard_something_;
};

}  // namespace vesk::test
