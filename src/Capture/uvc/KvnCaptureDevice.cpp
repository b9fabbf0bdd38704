#include "Capture/uvc/KvnCaptureDevice.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <stdexcept>
#include <utility>

#include "Calibration/VeskCalibration.h"
#include "Metrics/Clock.h"
#include "log/Log.h"
#include "platform/Environment.h"

namespace vesk::uvc {
namespace {

constexpr uint32_t kIdentifierRegister = 0;
constexpr size_t kIdentifierSize = 14;
constexpr uint32_t kVersionRegister = 98;

constexpr uint64_t kMinExposure = 40'000;  // nanoseconds
constexpr uint64_t kMaxExposure = 511'000;
constexpr int kMinGain = 16;
constexpr int kMaxGain = 31;

constexpr float kMinBrightness = 40;
constexpr float kMaxBrightness = 1000;
/// Up to here brightness is exposure in microseconds, beyond it is gain.
constexpr float kLongestExposure = 511;

int GainAt(float brightness) {
  const float beyond = std::max(brightness - kLongestExposure, 0.0F) / (kMaxBrightness - kLongestExposure);
  return static_cast<int>(std::lround(kMinGain + beyond * (kMaxGain - kMinGain)));
}

/// Old firmware counts its versions in decimal: 17 is 1.7.0, as 0x170 is.
std::string VersionText(uint16_t version) {
  return version >= 256 ? format_firmware_version(version)
                        : fmt::format("{}.{}.0", version / 10, version % 10);
}

}  // namespace

bool KvnCaptureDevice::open() {
  if (is_open()) return true;
  try {
    if (!CaptureDevice::open()) {
      VESK_LOG_ERROR(console, "Failed to open uvc base capture device.");
      return false;
    }
    identify();
    require_current_firmware();
    calibrate();
    configure();
    return true;
  } catch (const firmware_out_of_date&) {
    throw;
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "Failed to open the KVN, due to: {}", error.what());
  }
  close();
  return false;
}

void KvnCaptureDevice::identify() {
  std::array<uint8_t, kIdentifierSize + 1> text{};
  registers_.read(kIdentifierRegister, text.data(), kIdentifierSize);
  serial_number_ = reinterpret_cast<const char*>(text.data());

  std::array<uint8_t, 2> version{};
  registers_.read(kVersionRegister, version.data(), version.size());
  firmware_version_ = VersionText(static_cast<uint16_t>(version[0] | version[1] << 8));
}

void KvnCaptureDevice::require_current_firmware() const {
  if (platform::EnvironmentVariable("OSTREL_DISABLE_FIRMWARE_UPDATE")) return;
  if (firmware_version_.find("1.7") == std::string::npos)
    throw firmware_out_of_date(firmware_version_, firmware_file_version());
}

void KvnCaptureDevice::calibrate() {
  // Pixels are twice as high as wide.
  const auto width = static_cast<float>(get_image_size().width);
  const auto height = static_cast<float>(get_image_size().height);
  const ImageOffsets offsets{-width / 2, -height, -width / 2, -height};
  const auto upright = std::make_shared<VeskCalibration>(width, height, read_calibration_record(), offsets,
                                                         std::array{1.0F, 2.0F});
  upright_calibration_ = upright;
  inverted_calibration_ = upright->clone();
  inverted_calibration_->Rotate180();
}

void KvnCaptureDevice::configure() {
  if (CaptureDevice::get_resolution() != get_resolution())
    throw std::runtime_error("The camera refuses its frame size");
  if (!set_brightness(kMaxBrightness)) throw std::runtime_error("The camera refuses its exposure or gain");
  camera_->set(camwright::CAP_PROP_WB_TEMPERATURE, 0);
  camera_->set(camwright::CAP_PROP_CONTRAST, 1);
}

std::shared_ptr<ImageFrame> KvnCaptureDevice::read() {
  cv::Mat image;
  if (!camera_->read(image)) return nullptr;
  last_frame_time_ = GetNowMicroseconds();
  return std::make_shared<ImageFrame>(std::move(image));
}

ImageResolution KvnCaptureDevice::get_resolution() const {
  if (!is_open()) return {};
  return {static_cast<uint64_t>(characteristics_.frameWidth / 2),
          static_cast<uint64_t>(characteristics_.frameHeight * 2)};
}

uint64_t KvnCaptureDevice::get_exposure() const {
  return static_cast<uint64_t>(camera_->get(camwright::CAP_PROP_EXPOSURE) * 1000);
}

bool KvnCaptureDevice::set_exposure(uint64_t exposure, bool force) {
  if (!force) exposure = std::clamp(exposure, kMinExposure, kMaxExposure);
  return camera_->set(camwright::CAP_PROP_EXPOSURE, static_cast<double>(exposure / 1000));
}

bool KvnCaptureDevice::set_gain(int gain) {
  return CaptureDevice::set_gain(std::clamp(gain, kMinGain, kMaxGain));
}

bool KvnCaptureDevice::adjust_brightness(float delta) {
  if (delta == 0) return true;
  if (!is_open()) return false;
  // In this order a delta that is no number ends at the highest level instead of spreading.
  const float level = std::max(kMinBrightness, std::min(kMaxBrightness, (delta + 1) * brightness_));
  if (level != brightness_) set_brightness(level);
  return true;
}

bool KvnCaptureDevice::set_brightness(float level) {
  brightness_ = level;
  const bool exposed = set_exposure(static_cast<uint64_t>(level * 1000), false);
  return set_gain(GainAt(level)) && exposed;
}

std::shared_ptr<Calibration> KvnCaptureDevice::get_calibration() const {
  return inverted_ ? inverted_calibration_ : upright_calibration_;
}

void KvnCaptureDevice::set_camera_orientation(CameraOrientation orientation) {
  if (orientation != CameraOrientation::Automatic)
    inverted_ = orientation == CameraOrientation::FixedInverted;
}

SelectionAttributes KvnCaptureDevice::get_selection_attributes() {
  SelectionAttributes attributes = CaptureDevice::get_selection_attributes();
  attributes.framerate = {{115.0}, 115.0};
  attributes.frameSubtraction = {{false}, false};
  return attributes;
}

}  // namespace vesk::uvc
