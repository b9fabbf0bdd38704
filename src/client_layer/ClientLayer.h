#pragma once

#include <atomic>
#include <map>
#include <mutex>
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
  void process(const FramerateUpdate& event) override;
  void process(const TrackingStatus& event) override;
  void process(const CoreDeviceList& event) override;
  void process(const CoreIMUEvent& event) override;
  void process(const CoreImageEvent& event) override;
  void process(const CoreTrackingEvent& event) override;
  void process(const CoreCalibEvent& event) override;

  struct Client {
    ClientStatus status;
    std::vector<uint32_t> devices;  ///< whose events it gets, the oldest subscription first

    bool isSubscribedTo(uint32_t device_id) const;
  };

  struct DeviceRecord {
    DeviceInfo info;
    bool streaming = false;  ///< as its last status said
  };

  void worker();
  void handleWaitingEvents();
  template <typename Event>
  void dispatch(const Event& event);
  template <typename Change>
  void change_settings(Change change);

  // Everything below is called with the mutex held.

  Client* find_client(ClientId client_id);
  const DeviceRecord* find_device(uint32_t device_id) const;
  std::optional<uint32_t> find_device(const std::string& serial) const;
  /// The client's device with that serial number, or its first one when none is named.
  std::optional<uint32_t> find_subscription(const Client& client,
                                            const std::optional<std::string>& serial) const;
  uint32_t count_subscribers(uint32_t device_id) const;
  /// Whether somebody who gets the device's events wants its images, too.
  bool images_wanted(uint32_t device_id) const;

  void subscribe_to_device(ClientId client_id, uint32_t device_id);
  void configure_for(ClientStatus& status, const DeviceInfo& device, bool is_first_subscriber);
  void unsubscribe_from_device(ClientId client_id, uint32_t device_id);
  /// For clients that don't tell devices apart: they get the one with the largest id.
  void subscribe_to_last_device(ClientId client_id);

  void update_client_policy(ClientId client_id, uint32_t set, uint32_t clear,
                            const std::optional<std::string>& serial);
  void configure_by_policy(const ClientStatus& status, uint32_t device_id, uint32_t set, uint32_t clear);
  /// Without a device, what holds for all.
  void send_policy_flags(ClientId client_id, const ClientStatus& status, std::optional<uint32_t> device_id);
  uint32_t pause_resume_flag() const;

  void move_to_end_of_order(ClientId client_id, uint32_t device_id);
  std::shared_ptr<const AggregateHintsUpdate> aggregate_hints(uint32_t device_id) const;
  void apply_pause(bool paused);

  /// Whether there are any to remove.
  bool remove_devices_except(const std::vector<DeviceInfo>& devices);
  void configure_new_device(DeviceInfo& device);
  /// The devices as the client's headset carries them.
  std::vector<DeviceInfo> alter_device_info_list(const ClientStatus& status) const;
  void send_device_list(ClientId client_id, const ClientStatus& status);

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
  std::map<ClientId, Client> clients_;
  std::map<uint32_t, DeviceRecord> devices_;
  /// By device, the clients in the order in which their hints count. Outlasts the device.
  std::map<uint32_t, std::vector<ClientId>> client_order_;

  std::atomic<bool> failed_ = false;
  std::atomic<bool> running_ = true;
  const std::type_info* processing_ = nullptr;  ///< the event in hand; only for the worker
  platform::Thread worker_thread_;
};

}  // namespace vesk
