#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "VeskCProtobuf/vesk_message.pb.h"
#include "client_layer/events/IClientLayer.h"
#include "network_layer/NetworkLayerEvent.h"
#include "transport/Connection.h"

namespace vesk {

/// The service's side of one client's session.
///
/// Requests arrive on the io thread of the client's server, which only passes them on: to the client layer,
/// or to the network thread when they are to be answered. Everything else happens on the network thread.
/// Sending never waits: a client that doesn't read misses what would reach it stale. One that asks for more
/// than any application would is disconnected, or its requests would fill the memory.
class ClientConnection final : public ykt::net::MessageObserver {
 public:
  using Queue = EventQueue<const qm::NetworkLayerEvent>;

  /// Takes requests from now on. `network_queue` and `client_layer` must outlive the session.
  ClientConnection(ClientId client_id, std::shared_ptr<ykt::net::Connection> connection, Queue& network_queue,
                   IClientLayer& client_layer);
  /// Waits for the server's io thread. The client layer hears that a client has gone if it knew of it.
  ~ClientConnection() override;

  const std::shared_ptr<ykt::net::Connection>& connection() const { return connection_; }
  /// Whether the client has read nothing for so long that it isn't worth keeping.
  bool hasStalled() const;
  /// Ends the connection of a client that has stalled. Waits for the server's io thread.
  void giveUp();

  /// False when the client has gone.
  bool sendMessage(const Message::Message& message);

  // What the client layer has for the client. A failure is logged.
  void on_event(const Message::Message& message);  ///< a result that is worthless when it is late
  void on_calib(const Message::Message& message);
  void on_device_list(const std::vector<DeviceInfo>& devices);
  void on_image(const ImageEvent& event, const std::string& serial);
  void on_policy(uint32_t flags, const std::optional<std::string>& serial);

  void onMessage(const std::shared_ptr<ykt::net::Connection>& connection, std::uint16_t type,
                 ykt::net::ByteView payload) override;

 private:
  using Serial = std::optional<std::string>;

  /// Counts a request of that many bytes.
  bool isFlooding(std::size_t size);

  template <class Request, class... Arguments>
  void push(Arguments&&... arguments);
  void defer(qm::NetworkLayerEvent::Action action);

  void handleRequest(const Message::Request& request, const Serial& serial);
  void handlePolicyRequest(const Message::Request& request, const Serial& serial);

  // `arrival` is when the request came, in microseconds.
  void handleAuthenticateRequest(const Message::AuthenticateRequest& request, int64_t arrival);
  void handlePingRequest(const Message::Ping& ping, int64_t arrival);

  bool isBehind() const;

  const ClientId client_id_;
  const std::shared_ptr<ykt::net::Connection> connection_;
  Queue& network_queue_;
  IClientLayer& client_layer_;

  // Touched on the io thread only.
  std::chrono::steady_clock::time_point second_began_;
  std::size_t requests_ = 0;  ///< in the second that began then

  // Touched on the network thread only.
  bool authenticated_ = false;  ///< the client layer knows of the client
  bool supports_calibration_message_ = false;
};

}  // namespace vesk
