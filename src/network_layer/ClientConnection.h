#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "VeskCProtobuf/vesk_message.pb.h"
#include "client_layer/events/IClientLayer.h"
#include "transport/Connection.h"

namespace vesk {

/// The service's side of one client's session.
///
/// Requests arrive on the io thread of the client's server, which handles them in their order: it answers
/// logins and pings itself and passes the others to the client layer. While that has a hundred of them to do,
/// nothing more is read from the client. Everything else happens on the network thread. Sending never waits:
/// a client that doesn't read misses what would reach it stale.
class ClientConnection final : public ykt::net::MessageObserver {
 public:
  /// Takes requests from now on. `client_layer` must outlive the session and all that it was given.
  ClientConnection(ClientId client_id, std::shared_ptr<ykt::net::Connection> connection,
                   IClientLayer& client_layer);
  /// Waits for the server's io thread. The client layer hears that a client has gone if it knew of it.
  ~ClientConnection() override;

  const std::shared_ptr<ykt::net::Connection>& connection() const { return connection_; }
  /// False when the client doesn't log in, or has read nothing for long although there was something for it.
  /// To be asked all the time; the log tells why.
  bool isWorthKeeping();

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

  template <class Request, class... Arguments>
  void push(Arguments&&... arguments);

  void handleRequest(const Message::Request& request, const Serial& serial);
  void handlePolicyRequest(const Message::Request& request, const Serial& serial);
  void handleAuthenticateRequest(const Message::AuthenticateRequest& request);
  void handlePingRequest(const Message::Ping& ping);

  /// Once: a client that has left may have asked for much that is still answered.
  void logUnlessSent(bool sent);
  /// Whether more would reach the client too late.
  bool isBehind(std::size_t most_memory = SIZE_MAX) const;

  const ClientId client_id_;
  const std::shared_ptr<ykt::net::Connection> connection_;
  IClientLayer& client_layer_;
  const std::chrono::steady_clock::time_point connected_at_ = std::chrono::steady_clock::now();

  std::atomic<bool> authenticated_ = false;  ///< the client layer knows of the client
  std::atomic<bool> supports_calibration_message_ = false;

  // Touched on the io thread only.
  bool device_center_origin_ = true;
  int request_weight_ = 1;  ///< of the request in hand, as work of the connection

  // Touched on the network thread only.
  bool send_failed_ = false;
  std::optional<std::int64_t> taken_;  ///< by the client, when it was last asked about
  std::chrono::steady_clock::time_point asked_at_ = connected_at_;
  std::chrono::nanoseconds stalled_for_{0};
};

}  // namespace vesk
