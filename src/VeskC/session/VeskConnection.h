#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "VeskC/VeskC.h"
#include "VeskC/session/ServerEndpointConfig.h"
#include "VeskC/session/Wishes.h"
#include "VeskC/shared/VeskDevice.h"
#include "utility/Value.h"

namespace vesk {

class Calibration;
class ConnectionContext;
class FrameHistory;
class PortSlot;
class VeskSession;

/// A connection of an application to the tracking service.
///
/// Exists from `VeskCreateConnection` until the last call that uses it after `VeskDestroyConnection` has
/// ended; always owned by a shared pointer. One thread at a time polls; everything else may be called from
/// any thread. A null device is the primary one. Failures are thrown as `api_exception`; without a session
/// that is `eVeskRS_NotConnected`.
class VeskConnection : public std::enable_shared_from_this<VeskConnection> {
 public:
  /// Reads the settings and connects nothing. `config` are the application's own settings, which win over the
  /// file's.
  VeskConnection(const Value& config, uint32_t flags, uint32_t tracking_origin);
  /// Closes.
  ~VeskConnection();

  /// Lets the following polls connect. Nothing changes when it is open already.
  void OpenConnection();
  /// Ends a poll that is running, with `eVeskRS_NotConnected`.
  void CloseConnection();
  /// Whether another process has made this connection, of which this one is a fork. It has none of the
  /// threads and must leave the sockets alone: it can neither use the connection nor destroy it.
  bool IsForeign() const;
  /// Waits up to so many milliseconds for an event; false when there was none. Throws
  /// `eVeskRS_ConcurrentPoll` while another thread polls.
  bool Poll(int64_t timeout, VESK_CONNECTION_MESSAGE* message);
  eVeskConnectionStatus GetConnectionStatus() const;
  eVeskRS GetVersion(eVeskVersionPart part, VESK_VERSION* version) const;

  eVeskRS SetMetadata(const std::string& metadata);
  /// Null goes back to the library's own.
  void SetAllocator(const VESK_ALLOCATOR* allocator);

  // Devices
  eVeskRS GetDeviceList(VESK_DEVICE_REF* devices, uint32_t* count) const;
  /// With a reference for the caller; null without a session.
  VeskDevice* FindDevice(uint32_t device_id) const;
  void GetDeviceFrameRate(const VeskDevice* device, float* frame_rate) const;
  /// False when none are known. The values stay until the next call for the same device.
  bool GetDeviceTemperatures(const VeskDevice* device, const float** temperatures, int32_t* count);
  eVeskRS SubscribeEvents(const std::string& serial);
  eVeskRS UnsubscribeEvents(const std::string& serial);
  eVeskRS SetPrimaryDevice(const std::string& serial, bool unsubscribe_others);

  // Calibration
  void CameraMatrix(const VeskDevice* device, uint8_t camera, float* dest) const;
  void DistortionCoeffs(const VeskDevice* device, uint8_t camera, float* dest) const;
  void ExtrinsicCameraMatrix(const VeskDevice* device, uint8_t camera, float* dest) const;
  void ScaleOffsetMatrix(const VeskDevice* device, uint8_t camera, float* dest) const;
  VESK_VECTOR PixelToRectilinear(const VeskDevice* device, uint8_t camera, VESK_VECTOR pixel) const;
  VESK_VECTOR RectilinearToPixel(const VeskDevice* device, uint8_t camera, VESK_VECTOR ray) const;
  /// False without a calibration. The text stays until the next call.
  bool GetRawCalibration(const VeskDevice* device, const char** json);
  eVeskRS GetPointMappingSize(uint64_t* size) const;
  eVeskRS GetPointMapping(VESK_POINT_MAPPING* buffer, uint64_t* size) const;

  // Requests
  /// With `remember`, later sessions ask for the flags again.
  void SetPolicyFlags(const VeskDevice* device, uint64_t set, uint64_t clear, bool remember);
  void GetTrackingMode(const VeskDevice* device);
  void SetPause(bool pause);
  void SetClassifierThresholds(const VeskDevice* device, float init, float kill);
  /// A null pointer ends the list.
  void SetDeviceHints(const VeskDevice* device, const char* const* hints);
  /// These two return the request's id.
  uint32_t RequestConfigValue(const char* key);
  uint32_t SaveConfigValue(const char* key, const VESK_VARIANT& value);
  void TelemetryProfiling(const VESK_TELEMETRY_DATA& data);

  // Frames at any time
  uint64_t GetFrameSize(const VeskDevice* device, int64_t time) const;
  void InterpolateFrame(const VeskDevice* device, int64_t time, VESK_TRACKING_EVENT* event,
                        uint64_t size) const;
  void InterpolateFrameFromTime(const VeskDevice* device, int64_t time, int64_t source_time,
                                VESK_TRACKING_EVENT* event, uint64_t size) const;

 private:
  using Slots = std::vector<std::shared_ptr<PortSlot>>;
  using TimePoint = std::chrono::steady_clock::time_point;

  /// Begins to look for the service, but not before the given time.
  void LookForService(TimePoint next_attempt);
  /// Adds the ports to those where the service is looked for. With the slots mutex held.
  void AddSlots(const std::vector<int32_t>& ports, TimePoint next_attempt);

  // With the poll mutex held.
  /// Looks at all addresses until a session has an event: the service has accepted the login, or tells why it
  /// doesn't. Empty when the time is up.
  std::shared_ptr<VeskSession> FindService(TimePoint deadline);
  void Establish(const std::shared_ptr<PortSlot>& slot, VeskSession& session);
  void Reopen();

  std::shared_ptr<PortSlot> CurrentSlot() const;
  /// Empty without a connection to the service.
  std::shared_ptr<VeskSession> GetSession() const;
  /// Throws `eVeskRS_NotConnected`.
  std::shared_ptr<VeskSession> RequireSession() const;
  /// Held while a wish is changed and told.
  std::unique_lock<std::mutex> LockWishes() const;
  /// The device that a request is about, for the service. A null one becomes the primary one for applications
  /// that tell devices apart; the others leave the choice to the service.
  Wishes::Serial SerialOf(const VeskDevice* device, VeskSession* session) const;
  /// Calls `request` with the session and the device, while no other wish is told.
  template <typename Request>
  void ForDevice(const VeskDevice* device, Request request) const;
  /// Null when none is known.
  std::shared_ptr<const Calibration> GetCalibration(const VeskDevice* device) const;
  std::shared_ptr<const FrameHistory> GetFrameHistory(const VeskDevice* device) const;

  const std::shared_ptr<ConnectionContext> context_;
  const int process_;  // that made this

  std::mutex poll_mutex_;                // held by the one who polls or closes, and taken before all others
  std::shared_ptr<VeskSession> polled_;  // by poll_mutex_; it holds the event of the last poll
  std::atomic<int> closing_ = 0;         // who closes now: no poll may begin or go on

  mutable std::mutex slots_mutex_;  // guards the next two; never held while a client connects or disconnects
  ServerEndpointConfig config_;
  Slots slots_;  // where the service is looked for

  mutable std::mutex current_mutex_;
  std::shared_ptr<PortSlot> current_;  // guarded by current_mutex_; where the service was found
  std::atomic<bool> open_ = false;

  std::mutex answers_mutex_;  // guards the answers that applications still point to
  std::string raw_calibration_;
  std::unordered_map<uint32_t, std::vector<float>> temperatures_;  // by device
};

}  // namespace vesk
