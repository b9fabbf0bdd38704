#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "Capture/CaptureDevice.h"
#include "Capture/custom_device_transforms/DeviceTransform.h"
#include "Capture/fake/FakeDeviceSettings.h"
#include "Capture/fake/ImuCapture.h"
#include "Capture/fake/LoadedRecording.h"
#include "Capture/fake/Pacer.h"

namespace vesk::fake {

/// A camera that plays a recording.
///
/// The device manager makes one for each playback request; from then on it is used like any other camera.
/// The whole recording is held in memory, from construction to destruction. Closing the device only stops
/// delivery: once open again, it continues with the next frame.
class CaptureDevice : public vesk::CaptureDevice {
 public:
  /// Loads the recording, which may take seconds. Throws when it, or its calibration, can't be used.
  CaptureDevice(uint32_t device_id, const FakeDeviceSettings& settings);
  ~CaptureDevice() override;

  /// The recording, as it was named.
  const std::string& video() const { return settings_.video; }

  bool open() override;
  void close() override;
  bool is_open() const override { return open_; }

  /// Waits until the frame is due, unless playback is fast. Empty at the end of the recording.
  std::shared_ptr<ImageFrame> read() override;
  bool has_ended() const override { return ended_; }

  /// NaN while closed.
  double get_fps() const override;
  bool set_fps(double fps) override;
  bool is_valid_fps(double fps) const override { return fps > 0; }
  bool supports_temperature() const override { return !settings_.temperatures.empty(); }
  std::vector<float> get_temperatures() override { return settings_.temperatures; }

  // All zero while closed.
  ImageResolution get_resolution() const override;
  ImageResolution get_image_size() const override;
  uint8_t get_camera_count() const override;
  bool waits_for_reader() const override { return settings_.fast_playback; }
  uint64_t get_exposure() const override;

  uint64_t get_last_frame_time() const override { return last_frame_time_; }
  /// Only remembered: the frames are as they were recorded. False while closed.
  bool set_exposure(uint64_t exposure, bool force) override;
  int get_gain() const override { return 0; }
  bool set_gain(int /*gain*/) override { return false; }
  bool adjust_brightness(float /*delta*/) override { return true; }

  /// Empty while closed. Recordings in which the cameras move have a new one for each frame.
  std::shared_ptr<Calibration> get_calibration() const override;
  std::string get_calibration_type() const override;
  std::string get_device_type() const override;

  bool has_device_transform() const override { return transform_.is_known(); }
  /// Stays true once there was one.
  bool has_custom_device_transform() const override { return had_custom_transform_; }
  bool is_device_transform_configurable() const override { return settings_.device_transform_configurable; }
  Eigen::Matrix4f get_device_transform() override;
  bool set_device_transform(const Eigen::Matrix4f& transform) override;
  bool unset_device_transform() override;
  /// The calibration of older recordings stays: nobody knows which way up it is.
  void set_camera_orientation(CameraOrientation orientation) override;
  ImageTurn image_turn() const override;

  std::string get_serial_number() override { return serial_number_; }
  TrackingMode default_tracking_mode() const override;
  OwnSettings own_settings() const override;

  bool OpenImu() override { return settings_.load_imu; }
  std::optional<ImuCalibration> GetImuCalibration() override { return imu_.calibration(); }
  /// Waits like `read`. Called by one thread, which may be another than that of `read`.
  std::optional<ImuSample> get_imu_sample() override;

  SelectionAttributes get_selection_attributes() override;
  bool applySelectionAttributes(const SelectionAttributes& attributes) override;

  /// The identity when the recording has none.
  Eigen::Matrix4f get_head_pose() const override;
  void set_on_device_change_callback(std::function<void()> callback) override;

 private:
  /// Makes what was recorded with a frame the current state of the device.
  void show(const LoadedRecording::Frame& frame);
  std::shared_ptr<Calibration> move_cameras(const std::vector<Matrix4>& extrinsics);
  void transform_changed();

  const FakeDeviceSettings settings_;
  const std::string serial_number_;
  const LoadedRecording recording_;
  const IlluminationMode illumination_mode_;

  std::atomic<bool> inverted_;  ///< the camera was mounted upside down
  std::atomic<bool> open_ = false;
  std::atomic<bool> ended_ = false;
  std::atomic<double> fps_;
  std::atomic<double> slowdown_ = 1;  ///< against how it was recorded
  std::atomic<uint64_t> exposure_ = 0;
  std::atomic<uint64_t> last_frame_time_ = 0;
  std::atomic<bool> had_custom_transform_ = false;
  DeviceTransform transform_;

  // The thread that reads frames.
  size_t next_frame_ = 0;
  bool cameras_move_ = true;
  Pacer frame_pacer_;

  // The thread that reads motion samples.
  ImuCapture imu_;
  Pacer imu_pacer_;

  mutable std::mutex mutex_;  // guards what belongs to the current frame:
  std::shared_ptr<Calibration> calibration_;
  Eigen::Matrix4f head_pose_ = Eigen::Matrix4f::Identity();
};

}  // namespace vesk::fake
