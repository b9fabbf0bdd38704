#pragma once

#include <Eigen/Core>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "Capture/ImageFrame.h"
#include "DataStructures/CameraOrientation.h"
#include "DataStructures/ImuCalibration.h"
#include "DataStructures/SelectionAttributes.h"
#include "DataStructures/TrackingMode.h"

namespace vesk {

class Calibration;

struct ImageResolution {
  uint64_t width = 0;
  uint64_t height = 0;

  friend bool operator==(const ImageResolution& a, const ImageResolution& b) {
    return a.width == b.width && a.height == b.height;
  }
  friend bool operator!=(const ImageResolution& a, const ImageResolution& b) { return !(a == b); }
};

/// What puts the images of a camera upright.
enum class ImageTurn {
  None,
  Half,      ///< turning all of them together by 180 degrees, so that they also change places
  Exchange,  ///< exchanging the two
};

/// One reading of a camera's motion sensors.
struct ImuSample {
  /// `GetNowMicroseconds` when the reading was fetched.
  int64_t host_time = 0;
  /// The camera's own time stamp.
  int64_t device_time = 0;
  Eigen::Vector3f accelerometer = Eigen::Vector3f::Zero();  // m/s^2
  Eigen::Vector3f gyroscope = Eigen::Vector3f::Zero();      // rad/s
  float temperature = 0;                                    // degrees Celsius
};

/// What a device brings along itself, so that the settings of cameras don't count.
struct OwnSettings {
  bool frame_rate = false;
  bool tracking_mode = false;
  std::optional<CameraOrientation> orientation;
};

/// Thrown by `CaptureDevice::open` when the camera needs new firmware before it can be used. The device layer
/// catches it and starts the update.
class firmware_out_of_date : public std::runtime_error {
 public:
  firmware_out_of_date(const std::string& contained, const std::string& required)
      : std::runtime_error("Firmware out of date, device contains " + contained),
        contained(contained),
        required(required) {}

  std::string contained;
  std::string required;
};

/// A stereo camera, real or played back.
///
/// Device managers create cameras and share them as `std::shared_ptr<CaptureDevice>`; the device layer opens
/// them, one tracking thread per camera calls `read`, and an auxiliary thread changes settings beside it.
/// What a camera does not support it answers with the defaults below: false, an empty optional, "UNKNOWN".
///
/// Exposure is in nanoseconds, frame rate in frames per second, gain in the camera's own steps. Transforms
/// act on column vectors.
class CaptureDevice {
 public:
  CaptureDevice() = default;
  CaptureDevice(const CaptureDevice&) = delete;
  CaptureDevice& operator=(const CaptureDevice&) = delete;
  virtual ~CaptureDevice() = default;

  /// Opens the camera and starts streaming. Throws `firmware_out_of_date` when it must be updated first.
  virtual bool open() = 0;
  virtual void close() = 0;
  virtual bool is_open() const = 0;

  /// The next frame; empty when none came. A camera may swap its calibration between frames, so ask
  /// `get_calibration` anew for each.
  virtual std::shared_ptr<ImageFrame> read() = 0;
  /// No frame will ever come again, though the device is open: a recording has been played to its end.
  virtual bool has_ended() const { return false; }

  virtual double get_fps() const = 0;
  virtual bool set_fps(double fps) = 0;
  virtual bool is_valid_fps(double fps) const = 0;

  virtual bool supports_temperature() const { return false; }
  /// One temperature per sensor.
  virtual std::vector<float> get_temperatures() { return {}; }

  /// The camera's own image signal processor.
  virtual bool is_isp_enabled() const { return false; }
  virtual void set_isp_enabled(bool /*enabled*/) {}

  /// Tells the camera whether tracking runs: 1 when it starts, 0 when it stops.
  virtual void set_device_status(int /*status*/) {}
  virtual std::optional<uint8_t> get_usb_speed() const { return std::nullopt; }

  /// The whole streamed frame, all images together.
  virtual ImageResolution get_resolution() const = 0;
  /// One sensor's image.
  virtual ImageResolution get_image_size() const = 0;
  /// `GetNowMicroseconds` when the last frame was read, also when the camera has closed since.
  virtual uint64_t get_last_frame_time() const = 0;
  /// Images in one frame.
  virtual uint8_t get_camera_count() const = 0;
  /// Frames come only when they are read, so nobody misses any who takes his time.
  virtual bool waits_for_reader() const { return false; }

  virtual bool supports_auto_exposure() const { return false; }
  virtual uint64_t get_exposure() const = 0;
  /// Without `force` the camera clamps the value to its range.
  virtual bool set_exposure(uint64_t exposure, bool force) = 0;
  virtual int get_gain() const = 0;
  virtual bool set_gain(int gain) = 0;
  /// Scales the brightness by (1 + delta).
  virtual bool adjust_brightness(float delta) = 0;

  /// May be empty.
  virtual std::shared_ptr<Calibration> get_calibration() const = 0;
  /// The calibration's type name; empty when there is none.
  virtual std::string get_calibration_type() const = 0;
  virtual std::string get_device_type() const = 0;

  /// The transform of the camera within the device it is mounted in: known, and set by a user?
  virtual bool has_device_transform() const { return false; }
  virtual bool has_custom_device_transform() const { return false; }
  virtual bool is_device_transform_configurable() const { return false; }
  virtual Eigen::Matrix4f get_device_transform() { return Eigen::Matrix4f::Identity(); }
  virtual bool set_device_transform(const Eigen::Matrix4f& /*transform*/) { return false; }
  virtual bool unset_device_transform() { return false; }

  /// Immersed or passthrough; false when the camera knows no such thing.
  virtual bool set_immersed(bool /*immersed*/) { return false; }
  /// The camera is mounted normally or upside down; its calibration follows.
  virtual void set_camera_orientation(CameraOrientation orientation) = 0;
  /// What the images of `read` need before they fit the calibration.
  virtual ImageTurn image_turn() const { return ImageTurn::None; }

  virtual std::string get_serial_number() { return "UNKNOWN"; }
  virtual std::string get_firmware_version() { return "UNKNOWN"; }

  /// The mode that tracking starts with.
  virtual TrackingMode default_tracking_mode() const = 0;
  virtual OwnSettings own_settings() const { return {}; }

  virtual std::optional<uint64_t> get_led_pulse_width() const { return std::nullopt; }
  virtual bool set_led_pulse_width(uint64_t /*width*/) { return false; }

  /// Corrects a mean image intensity for the sensor's response.
  virtual float gamma_corrected_intensity(float intensity) const { return intensity; }

  /// Switches the motion sensors on where needed, and says whether they are. Until then the two below are
  /// empty.
  virtual bool OpenImu() { return false; }
  virtual std::optional<ImuCalibration> GetImuCalibration() { return std::nullopt; }
  virtual std::optional<ImuSample> get_imu_sample() { return std::nullopt; }

  /// The model selection keeps only models marked for this device type.
  virtual bool requires_device_specific_models() const { return false; }
  virtual void reset_exposure() {}

  /// What the camera offers the model selection: by default its one image size and camera count.
  virtual SelectionAttributes get_selection_attributes();
  /// Applies what the selection has chosen; false when the model can't run on that. It can at any frame rate,
  /// so one that the camera refuses changes nothing.
  virtual bool applySelectionAttributes(const SelectionAttributes& /*attributes*/) { return true; }

  /// The head pose that belongs to the current frame.
  virtual Eigen::Matrix4f get_head_pose() const { return Eigen::Matrix4f::Identity(); }

  /// Called, on the thread that made the change, when something that holders cache has changed.
  virtual void set_on_device_change_callback(std::function<void()> callback);
  virtual void clear_on_device_change_callback();

 protected:
  /// Calls the callback, if there is one, without holding a lock. False when there is none.
  bool notify_device_change() const;

 private:
  mutable std::mutex callback_mutex_;
  std::function<void()> on_device_change_;  // guarded by callback_mutex_
};

}  // namespace vesk
