/*
 * Implements the websocket client on websocketpp and keeps it connected. The connection thread
 * looks at the state at intervals and starts an attempt when it is closed; the endpoint's events,
 * on the network thread, then move the state to open or back to closed. Messages go from there
 * straight to the installed handlers, while `Send` works from any thread. Intervals and handlers
 * have no lock and must be set before `Start`.
 */
#include <asio/connect.hpp>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <utility>
#include <websocketpp/client.hpp>
#include <websocketpp/config/asio_no_tls_client.hpp>

#include "ControlClient/SocketClient.h"
#include "config/Settings.h"
#include "log/Log.h"
#include "platform/Thread.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace vesk {
namespace {

using std::chrono::milliseconds;

/// The library notes the machine's byte order at its first use, without a lock: let that be before any
/// thread.
[[maybe_unused]] const auto kByteOrderIsKnown = websocketpp::lib::net::_htonll(0);

using AsioConfig = websocketpp::config::asio_client;

/// Connects to a host and a port. The library would print the port of its URI by the rules of the
/// application's locale, which may make "1,024" of it.
class Transport : public websocketpp::transport::asio::endpoint<AsioConfig::transport_config> {
 public:
  void SetAddress(std::string host, std::string port) {
    host_ = std::move(host);
    port_ = std::move(port);
  }

 protected:
  using Handler = websocketpp::transport::connect_handler;

  // Takes the place of the library's method of this name, which would resolve the URI. `done` has
  // to be called once on each path, or the state would stay at connecting. The lambdas hold the
  // resolver, since destroying it would cancel the lookup.
  void async_connect(const transport_con_ptr& connection, const websocketpp::uri_ptr& /*uri*/,
                     const Handler& done) {
    const auto resolver = std::make_shared<asio::ip::tcp::resolver>(get_io_service());
    resolver->async_resolve(host_, port_, [=](const asio::error_code& unknown, const auto& addresses) {
      if (unknown) return done(unknown);
      asio::async_connect(connection->get_raw_socket(), addresses,
                          [=, keep = resolver](const asio::error_code& error, const auto&) { done(error); });
    });
  }

 private:
  std::string host_;
  std::string port_;
};

struct ClientConfig : AsioConfig {
  using transport_type = Transport;
};

}  // namespace

/// Has two threads: the network thread runs the endpoint, the connection thread decides when to connect.
/// There is one attempt or connection at a time, so every event is about the current one.
class WebsocketppClient : public SocketClient {
 public:
  WebsocketppClient(std::optional<std::string> ip, std::optional<std::string> port);
  ~WebsocketppClient() override;

  void SetConnectRetryInterval(milliseconds interval) override { connectRetryInterval_ = interval; }
  void SetConnectedPollInterval(milliseconds interval) override { connectedPollInterval_ = interval; }
  void SetAutoReconnect(bool enabled) override { autoReconnect_ = enabled; }
  void SetMessageHandler(MessageHandler handler) override { onText_ = std::move(handler); }
  void SetBinaryMessageHandler(MessageHandler handler) override { onBinary_ = std::move(handler); }

  void Start() override {
    connectionThread_ = vesk::platform::Thread("control client", [this] { keepConnected(); });
  }
  bool Connect() override;
  bool IsConnected() const override;
  bool Send(const std::string& text) override;

 private:
  using Endpoint = websocketpp::client<ClientConfig>;
  enum class State { closed, connecting, open };

  void ReadEndpointConfig();
  void keepConnected();
  void setState(State state);
  void OnOpen();
  void OnClose();
  void OnFail();
  void OnMessage(const Endpoint::message_ptr& message);

  std::string port_ = "1024";
  std::string ip_ = "127.0.0.1";
  milliseconds connectRetryInterval_{1000};
  milliseconds connectedPollInterval_{2000};
  bool autoReconnect_ = true;
  MessageHandler onText_;
  MessageHandler onBinary_;

  mutable std::mutex mutex_;  // guards the next three
  State state_ = State::closed;
  websocketpp::connection_hdl connection_;
  bool isStopping_ = false;
  std::condition_variable stopping_;

  Endpoint endpoint_;
  vesk::platform::Thread networkThread_;
  vesk::platform::Thread connectionThread_;
};

// The caller's address is applied after the service's settings, so it wins. The network thread
// starts last, when the endpoint is fully set up.
WebsocketppClient::WebsocketppClient(std::optional<std::string> ip, std::optional<std::string> port) {
  ReadEndpointConfig();
  if (ip) ip_ = *std::move(ip);
  if (port) port_ = *std::move(port);

  endpoint_.clear_access_channels(websocketpp::log::alevel::all);
  endpoint_.clear_error_channels(websocketpp::log::elevel::all);
  endpoint_.init_asio();
  endpoint_.SetAddress(ip_, port_);
  // Keeps `run` from returning while there is nothing to do; otherwise the network thread could
  // end before the first connection.
  endpoint_.start_perpetual();
  networkThread_ = vesk::platform::Thread("control network", [this] { endpoint_.run(); });
}

// The flag is set under the lock, so the connection thread can't miss it between its test and its
// sleep. That thread is joined before the endpoint stops, so it can't start an attempt on a
// stopped endpoint; once the network thread is joined too, no handler can run.
WebsocketppClient::~WebsocketppClient() {
  {
    const std::lock_guard lock(mutex_);
    isStopping_ = true;
  }
  stopping_.notify_all();
  connectionThread_.join();
  endpoint_.stop();
  networkThread_.join();
}

void WebsocketppClient::ReadEndpointConfig() {
  const Value config = ReadJsonFile(ResourceManager::OpenServiceHandTrackerConfig());
  config.get(settings::kBroadcastServerPort.key, port_);
  config.get(settings::kBroadcastServerIp.key, ip_);
}

// Also wakes while an attempt is under way; `Connect` then does nothing and returns true. With the
// default intervals a lost connection is noticed after up to 2 s, and this thread's attempts are
// at least 1 s apart. Without automatic reconnection the thread ends as soon as it sees an open
// connection.
void WebsocketppClient::keepConnected() {
  std::unique_lock lock(mutex_);
  while (!isStopping_) {
    const bool isOpen = state_ == State::open;
    if (isOpen && !autoReconnect_) return;
    if (!isOpen) {
      // `Connect` locks the same mutex, which one thread can't lock twice.
      lock.unlock();
      if (!Connect()) return;  // the address stays what it is
      lock.lock();
    }
    stopping_.wait_for(lock, isOpen ? connectedPollInterval_ : connectRetryInterval_,
                       [this] { return isStopping_; });
  }
}

bool WebsocketppClient::Connect() {
  {
    const std::lock_guard lock(mutex_);
    // Test and change happen under one lock, so the connection thread and another caller can't
    // both begin an attempt.
    if (state_ != State::closed) return true;
    state_ = State::connecting;
  }
  std::error_code error;
  const auto connection = endpoint_.get_connection("ws://localhost", error);  // `Transport` has the address
  if (error) {
    setState(State::closed);
    VESK_LOG_ERROR(console, "ControlPanel get connection error: {}", error.message());
    return false;
  }
  connection->set_open_handler([this](const auto&) { OnOpen(); });
  connection->set_close_handler([this](const auto&) { OnClose(); });
  connection->set_fail_handler([this](const auto&) { OnFail(); });
  connection->set_message_handler([this](const auto&, const auto& message) { OnMessage(message); });
  {
    const std::lock_guard lock(mutex_);
    // Stored before the attempt begins, because `OnOpen` may come soon after and `Send` then needs
    // the handle.
    connection_ = connection;
  }
  endpoint_.connect(connection);
  return true;
}

void WebsocketppClient::setState(State state) {
  const std::lock_guard lock(mutex_);
  state_ = state;
}

void WebsocketppClient::OnOpen() {
  VESK_LOG_DEBUG(console, "ControlPanel connection opened");
  setState(State::open);
}

void WebsocketppClient::OnClose() {
  VESK_LOG_DEBUG(console, "ControlPanel connection closed");
  setState(State::closed);
}

void WebsocketppClient::OnFail() {
  VESK_LOG_DEBUG(console, "ControlPanel connection failed");
  setState(State::closed);
}

void WebsocketppClient::OnMessage(const Endpoint::message_ptr& message) {
  const bool isText = message->get_opcode() == websocketpp::frame::opcode::text;
  const MessageHandler& handler = isText ? onText_ : onBinary_;
  // Messages of a kind without a handler are dropped.
  if (handler) handler(message->get_payload());
}

bool WebsocketppClient::IsConnected() const {
  const std::lock_guard lock(mutex_);
  return state_ == State::open;
}

// Copies the handle and sends without the lock, so that sending doesn't hold up the events. The
// handle is a weak pointer: if the connection has gone by then, the library reports an error and
// the result is false. True means that the message is queued, not that it has arrived.
bool WebsocketppClient::Send(const std::string& text) {
  websocketpp::connection_hdl connection;
  {
    const std::lock_guard lock(mutex_);
    if (state_ != State::open) return false;
    connection = connection_;
  }
  VESK_LOG_DEBUG(console, "ControlPanel sending message: {}", text);
  std::error_code error;
  endpoint_.send(connection, text, websocketpp::frame::opcode::text, error);
  if (error) VESK_LOG_ERROR(console, "ControlPanel send error: {}", error.message());
  return !error;
}

std::unique_ptr<SocketClient> CreateSocketClient(std::optional<std::string> ip,
                                                 std::optional<std::string> port) {
  return std::make_unique<WebsocketppClient>(std::move(ip), std::move(port));
}

}  // namespace vesk
