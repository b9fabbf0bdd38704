#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <typeinfo>

#include "client_layer/ClientConfig.h"
#include "client_layer/ClientStatus.h"
#include "client_layer/events/IClientLayer.h"
#include "core_layer/events/ICoreLayer.h"
#include "events/EventQueue.h"
#include "platform/Thread.h"

namespace vesk {

/// Knows the clients: who wants what of which device. Turns their requests into requests to the core layer,
/// and what that reports into news for those who want it, in the form they want.
///
/// What clients want is kept with them, whatever devices there are. After each change, `follow_wishes` finds
/// out which device everybody has and what that makes of each device, and tells the core layer what is new.
///
/// The service has one. The core layer and the settings must outlive it, and it the network layer.
class ClientLayer final : public IClientLayer, private IClientEventInHandler, private ICoreEventOutHandler {
 public:
  ClientLayer(ICoreLayer& core_layer, Config& settings);
  /// Stops.
  ~ClientLayer() override;

  void start();
  void stop();
  /// Whether the layer has given up after repeated errors; clients then hear nothing more.
  bool hasFailed() const { return failed_; }

  std::shared_ptr<const ClientEventOut> PopOutputEvent(std::chrono::milliseconds timeout) override;
  void PushInputEvent(std::shared_ptr<const ClientEventIn> event) override;

  std::vector<DeviceSummary> get_devices() const override;
  std::optional<DeviceDetails> get_device_info(uint32_t device_id) const override;
  std::optional<CameraOrientation> get_device_status(uint32_t device_id) const override;

  bool images_allowed() const override;
  void set_images_allowed(bool allowed) override;
  bool set_camera_orientation(uint32_t device_id, CameraOrientation orientation) override;
  bool set_frame_rate(uint32_t device_id, double fps) override;
  bool is_paused() const override;
  void set_paused(bool paused) override;
  void set_model_evaluation_paused(bool paused) override;
  MaskConfig get_image_mask(uint32_t device_id) const override;
  void set_image_mask(uint32_t device_id, const MaskConfig& mask) override;
  bool autoexposure_enabled(TrackingMode mode) const override;
  void set_autoexposure_enabled(TrackingMode mode, bool enabled) override;
  void set_frame_subtraction(bool enabled) override;
  std::optional<bool> frame_subtraction() const override;
  void set_isp_enabled(bool enabled) override;
  bool isp_enabled() const override;
  bool set_hand_scale_factor(float factor) override;
  float hand_scale_factor() const override;

 private:
  void process(const ClassifierThresholdsUpdate& event) override;
  void process(const DeviceHintsUpdate& event) override;
  void process(const HeadsetNameUpdate& event) override;
  void process(const DeviceSubscriptions& event) override;
  void process(const ClientDisconnected& event) override;
  void process(const ClientConnected& event) override;
  void process(const LegacyPolicyFlagUpdate& event) override;
  void process(const PolicyFlagUpdate& event) override;
  void process(const PauseUpdate& event) override;
  void process(const DeviceListQuery& event) override;

  void process(const DeviceTemperatureEvent& event) override;
  void process(const CoreHeadPoseEvent& event) override;
  void process(const CoreFiducialEvent& event) override;
  void process(const TrackingStatus& event) override;
  void process(const CoreDeviceList& event) override;
  void process(const CoreIMUEvent& event) override;
  void process(const CoreImageEvent& event) override;
  void process(const CoreTrackingEvent& event) override;
  void process(const CoreCalibEvent& event) override;

  /// What a camera is needed for.
  enum class Need { Nothing, Recordings, Clients };

  struct DeviceRecord {
    DeviceInfo info;

    // What the core layer has been told
    std::optional<Need> need;
    std::optional<bool> images;
    std::optional<bool> markers;
    std::optional<DeviceHints> hints;
    std::vector<ClientId> hinting;  ///< whose hints these are, in their order
    ModeWish asked_mode;            ///< that clients have got last; the device may run in another one
    bool awaits_mode = false;       ///< a client waits for the answer

    /// Its own, or that of the camera which it shares with other models. Settings are kept under it.
    const std::string& camera_serial() const;
    uint32_t camera_id() const;
  };

  void worker();
  void handleWaitingEvents();
  template <typename Event>
  void dispatch(const Event& event);
  template <typename Change>
  void change_settings(Change change);

  // Everything below is called with the mutex held.

  ClientStatus* find_client(ClientId client_id);
  /// One of its models for a camera that runs several.
  const DeviceRecord* find_device(uint32_t device_id) const;
  std::optional<uint32_t> find_device(const std::string& serial) const;
  /// The client's device with that serial number, or its first one when that is empty.
  std::optional<uint32_t> find_subscription(const ClientStatus& client, const std::string& serial) const;
  /// False when a client asks something of too many cameras that were never there.
  bool accepts(ClientStatus& client, const std::string& serial) const;
  uint32_t count_subscribers(uint32_t device_id) const;

  /// The device of a client that doesn't tell devices apart: the newest that gives hands or could. While that
  /// isn't known yet of a newer one, the client keeps what it has. When none could, it's the newest.
  std::optional<uint32_t> choose_device(const ClientStatus& client) const;
  /// Gives a client the devices that it is to have, and tells it their policies.
  void update_devices(ClientId client_id, ClientStatus& client);
  /// Does what a client wants of its device, unless somebody has wanted something else since.
  void grant(uint32_t device_id, const ModeWish& wish);
  void grant(uint32_t device_id, const ThresholdsWish& wish);
  /// Does what clients have wanted of devices that they have got since.
  void grant_waiting();

  void follow_wishes();
  /// Tells the core layer what the device's clients need now.
  void request_tracking(DeviceRecord& device);
  void update_hints(DeviceRecord& device);
  std::vector<ClientId> find_hinting(const DeviceRecord& device) const;

  /// Those about the frame rate that there are for a camera, from the settings and from all clients.
  std::set<std::string> find_frame_rate_hints(const std::string& serial) const;
  void set_hints(ClientStatus& client, const std::string& serial, std::vector<std::string> hints,
                 int64_t turn);

  /// Without a device, what holds for all.
  void send_policy_flags(ClientId client_id, std::optional<uint32_t> device_id);

  /// Tells the device's clients what is new for them.
  void update_tracking_mode(DeviceRecord& device, TrackingMode mode);
  void configure_new_device(DeviceRecord& device);
  /// The devices as the client's headset carries them.
  void send_device_list(ClientId client_id, const ClientStatus& client);

  /// The device that a report is about. Logs when it isn't listed; the report is then worth nothing.
  const DeviceRecord* find_reporter(uint32_t device_id, const char* report) const;
  template <typename Predicate>
  std::vector<ClientId> subscribers(uint32_t device_id, Predicate wanted) const;
  /// Sends a device's report once for each origin that its clients have; `convert` makes it fit.
  template <typename News, typename Payload, typename Convert>
  void distribute(const Payload& payload, const char* report, Convert convert);

  template <typename T>
  void configure(uint32_t device_id, std::optional<T> ConfigureTracking::*setting, const T& value) {
    auto request = std::make_shared<ConfigureTracking>(device_id);
    (*request).*setting = value;
    core_layer_.PushInputEvent(std::move(request));
  }
  template <typename T>
  void configure_all(std::optional<T> ConfigureTracking::*setting, const T& value) {
    for (const auto& [id, device] : devices_) configure(id, setting, value);
  }

  ICoreLayer& core_layer_;
  EventQueue<const ClientEventOut> output_queue_{"client_out"};
  EventQueue<const ClientEventIn> input_queue_{"client_in"};
  ClientConfig config_;

  mutable std::mutex mutex_;  // guards the tables below; taken before any other lock, never held for long
  std::map<ClientId, ClientStatus> clients_;
  std::map<uint32_t, DeviceRecord> devices_;
  /// All that were ever there, by serial number, with the thresholds that were told last.
  std::map<std::string, std::optional<ThresholdsWish>> cameras_;
  bool paused_;  ///< for everybody, by the setting or by a client

  std::atomic<bool> failed_ = false;
  std::atomic<bool> running_ = true;
  const std::type_info* processing_ = nullptr;  ///< the event in hand; only for the worker
  platform::Thread worker_thread_;
};

}  // namespace vesk
