/*
 * Turns calls into protobuf messages and hands them to the endpoint. NewRequest refuses until a
 * client id is known, and stamps what it makes with that id and a fresh number; Send serializes,
 * checks the size and reports failure. A session goes through Authenticate, SetClientId and then
 * Begin, which repeats what the application wanted before there was a session. The state that
 * threads share here is atomic.
 */
#include "VeskC/session/SessionRequests.h"

#include <cstring>
#include <filesystem>
#include <random>

#include "DataStructures/Version.h"
#include "Metrics/Clock.h"
#include "VeskC/shared/Times.h"
#include "VeskC/shared/api_exception.h"
#include "platform/Module.h"
#include "transport/Connection.h"
#include "transport/Envelope.h"

namespace vesk {

Message::Message SessionRequests::NewRequest(Message::Request::RequestType type, const Serial& device) {
  // Checked first, so a refused request uses up no number.
  if (!IsAuthenticated()) throw api_exception(eVeskRS_HandshakeIncomplete);
  Message::Message message;
  message.set_kind(Message::Message::Request);
  if (device) message.set_device_serial(*device);
  Message::Request& request = *message.mutable_request();
  request.set_type(type);
  request.set_client_id(client_id_);
  // The atomic increment gives requests from different threads different numbers.
  request.set_request_number(next_request_id_++);
  return message;
}

uint32_t SessionRequests::Send(const Message::Message& message) {
  // The size is checked before the endpoint is touched, so a request that is too large throws
  // without calling on_failure_, and the connection stays in use.
  const std::string bytes = message.SerializeAsString();
  // The service would end the connection.
  if (bytes.size() > ykt::net::Connection::kMaxClientPayload) throw api_exception(eVeskRS_InvalidArgument);
  // A closed connection and a failed write end alike: on_failure_ is called first, then the caller
  // gets the exception.
  if (open_ && endpoint_->Send(bytes)) return message.request().request_number();
  on_failure_();
  throw api_exception(eVeskRS_UnexpectedClosed);
}

// Builds its message by hand, since NewRequest throws as long as there is no client id.
bool SessionRequests::Authenticate() {
  Message::Message message;
  message.set_kind(Message::Message::Request);
  Message::Request& request = *message.mutable_request();
  request.set_type(Message::Request::Authenticate);
  request.set_request_number(next_request_id_++);

  Message::AuthenticateRequest& login = *request.mutable_authenticate();
  login.set_client_value_a(9999);
  login.set_client_value_b(111);
  login.set_client_kind("vesk_client");
  login.set_app_name(std::filesystem::path(platform::ProcessImagePath()).filename().string());
  login.set_protocol_version(kProtocolVersion);
  login.set_software_version(kLibraryVersion);
  login.set_session_nonce(std::random_device()());
  login.set_capabilities(context_.flags);
  login.mutable_ping()->set_timestamp(GetNowMicroseconds());
  if (const std::string metadata = context_.metadata(); !metadata.empty()) login.set_metadata(metadata);
  login.set_origin(static_cast<Message::CoordinateFrame>(context_.tracking_origin));
  try {
    // Whatever api_exception Send throws, for the size or for the connection, becomes false here.
    Send(message);
    return true;
  } catch (const api_exception&) {
    return false;
  }
}

void SessionRequests::Begin() {
  // The wishes are read without locking, so the caller must hold their mutex.
  Wishes& wishes = context_.wishes;
  wishes.BeginSession();
  // Must come before the calls below: SetPolicyFlags merges into this value, so even the first
  // policy request carries all the remembered flags.
  policy_flags_ = wishes.policy_flags | (wishes.images ? eVeskPolicyFlag_Images : 0);
  if (wishes.images_told) SetPolicyFlags({}, eVeskPolicyFlag_Images, 0);
  // The times were taken by the clock here and go out in the service's. With a lead of 500000, a
  // wish told at 2000000 is sent as 1500000.
  for (const Wishes::Mode& mode : wishes.modes)
    SetPolicyFlags(mode.serial, mode.set, mode.clear, SubtractTimes(mode.time, clock_lead_));
  RequestDeviceList();
}

void SessionRequests::Ping() {
  Message::Message message = NewRequest(Message::Request::Ping);
  message.mutable_request()->mutable_ping()->set_timestamp(GetNowMicroseconds());
  Send(message);
}

uint32_t SessionRequests::RequestDeviceList() { return Send(NewRequest(Message::Request::Device)); }

uint32_t SessionRequests::RequestConfigValue(const char* key) {
  Message::Message message = NewRequest(Message::Request::Config);
  message.mutable_request()->mutable_config_query()->add_keys(key);
  return Send(message);
}

uint32_t SessionRequests::SaveConfigValue(const char* key, const VESK_VARIANT& value) {
  Message::Message message = NewRequest(Message::Request::ConfigChange);
  Message::KeyValue& setting = *message.mutable_request()->mutable_config_change()->add_settings();
  setting.set_key(key);
  Message::Value& wire = *setting.mutable_value();  // stays empty for a type that doesn't exist

  uint8_t boolean = 0;  // what comes from C may hold another number than C++ allows in a bool
  // Reads the raw byte and not the bool, and the comparison below then makes any number other than
  // 0 true.
  std::memcpy(&boolean, &value.boolean, sizeof boolean);
  if (value.type == eVeskValueType_Boolean) wire.set_bool_value(boolean != 0);
  if (value.type == eVeskValueType_Int32) wire.set_int32_value(value.int32);
  if (value.type == eVeskValueType_Float) wire.set_float_value(value.float32);
  // A null string leaves the value empty. The plus copies the pointer, so that no reference is
  // bound to a member of a record that may be unaligned.
  if (value.type == eVeskValueType_String && value.string) wire.set_string_value(+value.string);
  return Send(message);
}

void SessionRequests::SetPolicyFlags(const Serial& device, uint32_t set, uint32_t clear,
                                     std::optional<int64_t> time) {
  uint32_t old = policy_flags_;
  uint32_t flags = 0;
  // When another thread changes the flags in between, the exchange loads the new value into `old`
  // and the merge is done again, so neither change is lost. With old 6, set 1 and clear 3, the
  // result is 5: bit 0 is in both and ends up set.
  do flags = set | (old & ~clear);
  while (!policy_flags_.compare_exchange_weak(old, flags));

  Message::Message message = NewRequest(Message::Request::Policy, device);
  // The message carries the merged flags as well as the change that led to them.
  message.mutable_request()->set_policy(flags);
  message.mutable_request()->set_policy_set(set);
  message.mutable_request()->set_policy_clear(clear);
  if (time) message.mutable_request()->mutable_ping()->set_timestamp(*time);
  Send(message);
}

void SessionRequests::SetPause(bool pause) {
  // Both the current flags and the granted ones must have the bit. `granted_` starts with all bits
  // set, so until the service tells its policy only the application's own wish counts.
  if (!(policy_flags_ & granted_ & eVeskPolicyFlag_AllowPauseResume))
    throw api_exception(eVeskRS_InvalidArgument);
  Message::Message message;
  message.set_kind(Message::Message::Request);
  message.mutable_request()->set_type(Message::Request::Pipeline);
  message.mutable_request()->set_pipeline_action(pause ? Message::Pause : Message::Resume);
  Send(message);
}

void SessionRequests::SetClassifierThresholds(const Serial& device, float init, float kill) {
  Message::Message message = NewRequest(Message::Request::ClassifierThresholds, device);
  Message::ClassifierThresholds& thresholds = *message.mutable_request()->mutable_classifier_thresholds();
  thresholds.set_init_threshold(init);
  thresholds.set_kill_threshold(kill);
  Send(message);
}

void SessionRequests::SetDeviceHints(const Serial& device, const char* const* hints) {
  Message::Message message = NewRequest(Message::Request::DeviceHints, device);
  // The array ends with a null pointer and must not be null itself.
  for (; *hints; ++hints) {
    // One hint more than kMostNames refuses the whole request; nothing has been sent by then.
    if (message.request().device_hints_size() == kMostNames) throw api_exception(eVeskRS_InvalidArgument);
    message.mutable_request()->add_device_hints(*hints);
  }
  Send(message);
}

void SessionRequests::SetSubscriptions(const std::set<std::string>& serials) {
  Message::Message message = NewRequest(Message::Request::SubscribedEvents);
  // The request lists the whole set and not a change to it. An empty set gives a request that
  // names no device.
  for (const std::string& serial : serials) message.mutable_request()->add_subscribed_devices(serial);
  Send(message);
}

void SessionRequests::TelemetryProfiling(const VESK_TELEMETRY_DATA& data) {
  Message::Message message = NewRequest(Message::Request::TelemetryProfiling);
  Message::TelemetryData& telemetry = *message.mutable_request()->mutable_telemetry();
  telemetry.set_value_1(data.value_1);
  telemetry.set_value_2(data.value_2);
  telemetry.set_value_3(data.value_3);
  telemetry.set_value_4(data.value_4);
  if (data.text_5) telemetry.set_text_5(+data.text_5);  // a copy: the record's own may stand anywhere
  telemetry.set_value_6(data.value_6);
  if (data.text_7) telemetry.set_text_7(+data.text_7);
  Send(message);
}

void SessionRequests::Close() {
  // The exchange lets one caller through, so the endpoint is disconnected once. The flag falls
  // before that, and later sends fail without using the endpoint.
  if (open_.exchange(false)) endpoint_->Disconnect();
}

}  // namespace vesk
