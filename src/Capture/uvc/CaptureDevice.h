#pragma once

#include <Eigen/Core>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Calibration/CalibrationRecord.h"
#include "Capture/CaptureDevice.h"
#include "Capture/camwright/VideoCapture.h"
#include "Capture/custom_device_transforms/DeviceTransform.h"
#include "Capture/device_characteristics/CaptureDeviceCharacteristics.h"
#include "DataStructures/SemVersion.h"

namespace vesk::uvc {

/// The common base of all USB cameras: the stream, the settings that every model shares, the device transform
/// and the way new firmware gets into the camera.
///
/// `create_capture_device` makes one, closed, for each attached camera. The device layer opens, updates and
/// closes it, one thread reads frames, others change settings meanwhile. The path on which the camera sits is
/// its identity: it opens there and nowhere else, whatever was plugged in or out since.
class CaptureDevice : public vesk::CaptureDevice {
 public:
  CaptureDevice(const std::shared_ptr<camwright::backend>& cameras,
                const CaptureDeviceCharacteristics& characteristics, std::string id);

  /// Closes the camera, then calls the release callback: that may open the same camera again.
  ~CaptureDevice() override;

  /// Streams at the frame size and rate of the characteristics. Models call this first in their own `open`.
  bool open() override;
  void close() final;
  bool is_open() const override;

  double get_fps() const override;
  bool set_fps(double /*fps*/) override { return false; }
  bool is_valid_fps(double /*fps*/) const override { return false; }
  std::optional<uint8_t> get_usb_speed() const override;
  ImageResolution get_resolution() const override;
  ImageResolution get_image_size() const override;
  uint64_t get_last_frame_time() const override { return last_frame_time_; }
  uint8_t get_camera_count() const override;
  int get_gain() const override;
  bool set_gain(int gain) override;
  std::string get_calibration_type() const override;
  std::string get_device_type() const override { return {}; }
  TrackingMode default_tracking_mode() const override { return TrackingMode::Desktop; }
  float gamma_corrected_intensity(float intensity) const override;

  /// Searched for once the camera is open; until then the identity. Its centre stays in place when it's
  /// turned.
  Eigen::Matrix4f get_device_transform() override;
  bool set_device_transform(const Eigen::Matrix4f& transform) override;
  bool unset_device_transform() override;
  ImageTurn image_turn() const override;

  bool has_device_transform() const override { return transform_.is_known(); }
  bool has_custom_device_transform() const override { return transform_.is_custom(); }
  bool is_device_transform_configurable() const override { return true; }

  /// Loads the model's firmware bundle, checks it and writes it to the open camera. Throws when any of that
  /// fails.
  void update_firmware();
  /// The model's way to write an image. The version is what the camera is told to expect, if anything.
  virtual void update_firmware(const std::vector<uint8_t>& image, std::optional<SemVersion> version) = 0;
  virtual std::string firmware_file_name() const = 0;
  virtual std::string firmware_file_version() const = 0;
  /// Throws when a loaded image is unusable.
  virtual void validate_firmware(const std::vector<uint8_t>& /*image*/) const {}

  virtual bool supports_reboot() const { return false; }
  virtual void reboot() {}

  /// Called once, when the last holder has let go of the camera, on that holder's thread.
  virtual void set_on_release_callback(std::function<void()> callback);
  virtual void clear_on_release_callback();

  /// The path on which the camera sits.
  std::string get_id() const { return id_; }

 protected:
  /// The calibration as the camera stores it. Throws when the camera doesn't tell.
  SerializedCalibration read_calibration_record() const;

  const std::unique_ptr<camwright::VideoCapture> camera_;
  const CaptureDeviceCharacteristics characteristics_;
  /// `GetNowMicroseconds` when `read` delivered a frame; every model's `read` stores it.
  std::atomic<uint64_t> last_frame_time_ = 0;
  std::atomic<bool> inverted_ = false;  ///< the camera is mounted upside down

 private:
  void transform_changed();

  const std::string id_;
  DeviceTransform transform_;
  std::function<void()> on_release_;
};

std::string get_device_id(const std::shared_ptr<CaptureDevice>& device);

/// The text of a version number whose hexadecimal digits are its parts: 0x386 is 3.8.6.
std::string format_firmware_version(uint32_t version);

}  // namespace vesk::uvc
