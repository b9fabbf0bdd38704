#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "IPCClient/IPCClient.h"
#include "VeskC/VeskC.h"
#include "VeskC/session/ConnectionContext.h"
#include "VeskC/session/DeviceTable.h"
#include "VeskC/session/FrameHistory.h"
#include "VeskC/session/ImageAssembly.h"
#include "VeskC/session/PendingEvent.h"
#include "VeskC/session/PointMapping.h"
#include "VeskC/session/SessionRequests.h"
#include "VeskC/shared/TimestampCorrection.h"
#include "graftwork/DispatchQueue.h"

namespace vesk {

/// The client's side of one connection to the service: logs in, turns what the service tells into events, and
/// keeps what applications may ask about.
///
/// Begins on the io thread that has reached the service and always owned by shared pointers; the connection
/// holds one until the service has gone. The polling thread reads the messages and touches the event. All
/// else may be used from any thread.
class VeskSession {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  VeskSession(std::shared_ptr<ConnectionContext> context, std::shared_ptr<glue::IPCEndPoint> endpoint);
  ~VeskSession();
  VeskSession(const VeskSession&) = delete;
  VeskSession& operator=(const VeskSession&) = delete;

  /// Sends the login. Call it before anything else.
  bool Authenticate();
  bool IsAuthenticated() const { return requests_.IsAuthenticated(); }
  bool IsClosed() const { return endpoint_->IsClosed(); }

  /// Waits for an event until the deadline; false when there was none. What the last event pointed to is
  /// gone. Throws `api_exception` for what can't be handled; the next poll goes on behind it.
  bool Poll(TimePoint deadline);
  /// The event of the last poll. It lies in the session.
  const PendingEvent& event() const { return event_; }
  /// Gives the application's image memory back. Only while nobody polls.
  void ReleaseImages() { images_.ReleaseAll(); }

  SessionRequests& requests() { return requests_; }
  DeviceTable& devices() { return devices_; }
  const FrameHistories& histories() const { return histories_; }
  const PointMapping& points() const { return points_; }

  // The rest is called with the mutex of the wishes held.
  /// The connection is lost. What the application told a second before, the service has saved.
  void End() { context_->wishes.NoteUse(devices_.used(), receive_time_ - 1'000'000); }
  /// The first requests, once the service has accepted the login and the connection has taken the session.
  void Begin();
  /// The service answers with the device's tracking mode, even when it is the old one.
  void GetTrackingMode(const Wishes::Serial& device);
  // These throw `eVeskRS_NotAvailable` when the service can't be told.
  void SubscribeEvents(const std::string& serial);
  void UnsubscribeEvents(const std::string& serial);
  void SetPrimaryDevice(const std::string& serial, bool unsubscribe_others);

 private:
  void KeepAlive();
  void RaiseConnectionLost();

  /// Handles the next message; false when none came in time.
  bool Receive(TimePoint deadline);
  void ReceiveEnvelope();
  void ReceiveImages();
  void HandleResponse(const Message::Response& response, uint32_t device_id);
  void HandleEvent(const Message::Event& event, uint32_t device_id);

  void HandleLogin(const Message::Response& response);
  [[noreturn]] void Refuse(eVeskRS reason);
  void HandleRefusal(const std::string& service_protocol);
  void HandleHeartbeat(const Message::Heartbeat& heartbeat);
  void HandleFrame(const Message::Frame& frame, uint32_t device_id);
  void HandlePolicy(uint32_t flags, uint32_t device_id);
  void HandleConfig(uint32_t request_id, const Message::ConfigSettings& settings, uint32_t device_id);
  void HandleLog(const Message::LogMessage& message, uint32_t device_id);
  void HandleLogs(const Message::LogMessages& messages, uint32_t device_id);
  void HandleTemperatures(const Message::DeviceTemperature& message, uint32_t device_id);

  void HandleDevices(const Message::DeviceList& first, const Message::DeviceList& more);
  std::vector<DeviceTable::Change> UpdateDevices(const std::vector<const Message::Device*>& list);
  void Tell(const DeviceTable::Change& change);
  void Remove(uint32_t device_id);

  template <typename Change>
  void ChangeSubscriptions(Change change);
  void SendSubscriptions(const std::set<std::string>& old);

  const std::shared_ptr<ConnectionContext> context_;
  const std::shared_ptr<glue::IPCEndPoint> endpoint_;
  graftwork::DispatchQueue queue_;  // events that have to wait for their poll
  SessionRequests requests_;
  DeviceTable devices_;
  FrameHistories histories_;
  PointMapping points_;
  qm::TimestampCorrection correction_;
  /// Of whichever device the application gets, if it doesn't tell them apart.
  std::atomic<eVeskTrackingMode> told_mode_ = eVeskTrackingMode_Unknown;

  // Touched by the polling thread only.
  PendingEvent event_;
  ImageAssembly images_;
  std::vector<uint8_t> received_;
  Message::Message envelope_;  // kept, so that frames need no new memory
  int64_t receive_time_ = 0;   ///< of the last message
  TimePoint next_ping_;
};

}  // namespace vesk
