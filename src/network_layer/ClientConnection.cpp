#include "network_layer/ClientConnection.h"

#include <fmt/format.h>

#include <array>
#include <chrono>
#include <cstdio>
#include <utility>

#include "DataStructures/Version.h"
#include "Metrics/Clock.h"
#include "log/Log.h"
#include "network_layer/EventMessages.h"
#include "network_layer/FlatBuffersMessage.h"
#include "transport/Envelope.h"
#include "utility/Value.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;
using ykt::net::ByteView;
using ykt::net::Connection;

constexpr auto kStaleAfter = 20ms;
constexpr auto kStalledAfter = 2000ms;
/// An application that changes its policy for each of four devices a thousand times a second stays below. The
/// longest request that the server takes does, too, though it counts as many.
constexpr std::size_t kMaxRequestsPerSecond = 10000;
constexpr std::size_t kRequestSize = 128;

using ProtocolVersion = std::array<int, 3>;
constexpr int kCompatibleMajorVersion = 3;
constexpr ProtocolVersion kFirstWithCalibrationMessage{3, 1, 0};

/// The three numbers of the client's protocol version; whatever follows them is ignored.
std::optional<ProtocolVersion> parseVersion(const Message::AuthenticateRequest& request) {
  if (!request.has_protocol_version()) {
    VESK_LOG_DEBUG(server, "Authentication request contains no software version information.");
    return std::nullopt;
  }
  auto [major, minor, patch] = ProtocolVersion{};
  // Numbers of nine digits always fit.
  if (std::sscanf(request.protocol_version().c_str(), "%9d.%9d.%9d", &major, &minor, &patch) != 3) {
    VESK_LOG_INFO(server, "Authentication request contains wrong number of version tokens.");
    return std::nullopt;
  }
  return ProtocolVersion{major, minor, patch};
}

bool checkClientCompatibility(const Message::AuthenticateRequest& request) {
  const auto version = parseVersion(request);
  if (!version) return false;
  if (version->front() == kCompatibleMajorVersion) {
    VESK_LOG_INFO(console, "Client info, protocol {} software version {}", request.protocol_version(),
                  request.software_version());
    return true;
  }

  const std::string mismatch = fmt::format(
      "Authentication request - client version mismatch. \nClient protocol version:{}\n"
      "Server protocol version:{}\nClient software version:{}",
      request.protocol_version(), kProtocolVersion, request.software_version());
  VESK_LOG_ERROR(server, "{}", mismatch);
  VESK_LOG_ERROR(console, "{}", mismatch);
  return false;
}

bool supportsCalibrationMessage(const Message::AuthenticateRequest& request) {
  const auto version = parseVersion(request);
  return version && *version >= kFirstWithCalibrationMessage;
}

Message::Message responseOfType(Message::Response::ResponseType type,
                                Message::ResultCode result = Message::Success) {
  Message::Message message;
  message.set_kind(Message::Message::Response);
  message.mutable_response()->set_type(type);
  message.mutable_response()->set_result(result);
  return message;
}

/// Tells the time halfway between the ping's arrival and now: clients take half of the round trip for the way
/// back, however long the ping has been waiting here.
void answerPing(const Message::Ping& ping, int64_t arrival, Message::Heartbeat* heartbeat) {
  heartbeat->set_timestamp(arrival + (GetNowMicroseconds() - arrival) / 2);
  *heartbeat->mutable_ping() = ping;
}

/// Sends the parts of a message, and an empty one that closes it.
template <class Parts>
bool sendMessageParts(Connection& connection, const Parts& parts) {
  constexpr auto kPart = static_cast<uint16_t>(TransportMessageType::Part);
  constexpr auto kLastPart = static_cast<uint16_t>(TransportMessageType::LastPart);
  for (const ByteView& part : parts)
    if (!part.empty() && !connection.send(&part == &parts.back() ? kLastPart : kPart, part)) return false;
  return connection.send(kLastPart, {});
}

void logUnlessSent(bool sent) {
  if (!sent) VESK_LOG_ERROR(server, "Failed to send message to tcp client.");
}

}  // namespace

ClientConnection::ClientConnection(ClientId client_id, std::shared_ptr<Connection> connection,
                                   Queue& network_queue, IClientLayer& client_layer)
    : client_id_(client_id),
      connection_(std::move(connection)),
      network_queue_(network_queue),
      client_layer_(client_layer) {
  connection_->addMessageObserver(static_cast<uint16_t>(TransportMessageType::Envelope), this);
}

ClientConnection::~ClientConnection() {
  connection_->removeMessageObserver(static_cast<uint16_t>(TransportMessageType::Envelope), this);
  if (authenticated_) push<ClientDisconnected>();
}

template <class Request, class... Arguments>
void ClientConnection::push(Arguments&&... arguments) {
  client_layer_.PushInputEvent(
      std::make_shared<const Request>(client_id_, std::forward<Arguments>(arguments)...));
}

void ClientConnection::defer(qm::NetworkLayerEvent::Action action) {
  network_queue_.push(std::make_shared<const qm::NetworkLayerEvent>(client_id_, std::move(action)));
}

bool ClientConnection::isFlooding(std::size_t size) {
  const auto now = std::chrono::steady_clock::now();
  if (now >= second_began_ + 1s) {
    second_began_ = now;
    requests_ = 0;
  }
  requests_ += 1 + size / kRequestSize;
  return requests_ > kMaxRequestsPerSecond;
}

void ClientConnection::onMessage(const std::shared_ptr<Connection>&, std::uint16_t type, ByteView payload) {
  if (isFlooding(payload.size())) {
    VESK_LOG_WARN(server, "Client {} floods the service with requests: its connection is closed", client_id_);
    connection_->close();
    return;
  }
  if (payload.empty()) {
    VESK_LOG_WARN(server, "Received a null message");
    return;
  }
  Message::Message message;
  // In two steps, or the library itself would write about each message that lacks a field.
  if (!message.ParsePartialFromArray(payload.data(), static_cast<int>(payload.size())) ||
      !message.IsInitialized()) {
    VESK_LOG_WARN(server, "Unable to parse message");
    return;
  }

  VESK_LOG_DEBUG(server, "Client ID: {}", client_id_);
  VESK_LOG_DEBUG(server, "Read request: {}, size: {}", type, payload.size());
  if (message.kind() != Message::Message::Request) return;
  handleRequest(message.request(), message.has_device_serial() ? Serial(message.device_serial()) : Serial());
}

void ClientConnection::handleRequest(const Message::Request& request, const Serial& serial) {
  const int64_t now = GetNowMicroseconds();
  switch (request.type()) {
    case Message::Request::Authenticate:
      return defer([authenticate = request.authenticate(), now](ClientConnection& client) {
        client.handleAuthenticateRequest(authenticate, now);
      });
    case Message::Request::Ping:
      return defer(
          [ping = request.ping(), now](ClientConnection& client) { client.handlePingRequest(ping, now); });
    case Message::Request::Policy:
      return handlePolicyRequest(request, serial);
    case Message::Request::Device:
      return push<DeviceListQuery>();
    case Message::Request::Pipeline:
      return push<PauseUpdate>(request.pipeline_action() == Message::Pause);
    case Message::Request::SubscribedEvents: {
      const auto& devices = request.subscribed_devices();
      return push<DeviceSubscriptions>(std::vector<std::string>(devices.begin(), devices.end()));
    }
    case Message::Request::DeviceHints: {
      const auto& hints = request.device_hints();
      return push<DeviceHintsUpdate>(serial, std::vector<std::string>(hints.begin(), hints.end()));
    }
    case Message::Request::ClassifierThresholds: {
      const auto& thresholds = request.classifier_thresholds();
      return push<ClassifierThresholdsUpdate>(serial, thresholds.init_threshold(),
                                              thresholds.kill_threshold());
    }
    default:
      VESK_LOG_INFO(console, "Discarding message type {}", static_cast<int>(request.type()));
  }
}

void ClientConnection::handlePolicyRequest(const Message::Request& request, const Serial& serial) {
  if (!request.has_policy_set() || !request.has_policy_clear()) {
    VESK_LOG_INFO(console, "LegacyPolicyFlagUpdate, client id: {}, policy: {}", client_id_, request.policy());
    return push<LegacyPolicyFlagUpdate>(request.policy());
  }

  const uint32_t set = request.policy_set();
  const uint32_t clear = request.policy_clear();
  if (((set | clear) & (eVeskPolicyFlag_HeadMountedTracking | eVeskPolicyFlag_ScreenTop)) != 0)
    VESK_LOG_INFO(console, "PolicyFlagUpdate (tracking mode), client id: {}, set: {}, clear: {}", client_id_,
                  set, clear);
  push<PolicyFlagUpdate>(set, clear, serial);
}

void ClientConnection::handleAuthenticateRequest(const Message::AuthenticateRequest& request,
                                                 int64_t arrival) {
  const bool compatible = checkClientCompatibility(request);
  supports_calibration_message_ = supportsCalibrationMessage(request);
  const bool device_center_origin = request.origin() != Message::CamZero;

  // A client of another version is served all the same.
  authenticated_ = true;
  push<ClientConnected>((request.capabilities() & Message::MultiDeviceAware) != 0,
                        (request.capabilities() & Message::FiducialTracking) != 0, device_center_origin);
  if (const auto headset = Value::parse(request.metadata()).getOptional<std::string>("headset_name"))
    push<HeadsetNameUpdate>(*headset);
  push<DeviceListQuery>();
  push<PolicyFlagUpdate>(0U, 0U, std::nullopt);  // is answered with the policy in force

  Message::Message answer =
      responseOfType(Message::Response::Authenticate, compatible ? Message::Success : Message::Error);
  Message::AuthenticateResponse* const response = answer.mutable_response()->mutable_authenticate();
  response->set_client_id(static_cast<uint32_t>(client_id_));
  response->set_protocol_version(kProtocolVersion);
  response->set_software_version(kLibraryVersion);
  if (request.has_ping()) answerPing(request.ping(), arrival, response->mutable_heartbeat());
  if (!sendMessage(answer)) {
    VESK_LOG_ERROR(server, "Failed to authentication response message to tcp client.");
    return;
  }
  VESK_LOG_INFO(console, "Starting 'ClientConnection' event");
  VESK_LOG_INFO(
      server, "Client authenticated with protocol version {}, software version: {}, app name: {}, origin: {}",
      request.protocol_version(), request.software_version(),
      request.has_app_name() ? request.app_name() : "<Unknown>",
      device_center_origin ? "device center" : "primary camera");
}

void ClientConnection::handlePingRequest(const Message::Ping& ping, int64_t arrival) {
  Message::Message answer = responseOfType(Message::Response::Heartbeat);
  answerPing(ping, arrival, answer.mutable_response()->mutable_heartbeat());
  sendMessage(answer);
}

bool ClientConnection::isBehind() const { return connection_->sendDelay() >= kStaleAfter; }

bool ClientConnection::hasStalled() const { return connection_->sendDelay() >= kStalledAfter; }

void ClientConnection::giveUp() {
  VESK_LOG_WARN(server, "Client {} has read nothing for {} ms: its connection is closed", client_id_,
                std::chrono::milliseconds(kStalledAfter).count());
  connection_->close();
}

bool ClientConnection::sendMessage(const Message::Message& message) {
  return SendEnvelope(*connection_, message);
}

void ClientConnection::on_event(const Message::Message& message) {
  if (!isBehind()) logUnlessSent(sendMessage(message));
}

void ClientConnection::on_calib(const Message::Message& message) {
  if (supports_calibration_message_ && !sendMessage(message))
    VESK_LOG_ERROR(server, "Failed to send calib message to tcp client.");
}

void ClientConnection::on_device_list(const std::vector<DeviceInfo>& devices) {
  Message::Message message;
  message.set_kind(Message::Message::Event);
  message.mutable_event()->set_type(Message::Event::Device);
  fillDeviceList(devices, message.mutable_event()->mutable_devices(), supports_calibration_message_);
  logUnlessSent(sendMessage(message));
}

void ClientConnection::on_image(const ImageEvent& event, const std::string& serial) {
  if (isBehind()) return;  // asked once, so that images arrive whole
  std::optional<CalibrationBlob> calibration;
  if (!supports_calibration_message_ && event.calibration) calibration = event.calibration->to_blob();
  const FlatBuffersMessage message = buildImageFlatbuffer(event, serial, calibration);
  logUnlessSent(sendMessageParts(*connection_, message.buffers()));
}

void ClientConnection::on_policy(uint32_t flags, const Serial& serial) {
  Message::Message message = responseOfType(Message::Response::Policy);
  if (serial) message.set_device_serial(*serial);
  message.mutable_response()->set_policy(flags);
  logUnlessSent(sendMessage(message));
}

}  // namespace vesk
