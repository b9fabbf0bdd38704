#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Capture/uvc/CaptureDevice.h"
#include "Capture/uvc/PropertyKnocker.h"

namespace vesk::uvc {

/// The first camera model: two images of 640 x 240 at 115 frames per second, with registers of its own for
/// identity and firmware updates.
///
/// Exposure and gain follow one brightness level from 40 to 1000. Any thread may change settings while
/// another reads frames.
class KvnCaptureDevice : public CaptureDevice {
 public:
  using CaptureDevice::CaptureDevice;

  /// Throws `firmware_out_of_date` and leaves the camera open for the update when it needs one.
  bool open() override;
  std::shared_ptr<ImageFrame> read() override;
  ImageResolution get_resolution() const override;

  uint64_t get_exposure() const override;
  bool set_exposure(uint64_t exposure, bool force) override;
  bool set_gain(int gain) override;
  bool adjust_brightness(float delta) override;

  std::shared_ptr<Calibration> get_calibration() const override;
  void set_camera_orientation(CameraOrientation orientation) override;

  std::string get_device_type() const override { return "KVN"; }
  std::string get_serial_number() override { return serial_number_; }
  std::string get_firmware_version() override { return firmware_version_; }
  SelectionAttributes get_selection_attributes() override;

  using CaptureDevice::update_firmware;
  void update_firmware(const std::vector<uint8_t>& image, std::optional<SemVersion> version) override;
  std::string firmware_file_name() const override { return "CyAlder-1.7.0.qdat"; }
  std::string firmware_file_version() const override { return "1.7.0"; }
  /// Accepts the released firmware and no other.
  void validate_firmware(const std::vector<uint8_t>& image) const override;

 private:
  void identify();
  void require_current_firmware() const;
  void calibrate();
  void configure();
  bool set_brightness(float level);

  void start_update();
  void send(const std::vector<uint8_t>& image);
  void command(uint32_t word);

  PropertyKnocker registers_{camera_.get()};
  std::atomic<float> brightness_ = 0;

  // Set by `open`, before other threads use the camera.
  std::string serial_number_ = "UNKNOWN";
  std::string firmware_version_ = "UNKNOWN";
  std::shared_ptr<Calibration> upright_calibration_;
  std::shared_ptr<Calibration> inverted_calibration_;
};

}  // namespace vesk::uvc
