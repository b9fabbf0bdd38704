/*
 * Sets up one camera model and turns its raw frames into what the rest of the program expects.
 * `prepare` reads the firmware version and the calibration record, and from them and the settings
 * picks one of three image paths; stream size, calibration and reported resolution follow from
 * that choice. `read` takes each raw frame through metadata, auto exposure, a check of the
 * reported gain and the chosen path. The expected gain is shared with `set_gain` and
 * `set_isp_enabled` and tells `read` that the camera has restarted.
 */
#include "Capture/uvc/Vesk2CaptureDevice.h"

#include <algorithm>
#include <numeric>
#include <opencv2/imgproc.hpp>
#include <stdexcept>
#include <utility>

#include "Streaming/Notify.h"
#include "config/Config.h"
#include "log/Log.h"

namespace vesk::uvc {
namespace {

using camwright::HandlerResult;

constexpr auto kAmbientFirmware = "4.0.5";
constexpr int kOldImageSize = 384;
constexpr int kLateFrames = 2;  // that were on their way when the gain was changed

/// A new frame for two images of the older cameras' size.
cv::Mat OldFrame() { return cv::Mat(2 * kOldImageSize, kOldImageSize, CV_8UC1); }

cv::Mat OldImage(const cv::Mat& frame, int camera) {
  return frame.rowRange(camera * kOldImageSize, (camera + 1) * kOldImageSize);
}

/// Whole degrees; 193 stands for -1, 194 for -2 and so on.
float Temperature(uint8_t code) { return static_cast<float>(code > 192 ? 192 - code : code); }

}  // namespace

Vesk2CaptureDevice::Vesk2CaptureDevice(const std::shared_ptr<camwright::backend>& cameras,
                                       const CaptureDeviceCharacteristics& characteristics, std::string id)
    : OV580CaptureDevice(cameras, characteristics, std::move(id)) {
  device_type_ = "Vesk Sensor 2";
}

Vesk2CaptureDevice::~Vesk2CaptureDevice() {
  try {
    Vesk2CaptureDevice::read();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Exception in UVC ~Vesk2CaptureDevice: read {}", error.what());
  }
}

void Vesk2CaptureDevice::prepare() {
  const Config& config = Config::Reread();
  images_ = Images::AsStreamed;  // needs nothing, if the camera stays open for new firmware
  query_serial_number();
  const std::string firmware = get_firmware_version();
  ambient_firmware_ = firmware == kAmbientFirmware;
  // Until `set_isp_enabled` stores a new gain below, no frame's gain counts as unexpected. With
  // ambient firmware it stays empty, which switches off the restart check in `read`.
  expected_gain_ = std::nullopt;
  auto_exposure_.reset();
  const SerializedCalibration record = read_calibration_record();
  if (record.version == 0) {
    VESK_LOG_INFO(console, "Vesk Sensor 2 with a Vesk Calibration");
  } else if (ambient_firmware_) {
    VESK_LOG_WARN(console, "Firmware updates for Vesk2 have been disabled for this special version {}",
                  kAmbientFirmware);
  } else {
    require_current_firmware(firmware);
  }

  choose_images(record, config);
  query_pulse_width_resolution();
  write_device_identifier();
  set_resolution_by_usb_speed(config.get(settings::kResolutionFpsFromDevice));
  calibrate(record);
  query_led_pulse_range();
  if (!read_image_offsets()) VESK_LOG_INFO(console, "Read failed. Assuming zero image offsets.");
  set_isp_enabled(config.get(settings::kIspEnabled));
  if (ambient_firmware_) {
    VESK_LOG_INFO(console, "Not setting strobe interval XU on Ambient firmware");
  } else {
    set_frame_subtraction(config.get(settings::kFrameSubtraction));
  }
  set_device_status(0);
  if (ambient_firmware_) {
    start_auto_exposure(config);
    VESK_LOG_INFO(console, "Camera with firmware {} set to run at 30fps", kAmbientFirmware);
    set_fps(30);
  }
}

// A version 0 record wins over the setting, so forcing undistortion changes nothing for such a
// camera. When neither applies, `images_` keeps the value that `prepare` gave it. Full resolution
// needs all three: untouched images, USB 3 and the setting.
void Vesk2CaptureDevice::choose_images(const SerializedCalibration& record, const Config& config) {
  if (record.version == 0) {
    images_ = Images::Turned;
  } else if (config.get(settings::kVesk2ForceVeskCalibration)) {
    images_ = Images::Undistorted;
    VESK_LOG_INFO(console, "Vesk Sensor 2 with a KbRad4 Calibration, stereographic undistortion enabled");
  }
  // The other kinds have a size of their own.
  full_resolution_ =
      images_ == Images::AsStreamed && usb_speed_ == 3 && config.get(settings::kFullResFiducials);
  if (full_resolution_) {
    VESK_LOG_INFO(console, "Full resolution fidicual tracking enabled, configuring camera for 1024x1024.");
  }
}

// Folds characters 16 to 20 of the serial number into one byte by exclusive or: "00001" gives
// 0x31, as the four equal characters cancel out. Under 21 characters nothing is written, and a
// result of 0 is followed by a 1.
void Vesk2CaptureDevice::write_device_identifier() {
  constexpr size_t kStart = 16;
  constexpr size_t kEnd = 21;
  if (serial_number_.size() < kEnd) return;
  const uint8_t identifier = std::accumulate(serial_number_.begin() + kStart, serial_number_.begin() + kEnd,
                                             0, [](int code, char character) { return code ^ character; });
  camera_->set(camwright::CAP_PROP_DEVICE_IDENTIFIER, identifier);
  if (identifier == 0) camera_->set(camwright::CAP_PROP_DEVICE_IDENTIFIER, 1);
}

void Vesk2CaptureDevice::set_resolution_by_usb_speed(bool from_device) {
  const bool usb2 = usb_speed_ == 2;
  StreamConfiguration stream = usb2 ? StreamConfiguration{256, 512, 90} : StreamConfiguration{512, 512, 120};
  if (from_device) {
    VESK_LOG_INFO(console, "Using resolution and FPS settings from device ");
    stream = query_stream_configuration(usb_speed_, stream);
  }
  // Comes last, so that it replaces both the default and the camera's own answer. `choose_images`
  // allows it on USB 3 only, so the USB 2 size is never overwritten here.
  if (full_resolution_) stream = {1024, 1024, 88};
  configure_stream(stream);

  if (!usb2) return;
  const std::string warning =
      "Hand tracking quality is reduced because the camera is connected via USB 2.0. Connect via USB 3.0 for "
      "high quality hand tracking.";
  VESK_LOG_WARN(console, "{}", warning);
  Notify(warning, false);
}

// Undistorted images no longer follow the lens, so its calibration only supplies the maps and the
// baseline, and one fitted to the older cameras' view is installed instead. A baseline of 64
// becomes 0.064. Any kind other than KbRad4 throws, which ends `prepare`.
void Vesk2CaptureDevice::calibrate(const SerializedCalibration& record) {
  const bool undistorted = images_ == Images::Undistorted;
  const auto calibration = calculate_calibration(record, undistorted && usb_speed_ == 2);
  if (!undistorted) return install_calibration(calibration);

  const auto* radial = dynamic_cast<const qm::KbRad4*>(calibration.get());
  if (!radial)
    throw std::runtime_error("Attempting to run Vesk Sensor 2 as sorrel with non-KbRad4 Calibration");
  install_stereographic_maps(radial->get_stereographic_map(0), radial->get_stereographic_map(1));
  install_calibration(fit_legacy_calibration(static_cast<float>(radial->get_baseline()) / 1000));
}

void Vesk2CaptureDevice::start_auto_exposure(const Config& config) {
  const Value values = config.get(settings::kAutoExposure.key, Value());
  // Clamps before narrowing to a byte: 300 becomes 255 and not 44. `ae_subsample` has a lowest
  // value of 1, as a step of 0 would keep the loops of `mean_brightness` from ever ending.
  const auto byte = [&](const char* key, uint8_t fallback, uint32_t lowest) {
    return static_cast<uint8_t>(std::clamp<uint32_t>(values.getOr<uint32_t>(key, fallback), lowest, 255));
  };
  if (!values.getOr<uint32_t>("enabled", 1)) {
    VESK_LOG_INFO(console, "Auto exposure disabled");
    return;
  }
  Vesk2AutoExposure::Settings settings;
  settings.darkest = byte("pixel_mean_lower_band", settings.darkest, 0);
  settings.brightest = byte("pixel_mean_upper_band", settings.brightest, 0);
  settings.step = byte("ae_subsample", settings.step, 1);
  settings.response_curve = values.getOr<uint32_t>("inverse_isp_enabled", 1);
  settings.first_image_only = values.getOr<uint32_t>("single_image", 1);
  auto_exposure_.emplace(settings);
  VESK_LOG_INFO(console, "Auto exposure enabled in the pixel range {} - {}", settings.darkest,
                settings.brightest);
}

std::shared_ptr<ImageFrame> Vesk2CaptureDevice::read() {
  cv::Mat image;
  if (!camera_->read(image)) return nullptr;
  const auto metadata = parse_frame_metadata(image);
  if (!metadata) return nullptr;

  // Measured on the raw frame, before a path cuts or turns it, because `mean_brightness` counts on
  // two images one above the other, each with the lens circle in it.
  if (auto_exposure_) {
    if (const auto adjustment = auto_exposure_->update(image)) {
      set_exposure(adjustment->exposure, true);
      set_fine_gain(adjustment->fine_gain);
    }
  }
  const std::optional<uint32_t> expected = expected_gain_;
  const bool is_expected = !expected || *expected == metadata->gain;
  unexpected_gains_ = is_expected ? 0 : unexpected_gains_ + 1;
  // With 2 expected and frames that report 15, the count goes 1, 2, 3 and the third frame sets off
  // the repair. A count above 0 implies a present `expected`, so it may be dereferenced.
  if (unexpected_gains_ > kLateFrames) {
    unexpected_gains_ = 0;
    VESK_LOG_WARN(console, "The gain has changed from {} to {} indicating that the Vesk 2 was reopened",
                  *expected, metadata->gain);
    // Image processor and gain are both written again. The base class sets the gain, because this
    // class's `set_gain` would also store it as expected and could overwrite another thread's
    // newer choice.
    write_isp(isp_enabled_);
    // Somebody may have chosen another gain since.
    OV580CaptureDevice::set_gain(static_cast<int>(expected_gain_.load().value_or(*expected)));
  }

  image = prepare_image(std::move(image));
  if (image.empty()) return nullptr;
  return make_frame(std::move(image), *metadata, !ambient_firmware_ && metadata->led_state == 0);
}

// What leaves here must have the size that `get_resolution` reports: 384 x 768 for the two older
// views, 512 x 1024 for USB 2 frames, whose missing columns the scaling fills in.
cv::Mat Vesk2CaptureDevice::prepare_image(cv::Mat image) {
  if (images_ == Images::Turned) return turn_images(image);
  if (images_ == Images::Undistorted) return undistort(image);

  repair_frame_lines(image);
  if (usb_speed_ != 2) return image;
  cv::Mat square;
  cv::resize(image, square, {512, 1024});
  return square;
}

// Scaling to 400 x 800 makes frames of both USB speeds alike, so one cut fits both: the border is
// (400 - 384) / 2 = 8, and the second image's square starts at row 408. `resized_` is kept between
// frames to save an allocation.
cv::Mat Vesk2CaptureDevice::turn_images(const cv::Mat& image) {
  constexpr int kSize = 400;  // of an image with the border that is cut off
  constexpr int kBorder = (kSize - kOldImageSize) / 2;
  cv::resize(image, resized_, {kSize, 2 * kSize});
  const cv::Mat frame = OldFrame();
  for (const int camera : {0, 1}) {
    const cv::Rect inside(kBorder, camera * kSize + kBorder, kOldImageSize, kOldImageSize);
    cv::rotate(resized_(inside), OldImage(frame, camera),
               camera == 0 ? cv::ROTATE_90_COUNTERCLOCKWISE : cv::ROTATE_90_CLOCKWISE);
  }
  return frame;
}

cv::Mat Vesk2CaptureDevice::undistort(const cv::Mat& image) const {
  const cv::Size size(usb_speed_ == 2 ? 256 : 512, 512);
  // Cutting a rectangle out of a smaller image would throw. Two images of 512 rows need 1024;
  // `read` drops a frame that has fewer.
  if (image.cols < size.width || image.rows < 2 * size.height) return {};
  const cv::Mat frame = OldFrame();
  for (const int camera : {0, 1}) {
    remap_image(image(cv::Rect({0, camera * size.height}, size)), OldImage(frame, camera),
                remap_tables_[camera]);
  }
  return frame;
}

// An empty expectation stays empty, so cameras whose image processor is left alone aren't watched.
// If the camera refuses, the old value returns, or `read` would take the unchanged gain for a
// restart.
bool Vesk2CaptureDevice::set_gain(int gain) {
  const std::optional<uint32_t> before = expected_gain_;
  if (before) expected_gain_ = gain;  // before the first frame that reports it
  if (OV580CaptureDevice::set_gain(gain)) return true;
  expected_gain_ = before;
  return false;
}

void Vesk2CaptureDevice::set_isp_enabled(bool enabled) {
  if (ambient_firmware_) {
    isp_enabled_ = false;
    VESK_LOG_WARN(console, "ISP configuration for Vesk2 is always disabled for firmware {}.",
                  kAmbientFirmware);
    return;
  }
  VESK_LOG_INFO(console, "Setting ISP to: {}", enabled ? "Enabled" : "Disabled");
  constexpr int kGain = 15;
  constexpr int kGainWithIsp = 2;
  // First of all, so that a frame with the old gain makes `read` repeat this change and not the last one.
  const bool before = isp_enabled_.exchange(enabled);
  const int gain = enabled ? kGainWithIsp : kGain;
  try {
    // Stored directly, because `set_gain` only replaces a value that exists and `prepare` has
    // emptied it.
    expected_gain_ = gain;
    write_isp(enabled);
    set_gain(gain);
  } catch (const std::exception&) {
    isp_enabled_ = before;
    VESK_LOG_ERROR(console, "Unable to toggle ISP, setting XU failed.");
  }
}

// The address goes lowest byte first after the leading 0x02: 00 10 18 80 for 0x80181000. The value
// is the sixth byte, and the remaining 58 are zero.
void Vesk2CaptureDevice::write_isp(bool enabled) {
  for (const uint8_t camera : {0x10, 0x18}) {
    // Writes to the bridge's register 0x80181000 or 0x80181800.
    const std::array<uint8_t, 64> block{0x02, 0x00, camera, 0x18, 0x80, uint8_t(enabled ? 0x7A : 0x00)};
    camera_->set_xu(camwright::OVT_XU::Command, block.data(), block.size());
  }
}

// The ladder's highest gain, 862, gives 16 * 862 / 54 = 255 sixteenths and just fits the byte. A
// failure is only logged, so `read` still delivers its frame.
void Vesk2CaptureDevice::set_fine_gain(uint8_t fine_gain) {
  if (camera_->set_xu(camwright::QM_XU::FineGain, &fine_gain, 1) != HandlerResult::Success) {
    VESK_LOG_WARN(console, "Call to camwright to set fine gain failed");
  }
}

void Vesk2CaptureDevice::set_device_status(int /*status*/) {
  if (!is_open()) return;
  const uint32_t colour = usb_speed_ == 2 ? 0x10A00085 : 0xA0000081;
  if (camera_->set_xu(camwright::VESK_XU::LedColour, &colour, sizeof colour) != HandlerResult::Success) {
    VESK_LOG_INFO(console, "Call to camwright to set LED colour to {0:x} failed", colour);
  }
}

// Bytes 25 and 194 at places 1 and 3 come out as 25 and -2 degrees; a failed query gives an empty
// list.
std::vector<float> Vesk2CaptureDevice::get_temperatures() {
  std::array<uint8_t, 4> bytes{};
  if (camera_->get_xu(camwright::QM_XU::Temperatures, bytes.data(), bytes.size()) != HandlerResult::Success)
    return {};
  return {Temperature(bytes[1]), Temperature(bytes[3])};  // the other bytes are fractions
}

ImageResolution Vesk2CaptureDevice::get_resolution() const {
  if (!is_open()) return {};
  if (images_ != Images::AsStreamed) return {kOldImageSize, 2 * kOldImageSize};
  if (usb_speed_ == 2) return {512, 1024};
  return OV580CaptureDevice::get_resolution();
}

// At full resolution a base size of 1024 x 1024 is reported as 512 x 512.
ImageResolution Vesk2CaptureDevice::get_image_size() const {
  const auto [width, height] = OV580CaptureDevice::get_image_size();
  return full_resolution_ ? ImageResolution{width / 2, height / 2} : ImageResolution{width, height};
}

bool Vesk2CaptureDevice::OpenImu() {
  if (!is_open()) throw std::runtime_error("Capture device not opened.");
  return imu_enabled_;
}

SelectionAttributes Vesk2CaptureDevice::get_selection_attributes() {
  SelectionAttributes attributes = OV580CaptureDevice::get_selection_attributes();
  attributes.ambient.options = {false, true};
  if (ambient_firmware_) {
    attributes.frameSubtraction = {{false}, false};  // without light of its own, no frame is darker
    attributes.ambient.value = true;
  }
  return attributes;
}

}  // namespace vesk::uvc
