/*
 * A camera that opens, delivers no frames and refuses rates, exposure and gain, which leaves the
 * behaviour of the base class bare for tests. It also makes notify_device_change public, so that a
 * test can announce a change itself.
 */
#pragma once

#include "Capture/CaptureDevice.h"

namespace vesk {

/// Offers nothing beyond what every camera must.
class PlainCamera : public CaptureDevice {
 public:
  bool open() override { return true; }
  void close() override {}
  // Stays true even after close(), so tests need not keep to an order of calls.
  bool is_open() const override { return true; }
  std::shared_ptr<ImageFrame> read() override { return nullptr; }
  double get_fps() const override { return 90; }
  bool set_fps(double) override { return false; }
  bool is_valid_fps(double) const override { return false; }
  // Twice as high as the image size below, so a test can tell which of the two the selection
  // attributes report.
  ImageResolution get_resolution() const override { return {1280, 480}; }
  ImageResolution get_image_size() const override { return {1280, 240}; }
  uint64_t get_last_frame_time() const override { return 0; }
  uint8_t get_camera_count() const override { return 2; }
  uint64_t get_exposure() const override { return 0; }
  bool set_exposure(uint64_t, bool) override { return false; }
  int get_gain() const override { return 0; }
  bool set_gain(int) override { return false; }
  bool adjust_brightness(float) override { return false; }
  std::shared_ptr<Calibration> get_calibration() const override { return nullptr; }
  std::string get_calibration_type() const override { return {}; }
  std::string get_device_type() const override { return {}; }
  void set_camera_orientation(CameraOrientation) override {}
  TrackingMode default_tracking_mode() const override { return TrackingMode::Desktop; }

  using CaptureDevice::notify_device_change;
};

}  // namespace vesk
