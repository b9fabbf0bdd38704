#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>

#include "IPCClient/IPCClient.h"
#include "VeskC/VeskC.h"
#include "VeskC/session/ConnectionContext.h"
#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk {

/// Sends what an application asks of the service.
///
/// Lives in a session; any thread may ask. No request waits for its answer, which comes as an event; where a
/// request's id is returned, the event carries it. Until the service has answered the login, requests throw
/// `eVeskRS_HandshakeIncomplete`; when one can't be sent, it throws `eVeskRS_UnexpectedClosed`, and when it
/// is more than the service takes, `eVeskRS_InvalidArgument`. Requests that may name a device are made with
/// the mutex of the wishes held.
class SessionRequests {
 public:
  using Serial = Wishes::Serial;

  /// Calls `on_failure` when a request couldn't be sent, on the thread that tried.
  SessionRequests(std::shared_ptr<glue::IPCEndPoint> endpoint, ConnectionContext& context,
                  std::function<void()> on_failure)
      : endpoint_(std::move(endpoint)), context_(context), on_failure_(std::move(on_failure)) {}

  /// False when it couldn't be sent.
  bool Authenticate();
  bool IsAuthenticated() const { return client_id_ != 0; }
  /// The service has answered.
  void SetClientId(uint32_t id) { client_id_ = id; }

  /// By how much the clock here is ahead of the service's, in microseconds, give or take `uncertainty`.
  void SetClockLead(int64_t lead, int64_t uncertainty) {
    clock_lead_ = lead >= -uncertainty && lead <= uncertainty ? 0 : lead;  // it may well be the same clock
  }
  /// The first requests, once the login is answered: what the application wants by now, and the devices.
  void Begin();
  void Ping();
  uint32_t RequestDeviceList();
  uint32_t RequestConfigValue(const char* key);
  uint32_t SaveConfigValue(const char* key, const VESK_VARIANT& value);
  /// What is set wins over what is cleared. With neither, it only asks what holds. A wish that is repeated
  /// goes with the time when it was told.
  void SetPolicyFlags(const Serial& device, uint32_t set, uint32_t clear, std::optional<int64_t> time = {});
  /// Throws `eVeskRS_InvalidArgument` unless the application has asked for it and the service, if it has told
  /// its policy, allows it.
  void SetPause(bool pause);
  void SetClassifierThresholds(const Serial& device, float init, float kill);
  void SetDeviceHints(const Serial& device, const char* const* hints);
  void SetSubscriptions(const std::set<std::string>& serials);
  void TelemetryProfiling(const VESK_TELEMETRY_DATA& data);

  /// As the service last told them, or the application after that.
  uint32_t policy_flags() const { return policy_flags_; }
  /// What the service grants.
  void StorePolicyFlags(uint32_t flags) { granted_ = policy_flags_ = flags; }

  /// Ends the connection to the service; later requests fail.
  void Close();

 private:
  Message::Message NewRequest(Message::Request::RequestType type, const Serial& device = {});
  /// Returns the request's id.
  uint32_t Send(const Message::Message& message);

  const std::shared_ptr<glue::IPCEndPoint> endpoint_;
  ConnectionContext& context_;
  const std::function<void()> on_failure_;
  std::atomic<int64_t> clock_lead_ = 0;
  std::atomic<uint32_t> next_request_id_ = 1;
  std::atomic<uint32_t> client_id_ = 0;  // 0 before the login is answered
  std::atomic<uint32_t> policy_flags_ = 0;
  std::atomic<uint32_t> granted_ = ~0u;  // everything, until the service tells
  std::atomic<bool> open_ = true;
};

}  // namespace vesk
