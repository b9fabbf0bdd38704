/*
 * Takes one client's protobuf requests from its connection and sends results back over the same
 * connection. An incoming envelope is parsed and checked in onMessage and sorted by type in
 * handleRequest. Logins and pings are answered on the spot, and what the client layer must do goes
 * through push, which counts it as work of the connection until the event is deleted. The on_
 * methods carry the other direction: events and images are dropped for a client that lags behind,
 * while device lists, calibrations and policies are sent regardless. The login settles which form
 * of calibration a client gets, so its flags are set before the client layer hears of the client.
 */
#include "network_layer/ClientConnection.h"

#include <fmt/format.h>
#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/wire_format_lite.h>

#include <algorithm>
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

// Age of the backlog from which isBehind holds back events and images.
constexpr auto kStaleAfter = 20ms;
// Total time without progress, added up over the calls of isWorthKeeping, after which a client is
// given up.
constexpr auto kStalledAfter = 2000ms;
// Counted from the construction of the session, not from the first request.
constexpr auto kLoginTime = 5s;
/// A client with more than that to read gets no further images, however young it is.
constexpr std::size_t kMostBeforeImages = 2 << 20;

using ProtocolVersion = std::array<int, 3>;
constexpr int kCompatibleMajorVersion = 3;
constexpr ProtocolVersion kFirstWithCalibrationMessage{3, 1, 0};

/// The value of an enum that this service doesn't know: the field itself then reads as if it weren't there,
/// and its number lies among the unknown fields.
std::optional<int> unknownValue(const std::string& unknown_fields, int field) {
  using google::protobuf::internal::WireFormatLite;
  // Reads straight from the string, which must stay alive and unchanged during the search.
  google::protobuf::io::CodedInputStream input(reinterpret_cast<const uint8_t*>(unknown_fields.data()),
                                               static_cast<int>(unknown_fields.size()));
  // ReadTag gives 0 at the end of the data and for a malformed tag, so both end the loop.
  while (const uint32_t tag = input.ReadTag()) {
    uint64_t value = 0;
    // The first entry with this number decides. A varint that is cut short gives no value.
    if (tag == WireFormatLite::MakeTag(field, WireFormatLite::WIRETYPE_VARINT))
      return input.ReadVarint64(&value) ? std::optional(static_cast<int>(value)) : std::nullopt;
    // Steps over the value of another field, which must happen before the next tag can be read.
    // Broken data ends the search without a result.
    if (!WireFormatLite::SkipField(&input, tag)) break;
  }
  return std::nullopt;
}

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

// A missing or malformed version counts as incompatible too. Otherwise the first number alone
// decides, so 3.0.0 and 3.9.1 both pass. The result affects what the login is answered, not
// whether it is accepted.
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

// Independent of compatibility: a client with protocol 4.0.0 is told of a mismatch and still gets
// calibration messages. Without a readable version the answer is no.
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

// The ping goes back unchanged beside the service's own time, so the client can match the answer
// to its question.
void answerPing(const Message::Ping& ping, Message::Heartbeat* heartbeat) {
  heartbeat->set_timestamp(GetNowMicroseconds());
  *heartbeat->mutable_ping() = ping;
}

/// Sends the parts of a message, and an empty one that closes it. No answer to a request comes between them.
template <class Parts>
bool sendMessageParts(Connection& connection, const Parts& parts) {
  constexpr auto kPart = static_cast<uint16_t>(TransportMessageType::Part);
  constexpr auto kLastPart = static_cast<uint16_t>(TransportMessageType::LastPart);
  std::vector<Connection::Message> messages;
  // The loop variable must stay a reference, as the last part is recognised by its address. Empty
  // parts are left out. Six filled parts become five of type Part and one of type LastPart, and
  // the empty message below makes seven.
  for (const ByteView& part : parts)
    if (!part.empty()) messages.push_back({&part == &parts.back() ? kLastPart : kPart, part});
  // Goes out even if the last part was empty and no other message bears the closing type.
  messages.push_back({kLastPart, {}});
  return connection.sendTogether(messages);
}

}  // namespace

ClientConnection::ClientConnection(ClientId client_id, std::shared_ptr<Connection> connection,
                                   IClientLayer& client_layer)
    : client_id_(client_id), connection_(std::move(connection)), client_layer_(client_layer) {
  // Comes after all members are initialised, since a request may arrive on the io thread from here
  // on. The observer is a plain pointer, which the destructor has to take back.
  connection_->addMessageObserver(static_cast<uint16_t>(TransportMessageType::Envelope), this);
}

ClientConnection::~ClientConnection() {
  // Must come first: afterwards no request can be handled any more, so authenticated_ is final and
  // no event of this session can follow ClientDisconnected.
  connection_->removeMessageObserver(static_cast<uint16_t>(TransportMessageType::Envelope), this);
  // Pushed without push(), so it adds no work to a connection that is going away.
  if (authenticated_) client_layer_.PushInputEvent(std::make_shared<const ClientDisconnected>(client_id_));
}

/// The request counts as the client's work until the client layer lets go of it.
template <class Request, class... Arguments>
void ClientConnection::push(Arguments&&... arguments) {
  // Before the event is handed over, as the client layer may delete it on another thread at once,
  // and endWork must not come before beginWork.
  connection_->beginWork(request_weight_);
  // The deleter has its own share of the connection, because the event may outlive the session. It
  // also keeps a copy of the weight, as the next message overwrites request_weight_ and both calls
  // need the same number.
  client_layer_.PushInputEvent(std::shared_ptr<const Request>(
      new const Request(client_id_, std::forward<Arguments>(arguments)...),
      [connection = connection_, weight = request_weight_](const Request* request) {
        delete request;
        connection->endWork(weight);
      }));
}

void ClientConnection::onMessage(const std::shared_ptr<Connection>&, std::uint16_t type, ByteView payload) {
  if (payload.empty()) {
    VESK_LOG_WARN(server, "Received a null message");
    return;
  }
  Message::Message message;
  // In two steps, or the library itself would write about each message that lacks a field.
  const bool parsed = message.ParsePartialFromArray(payload.data(), static_cast<int>(payload.size()));
  // Looked at before the check for completeness: a type this service doesn't know reads as a
  // missing field, and the message could otherwise be reported as unparsable. Without a request,
  // request() gives the empty default and nothing is found.
  if (const auto unknown =
          unknownValue(message.request().unknown_fields(), Message::Request::kTypeFieldNumber)) {
    VESK_LOG_INFO(console, "Discarding message type {}", *unknown);
    return;
  }
  if (!parsed || !message.IsInitialized()) {
    VESK_LOG_WARN(server, "Unable to parse message");
    return;
  }

  VESK_LOG_DEBUG(server, "Client ID: {}", client_id_);
  VESK_LOG_DEBUG(server, "Read request: {}, size: {}", type, payload.size());
  // Well-formed messages of other kinds are ignored without a word in the log.
  if (message.kind() != Message::Message::Request || !message.has_request()) return;
  // Set before the request is handled, because push reads it. A login pushes up to four events,
  // and each counts with this full weight.
  request_weight_ = Connection::workFor(payload.size());
  // A missing serial becomes an empty optional, which stays distinct from a serial that is an
  // empty string.
  handleRequest(message.request(), message.has_device_serial() ? Serial(message.device_serial()) : Serial());
}

void ClientConnection::handleRequest(const Message::Request& request, const Serial& serial) {
  // Both lists are checked whatever the type is, before any names are copied. Exactly kMostNames
  // are still accepted.
  if (request.subscribed_devices_size() > kMostNames || request.device_hints_size() > kMostNames) {
    VESK_LOG_WARN(server, "Discarding a request of client {} with too many names", client_id_);
    return;
  }
  switch (request.type()) {
    case Message::Request::Authenticate:
      return handleAuthenticateRequest(request.authenticate());
    case Message::Request::Ping:
      return handlePingRequest(request.ping());
    case Message::Request::Policy:
      return handlePolicyRequest(request, serial);
    case Message::Request::Device:
      return push<DeviceListQuery>();
    case Message::Request::Pipeline:
      // An action with an unknown number would read as the field's default and pause or resume the
      // client against its wish, so it is dropped. Among known actions, whatever isn't Pause means
      // false.
      if (!unknownValue(request.unknown_fields(), Message::Request::kPipelineActionFieldNumber))
        push<PauseUpdate>(request.pipeline_action() == Message::Pause);
      return;
    case Message::Request::SubscribedEvents: {
      const auto& devices = request.subscribed_devices();
      // The names are copied, since the parsed message is gone once onMessage returns, while the
      // event may live longer.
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
    // Reached by types that the protocol knows but that have no case above. Numbers unknown to the
    // protocol were already discarded in onMessage.
    default:
      VESK_LOG_INFO(console, "Discarding message type {}", static_cast<int>(request.type()));
  }
}

void ClientConnection::handlePolicyRequest(const Message::Request& request, const Serial& serial) {
  // Both masks are needed for an update by set and clear. If either is missing, the request is
  // taken as the older form with a single policy value, and the serial is not passed on.
  if (!request.has_policy_set() || !request.has_policy_clear()) {
    VESK_LOG_INFO(console, "LegacyPolicyFlagUpdate, client id: {}, policy: {}", client_id_, request.policy());
    return push<LegacyPolicyFlagUpdate>(request.policy());
  }

  const uint32_t set = request.policy_set();
  const uint32_t clear = request.policy_clear();
  // The mask decides about the log line alone; the update below is pushed for all flags.
  if (((set | clear) & (eVeskPolicyFlag_HeadMountedTracking | eVeskPolicyFlag_ScreenTop)) != 0)
    VESK_LOG_INFO(console, "PolicyFlagUpdate (tracking mode), client id: {}, set: {}, clear: {}", client_id_,
                  set, clear);
  push<PolicyFlagUpdate>(set, clear, serial,
                         request.has_ping() ? std::optional(request.ping().timestamp()) : std::nullopt);
}

/// Answers first: what the client layer has for the client comes behind its login.
void ClientConnection::handleAuthenticateRequest(const Message::AuthenticateRequest& request) {
  // A client of another version is served all the same.
  const bool compatible = checkClientCompatibility(request);
  // Set before ClientConnected is pushed, because from then on the network thread may send device
  // lists and images, whose content depends on it.
  supports_calibration_message_ = supportsCalibrationMessage(request);
  // From here on the login time no longer applies and the destructor will report the client's
  // departure.
  authenticated_ = true;
  // Without an origin the current one stays: the device center at first, or what an earlier login
  // chose. An unknown origin also reads as missing, so it changes nothing and is merely logged
  // below.
  if (request.has_origin()) device_center_origin_ = request.origin() != Message::CamZero;
  if (const auto unknown =
          unknownValue(request.unknown_fields(), Message::AuthenticateRequest::kOriginFieldNumber))
    VESK_LOG_WARN(console, "Client request origin {} is not supported", *unknown);

  Message::Message answer =
      responseOfType(Message::Response::Authenticate, compatible ? Message::Success : Message::Error);
  Message::AuthenticateResponse* const response = answer.mutable_response()->mutable_authenticate();
  response->set_client_id(static_cast<uint32_t>(client_id_));
  response->set_protocol_version(kProtocolVersion);
  response->set_software_version(kLibraryVersion);
  if (request.has_ping()) answerPing(request.ping(), response->mutable_heartbeat());
  // The outcome is kept for the end. The events below are pushed even if sending failed, so that
  // the later ClientDisconnected has a ClientConnected before it.
  const bool answered = sendMessage(answer);

  // Must be the first event of the login, as the ones after it refer to a client that the client
  // layer has to know.
  push<ClientConnected>((request.capabilities() & Message::MultiDeviceAware) != 0,
                        (request.capabilities() & Message::FiducialTracking) != 0, device_center_origin_);
  if (const auto headset = Value::parse(request.metadata()).getOptional<std::string>("headset_name"))
    push<HeadsetNameUpdate>(*headset);
  // Lets the client have the device list without asking for it.
  push<DeviceListQuery>();
  push<PolicyFlagUpdate>(0U, 0U, std::nullopt);  // is answered with the policy in force

  if (!answered) {
    VESK_LOG_ERROR(server, "Failed to authentication response message to tcp client.");
    return;
  }
  VESK_LOG_INFO(console, "Starting 'ClientConnection' event");
  VESK_LOG_INFO(
      server, "Client authenticated with protocol version {}, software version: {}, app name: {}, origin: {}",
      request.protocol_version(), request.software_version(),
      request.has_app_name() ? request.app_name() : "<Unknown>",
      device_center_origin_ ? "device center" : "primary camera");
}

// Runs on the io thread, so a failure can't go through logUnlessSent, whose flag belongs to the
// network thread. The answer is sent even to a client that is behind.
void ClientConnection::handlePingRequest(const Message::Ping& ping) {
  Message::Message answer = responseOfType(Message::Response::Heartbeat);
  answerPing(ping, answer.mutable_response()->mutable_heartbeat());
  sendMessage(answer);
}

bool ClientConnection::isBehind(std::size_t most_memory) const {
  // Taken once, so that age and memory describe the same moment.
  const ykt::net::Backlog backlog = connection_->backlog();
  // With the default limit of SIZE_MAX the second test can't be true and age alone counts. A
  // backlog of 10 ms and 3 MiB lets an event through but no image.
  return backlog.age >= kStaleAfter || backlog.memory > most_memory;
}

bool ClientConnection::isWorthKeeping() {
  const auto now = std::chrono::steady_clock::now();
  if (!authenticated_ && now - connected_at_ >= kLoginTime) {
    VESK_LOG_WARN(server, "Client {} has not logged in: its connection is closed", client_id_);
    return false;
  }

  // A pause in which nobody asked was one of the service or the whole machine: it counts for little.
  const auto since_last = std::min<std::chrono::nanoseconds>(now - asked_at_, 100ms);
  // The state of the client's reading, compared with that of the previous call to see whether
  // anything has moved.
  const auto taken = connection_->backlog().taken;
  // Time adds up while the value exists and stays the same; anything else starts again from zero.
  // Asked every 50 ms, a stuck client reaches 2000 ms with the fortieth unchanged answer. As a gap
  // counts for 100 ms at most, at least twenty such answers are needed.
  stalled_for_ = taken && taken == taken_ ? stalled_for_ + since_last : 0ns;
  taken_ = taken;
  asked_at_ = now;
  if (stalled_for_ < kStalledAfter) return true;
  VESK_LOG_WARN(server, "Client {} has read nothing for {} ms: its connection is closed", client_id_,
                std::chrono::milliseconds(kStalledAfter).count());
  return false;
}

bool ClientConnection::sendMessage(const Message::Message& message) {
  return SendEnvelope(*connection_, message);
}

void ClientConnection::logUnlessSent(bool sent) {
  // The flag is touched on failure only, as the test of sent comes first. The first failure sets
  // it and is logged, later ones find it set and return.
  if (sent || std::exchange(send_failed_, true)) return;
  VESK_LOG_ERROR(server, "Failed to send message to tcp client.");
}

void ClientConnection::on_event(const Message::Message& message) {
  // A result left out here isn't a failure and leaves no trace in the log.
  if (!isBehind()) logUnlessSent(sendMessage(message));
}

void ClientConnection::on_calib(const Message::Message& message) {
  // Sent even to a client that is behind, since a calibration doesn't go stale like an event.
  // Clients without support get it inside each image instead.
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
  // Checked before the message is built, which spares the work for an image that would be dropped.
  if (isBehind(kMostBeforeImages)) return;
  std::optional<CalibrationBlob> calibration;
  // Only for clients that get no calibration messages; the others would receive it twice.
  if (!supports_calibration_message_ && event.calibration) calibration = event.calibration->to_blob();
  const FlatBuffersMessage message = buildImageFlatbuffer(event, serial, calibration);
  // The buffers refer to memory of the message and the event, so both must live until this call
  // returns.
  logUnlessSent(sendMessageParts(*connection_, message.buffers()));
}

void ClientConnection::on_policy(uint32_t flags, const Serial& serial) {
  Message::Message message = responseOfType(Message::Response::Policy);
  // Without a serial the field stays unset, which differs from sending an empty one.
  if (serial) message.set_device_serial(*serial);
  message.mutable_response()->set_policy(flags);
  logUnlessSent(sendMessage(message));
}

}  // namespace vesk
