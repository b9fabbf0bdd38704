#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Calibration/Calibration.h"
#include "DataStructures/CameraOrientation.h"
#include "DataStructures/MaskConfig.h"
#include "DataStructures/TrackingMode.h"
#include "client_layer/events/ClientEvents.h"

namespace vesk {

/// A device at a glance.
struct DeviceSummary {
  uint32_t id = 0;
  std::string type;      ///< the hardware's name
  uint32_t clients = 0;  ///< that get its events
  bool streaming = false;
  std::string serial_number;
  std::string device_firmware;

  /// One line of JSON.
  std::string to_json() const;
};

struct DeviceDetails {
  std::string device_hardware;
  std::string device_serial;
  std::string device_firmware;
  uint32_t device_id = 0;
  bool device_transform_is_available = false;
  bool device_transform_is_set = false;
  bool device_transform_configurable = false;
  Matrix4 device_transform = Matrix4::Identity();
  uint8_t device_usb_speed = 0;

  /// What identifies the device, as one line of JSON.
  std::string to_json() const;
};

/// The client layer as the network layer and the control channel see it. Any thread may call. What is set
/// holds for all clients and devices unless a device is named, and is saved before the call returns. When
/// that fails, the call throws, and what was set holds all the same.
class IClientLayer {
 public:
  virtual ~IClientLayer() = default;

  /// The oldest news; waits for some up to the timeout, then answers an empty pointer.
  virtual std::shared_ptr<const ClientEventOut> PopOutputEvent(std::chrono::milliseconds timeout) = 0;
  virtual void PushInputEvent(std::shared_ptr<const ClientEventIn> event) = 0;

  /// In the order of their ids.
  virtual std::vector<DeviceSummary> get_devices() const = 0;
  // Empty for an unknown device.
  virtual std::optional<DeviceDetails> get_device_info(uint32_t device_id) const = 0;
  virtual std::optional<CameraOrientation> get_device_status(uint32_t device_id) const = 0;

  /// Whether clients may get camera images.
  virtual bool images_allowed() const = 0;
  virtual void set_images_allowed(bool allowed) = 0;
  /// False for an unknown device and for `Automatic`. Throws for a camera that runs several models.
  virtual bool set_camera_orientation(uint32_t device_id, CameraOrientation orientation) = 0;
  /// One that the device can run at. It outweighs the hints that there are by then, but not new ones. False
  /// for an unknown device.
  virtual bool set_frame_rate(uint32_t device_id, double fps) = 0;
  /// By the setting or by a client.
  virtual bool is_paused() const = 0;
  virtual void set_paused(bool paused) = 0;
  /// Isn't saved.
  virtual void set_model_evaluation_paused(bool paused) = 0;
  /// No mask for an unknown device.
  virtual MaskConfig get_image_mask(uint32_t device_id) const = 0;
  /// Does nothing for an unknown device.
  virtual void set_image_mask(uint32_t device_id, const MaskConfig& mask) = 0;
  virtual bool autoexposure_enabled(TrackingMode mode) const = 0;
  virtual void set_autoexposure_enabled(TrackingMode mode, bool enabled) = 0;
  virtual void set_frame_subtraction(bool enabled) = 0;
  virtual std::optional<bool> frame_subtraction() const = 0;
  virtual void set_isp_enabled(bool enabled) = 0;
  virtual bool isp_enabled() const = 0;
  /// Finite and above 0, or it is refused with false.
  virtual bool set_hand_scale_factor(float factor) = 0;
  virtual float hand_scale_factor() const = 0;
};

}  // namespace vesk
