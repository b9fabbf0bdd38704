#pragma once

#include <atomic>

#include "client_layer/events/IClientLayer.h"
#include "core_layer/events/ICoreLayer.h"

namespace vesk {

/// Knows the clients: who wants what of which device. Turns their requests into requests to the core layer,
/// and what that reports into news for those who want it, in the form they want.
///
/// The service has one. The core layer must outlive it, and it the network layer.
class ClientLayer final : public IClientLayer, private IClientEventInHandler, private ICoreEventOutHandler {
 public:
  explicit ClientLayer(ICoreLayer& core_layer);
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

  std::atomic<bool> failed_ = false;
};

}  // namespace vesk
