#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "Calibration/KbRad4.h"
#include "Capture/uvc/CaptureDevice.h"

namespace vesk::uvc {

/// What the bridge chip writes into every frame about the way it was taken.
struct FrameMetadata {
  uint32_t unused_word = 0;
  uint32_t led_state = 0;  ///< 0 when taken without illumination
  uint32_t exposure = 0;   ///< microseconds
  uint32_t gain = 0;
  /// Camera 0 x, camera 1 x, camera 0 y, camera 1 y. Frames carry them in the order 0, 2, 1, 3.
  std::array<int16_t, 4> offsets{};
  std::array<uint8_t, 44> unused{};
};
static_assert(sizeof(FrameMetadata) == 68 && std::is_trivially_copyable_v<FrameMetadata>);

/// The common base of the cameras on an OV580 bridge: exposure and illumination, frame metadata, calibration,
/// motion sensors and firmware.
///
/// Models prepare and read the camera themselves, with the steps that they share below. Any thread may change
/// settings while another reads frames.
class OV580CaptureDevice : public CaptureDevice {
 public:
  using CaptureDevice::CaptureDevice;

  /// Starts the stream and lets the model prepare the camera. A camera that can't be prepared is closed
  /// again; only one that needs new firmware stays open for it.
  bool open() final;

  double get_fps() const override { return fps_; }
  bool is_valid_fps(double fps) const override;
  bool is_isp_enabled() const override { return isp_enabled_; }

  bool supports_auto_exposure() const override { return true; }
  uint64_t get_exposure() const override;
  bool set_exposure(uint64_t exposure, bool force) override;
  int get_gain() const override;
  bool set_gain(int gain) override;
  std::optional<uint64_t> get_led_pulse_width() const override;
  bool set_led_pulse_width(uint64_t width) override;

  std::shared_ptr<Calibration> get_calibration() const override;
  void set_camera_orientation(CameraOrientation orientation) override;

  /// Offers its present highest frame rate, the usual ones below it, and frame subtraction.
  SelectionAttributes get_selection_attributes() override;
  /// Applies the frame rate and frame subtraction that were chosen.
  bool applySelectionAttributes(const SelectionAttributes& attributes) override;

  std::string get_device_type() const override;
  std::string get_serial_number() override { return serial_number_; }
  std::string get_firmware_version() override;

  std::optional<ImuCalibration> GetImuCalibration() override;
  std::optional<ImuSample> get_imu_sample() override;

  using CaptureDevice::update_firmware;
  void update_firmware(const std::vector<uint8_t>& image, std::optional<SemVersion> version) override;
  std::string firmware_file_name() const override { return "TQ880_v3.8.6.qdat"; }
  bool supports_reboot() const override { return true; }
  void reboot() override;

  /// The first bytes of the camera's flash. Throws when the camera refuses.
  std::vector<uint8_t> DumpFirmware(size_t size);

  /// Extension-unit access for tools. The family is 0 for `VESK_XU`, 1 for `OVT_XU`, 2 for `QM_XU`. Failures
  /// are logged.
  bool get_xu(int family, int selector, void* data, int size);
  bool set_xu(int family, int selector, const void* data, int size);

 protected:
  /// One of the sizes and rates that a camera offers; the size is that of one of its two images.
  struct StreamConfiguration {
    uint16_t width = 0;
    uint16_t height = 0;
    uint16_t fps = 0;
  };

  /// The model's part of `open`. Throws when the camera can't be used.
  virtual void prepare() = 0;
  /// What the log calls the model when `open` fails.
  virtual std::string model_name() const { return device_type_; }

  // Steps of `prepare`. They throw when the camera refuses what no other step makes good.

  void query_serial_number();
  /// Throws `firmware_out_of_date` for a version older than the model's bundle, unless
  /// OSTREL_DISABLE_FIRMWARE_UPDATE is set.
  void require_current_firmware(const std::string& contained) const;
  /// Reads how finely the camera divides its LED pulses.
  void query_pulse_width_resolution();
  void query_led_pulse_range();
  /// What the camera offers at this USB speed; the fallback when it doesn't tell.
  StreamConfiguration query_stream_configuration(int usb_speed, const StreamConfiguration& fallback);
  /// Streams both images side by side. The rate that the camera takes on becomes its highest.
  void configure_stream(const StreamConfiguration& configuration);
  /// Reads frames until one has brought the image offsets, twice at most; false and zero offsets when none
  /// came.
  bool read_image_offsets();

  // Controls.

  /// Makes the camera take a frame every 1 / fps seconds; false when it refuses or the rate makes no sense.
  bool set_frame_rate(double fps);
  /// Takes every second frame without illumination, or none.
  void set_frame_subtraction(bool enabled);
  /// Properties that travel as a block of one double. Empty when the camera refuses.
  std::optional<double> read_number(int property);
  bool write_number(int property, double value);

  // Frames.

  /// Takes over the metadata from the last row of the upper image. Empty when the frame is too small to hold
  /// them, and then it is no frame.
  std::optional<FrameMetadata> parse_frame_metadata(const cv::Mat& image);
  FrameMetadata frame_metadata() const;
  /// Mends the one pair of rows of the lower image that the bridge may have garbled.
  static void repair_frame_lines(cv::Mat& image);
  /// Also notes the frame's time and exposure.
  std::shared_ptr<ImageFrame> make_frame(cv::Mat image, const FrameMetadata& metadata, bool dark);

  // Calibration.

  /// Uses the image offsets of the last frame when the record is of an older form. `half_horizontal` fits it
  /// to images of half the width. Throws for an unknown record.
  std::shared_ptr<Calibration> calculate_calibration(const SerializedCalibration& record,
                                                     bool half_horizontal);
  /// Replaces the calibration, turned first when the camera is mounted upside down.
  void install_calibration(std::shared_ptr<Calibration> calibration);

  // Host-side undistortion to the images of the legacy cameras, 384 x 384 each.

  void install_stereographic_maps(const qm::StereographicMap& camera0, const qm::StereographicMap& camera1);
  /// Fills the target with the pixels that the table names. All of them must lie in the source.
  static void remap_image(const cv::Mat& source, cv::Mat target, const cv::Mat& table);
  /// Describes remapped images. The baseline is in millimetres.
  static std::shared_ptr<Calibration> fit_legacy_calibration(float baseline);

  // Set by `open` and the constructor, before other threads use the camera.
  std::string device_type_;
  std::string serial_number_ = "UNKNOWN";
  int usb_speed_ = 0;  ///< 2 or 3
  uint16_t max_fps_ = 0;
  double pulse_width_resolution_ = 0;  ///< device units per nanosecond
  uint64_t min_led_pulse_width_ = 96'000;
  uint64_t max_led_pulse_width_ = 96'000;
  std::array<cv::Mat, 2> remap_tables_;  ///< per camera: x and y of each target pixel, in 16 bits each

  // In nanoseconds.
  std::atomic<int64_t> exposure_ = 0;              ///< as set, and then as frames report it
  std::atomic<int64_t> exposure_offset_ = 86'000;  ///< added to what `set_exposure` is asked for
  std::atomic<uint64_t> led_pulse_width_ = 0;

  std::atomic<double> fps_ = 0;
  std::atomic<bool> isp_enabled_ = true;
  std::atomic<bool> imu_enabled_ = false;

 private:
  /// Publishes the calibration that fits the mount. Call it with orientation_mutex_ held.
  void turn_calibration();

  std::atomic<double> device_pulse_width_ = 0;  ///< the last one written, in device units
  std::atomic<int64_t> written_exposure_ = 0;   ///< the last one, in nanoseconds

  std::mutex orientation_mutex_;  // held while a calibration is turned; guards the one below
  std::shared_ptr<Calibration> upright_calibration_;

  mutable std::mutex mutex_;  // guards all below, which every frame needs
  FrameMetadata metadata_;
  std::shared_ptr<Calibration> calibration_;
};

}  // namespace vesk::uvc
