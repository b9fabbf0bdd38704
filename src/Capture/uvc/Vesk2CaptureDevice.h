#pragma once

#include <atomic>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <string>
#include <vector>

#include "Capture/uvc/OV580CaptureDevice.h"
#include "Capture/uvc/Vesk2AutoExposure.h"

namespace vesk {
class Config;
}

namespace vesk::uvc {

/// The second camera model, "Vesk Sensor 2".
///
/// Its frames are delivered as they come, or made to look like those of older cameras: when the camera stores
/// an old calibration, or when the setting "vesk2_force_vesk_calibration" asks for it.
class Vesk2CaptureDevice : public OV580CaptureDevice {
 public:
  Vesk2CaptureDevice(const std::shared_ptr<camwright::backend>& cameras,
                     const CaptureDeviceCharacteristics& characteristics, std::string id);
  /// Reads one last frame.
  ~Vesk2CaptureDevice() override;

  std::shared_ptr<ImageFrame> read() override;

  bool set_fps(double fps) override { return set_frame_rate(fps); }
  bool supports_temperature() const override { return true; }
  std::vector<float> get_temperatures() override;

  bool set_gain(int gain) override;
  /// Also sets the gain that goes with it.
  void set_isp_enabled(bool enabled) override;
  /// Lights the status LED.
  void set_device_status(int status) override;

  ImageResolution get_resolution() const override;
  ImageResolution get_image_size() const override;
  bool adjust_brightness(float /*delta*/) override { return false; }

  /// Throws when the camera is closed.
  bool OpenImu() override;

  SelectionAttributes get_selection_attributes() override;

  std::string firmware_file_name() const override { return "vesk2_v3.8.7.qdat"; }
  std::string firmware_file_version() const override { return "3.8.7"; }

 protected:
  void prepare() override;

 private:
  /// What happens to the images on their way from the camera.
  enum class Images {
    AsStreamed,
    Turned,       ///< cut and turned by a quarter, for cameras with an old calibration
    Undistorted,  ///< into the stereographic view of the older cameras
  };

  void choose_images(const SerializedCalibration& record, const Config& config);
  void write_device_identifier();
  void set_resolution_by_usb_speed(bool from_device);
  void calibrate(const SerializedCalibration& record);
  void start_auto_exposure(const Config& config);
  void write_isp(bool enabled);
  void set_fine_gain(uint8_t fine_gain);

  /// Empty when the frame is too small.
  cv::Mat prepare_image(cv::Mat image);
  cv::Mat turn_images(const cv::Mat& image);
  cv::Mat undistort(const cv::Mat& image) const;

  /// The gain that frames should report; another one tells that the camera has restarted. Empty for cameras
  /// whose image processor is left alone.
  std::atomic<std::optional<uint32_t>> expected_gain_{std::nullopt};

  // Set by `prepare`.
  Images images_ = Images::AsStreamed;
  bool full_resolution_ = false;   ///< twice the size that tracking works with
  bool ambient_firmware_ = false;  ///< works without LEDs
  std::optional<Vesk2AutoExposure> auto_exposure_;

  // Only for `read`.
  int unexpected_gains_ = 0;  ///< in so many frames in a row
  cv::Mat resized_;
};

}  // namespace vesk::uvc
