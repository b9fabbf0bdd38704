#include "Capture/uvc/OV580CaptureDevice.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>

#include "Calibration/Checks.h"
#include "Metrics/Clock.h"
#include "config/Config.h"
#include "log/Log.h"
#include "platform/Environment.h"

namespace vesk::uvc {
namespace {

using camwright::HandlerResult;

/// Calls the camera library with a selector of the numbered family.
template <typename Call>
bool TryExtensionUnit(const char* name, bool open, int family, int selector, Call call) {
  if (!open) {
    VESK_LOG_ERROR(console, "Capture device not opened.");
    return false;
  }
  try {
    auto result = HandlerResult::Failed;
    if (family == 0) result = call(camwright::VESK_XU(selector));
    if (family == 1) result = call(camwright::OVT_XU(selector));
    if (family == 2) result = call(camwright::QM_XU(selector));
    if (result == HandlerResult::Success) return true;
    VESK_LOG_ERROR(console, "{} failed", name);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "{} failed, due to: {}", name, error.what());
  }
  return false;
}

}  // namespace

bool OV580CaptureDevice::open() {
  if (is_open()) return true;
  // What an earlier stream was set to and reported says nothing about the new one.
  device_pulse_width_ = 0;
  imu_enabled_ = false;
  {
    const std::lock_guard lock(mutex_);
    metadata_ = {};
  }
  try {
    if (!CaptureDevice::open()) {
      VESK_LOG_ERROR(console, "Failed to open uvc base capture device.");
      return false;
    }
    usb_speed_ = camera_->get_usb_speed();
    VESK_LOG_INFO(console, "USB Speed from driver: {}", usb_speed_);
    prepare();
    return true;
  } catch (const firmware_out_of_date&) {
    throw;
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "{}", error.what());
    VESK_LOG_WARN(console, "Failed to open the {}, due to: {}", model_name(), error.what());
  }
  close();
  return false;
}

void OV580CaptureDevice::query_serial_number() {
  if (!camera_->get_string_prop(camwright::CAP_PROP_SERIAL_NUMBER, &serial_number_))
    throw std::runtime_error("No device serial number available");
}

void OV580CaptureDevice::require_current_firmware(const std::string& contained) const {
  if (platform::EnvironmentVariable("OSTREL_DISABLE_FIRMWARE_UPDATE")) return;
  const std::string required = firmware_file_version();
  if (contained != "UNKNOWN" && SemVersion(contained) < SemVersion(required))
    throw firmware_out_of_date(contained, required);
}

void OV580CaptureDevice::query_pulse_width_resolution() {
  constexpr size_t kPulseUnit = 12;  // place of the unit's length, in femtoseconds
  std::array<uint8_t, 20> capabilities{};
  uint64_t unit = 0;
  if (camera_->get(camwright::CAP_PROP_DEVICE_CAPABILITIES, capabilities.data(), capabilities.size()))
    std::memcpy(&unit, &capabilities[kPulseUnit], sizeof unit);
  unit /= 1'000'000;
  if (unit == 0) {
    VESK_LOG_WARN(
        console,
        "Unable to obtain device capabilities. Falling back to TQ880 default pulse width resolution");
  }
  pulse_width_resolution_ = unit > 0 ? 1.0 / static_cast<double>(unit) : 0.016;
}

void OV580CaptureDevice::query_led_pulse_range() {
  constexpr double kAnyLength = 1e9;  // microseconds
  double minimum = 0;
  double maximum = 0;
  const bool known = camera_->get_prop_range(camwright::CAP_PROP_LED_PULSE_WIDTH, &minimum, &maximum);
  if (!known || !(0 <= minimum && minimum <= maximum && maximum <= kAnyLength))
    throw std::runtime_error("Could not query LED PWM range");

  VESK_LOG_INFO(console, "Minimum LED pulse width : {}", minimum);
  VESK_LOG_INFO(console, "Maximum LED pulse width : {}", maximum);
  min_led_pulse_width_ = static_cast<uint64_t>(minimum * 1000);
  max_led_pulse_width_ = static_cast<uint64_t>(maximum * 1000);
}

OV580CaptureDevice::StreamConfiguration OV580CaptureDevice::query_stream_configuration(
    int usb_speed, const StreamConfiguration& fallback) {
  std::array<uint8_t, 80> configurations{};
  camera_->get(camwright::CAP_PROP_VESK_XU_RESOLUTION_CONFIGS, configurations.data(), configurations.size());
  StreamConfiguration offered;
  std::memcpy(&offered, &configurations[usb_speed == 2 ? 0 : 40], sizeof offered);
  return offered.width > 0 && offered.height > 0 && offered.fps > 0 ? offered : fallback;
}

void OV580CaptureDevice::configure_stream(const StreamConfiguration& configuration) {
  const auto& [width, height, fps] = configuration;
  const bool accepted = camera_->set(camwright::CAP_PROP_FPS, fps);
  if (!camera_->set(camwright::CAP_PROP_FRAME_WIDTH, 2 * width) ||
      !camera_->set(camwright::CAP_PROP_FRAME_HEIGHT, height))
    throw std::runtime_error(fmt::format("The camera refuses images of {}x{}", width, height));
  fps_ = accepted ? fps : camera_->get(camwright::CAP_PROP_FPS);
  max_fps_ = static_cast<uint16_t>(ToInteger<int32_t>(std::round(fps_)));
  VESK_LOG_INFO(console, "set_resolution::CAP_PROP_VESK_XU_RESOLUTION_CONFIGS (USB {}): {}x{}x{} ",
                usb_speed_, width, height, fps);
}

bool OV580CaptureDevice::read_image_offsets() {
  if (read()) return true;
  VESK_LOG_INFO(console, "Initial read failed. Trying one more time.");
  if (read()) return true;
  const std::lock_guard lock(mutex_);
  metadata_.offsets = {};
  return false;
}

bool OV580CaptureDevice::is_valid_fps(double fps) const {
  constexpr int kMinFps = 15;
  if (fps >= kMinFps && fps <= max_fps_) return true;
  VESK_LOG_INFO(console, "FPS must be in range [{}, {}]", kMinFps, max_fps_);
  return false;
}

bool OV580CaptureDevice::set_frame_rate(double fps) {
  const double interval = 1'000'000 / fps * 10;  // 100 ns
  const bool possible = interval >= 1 && interval <= std::numeric_limits<int32_t>::max();
  if (!is_open() || !possible) return false;

  const auto ticks = static_cast<int32_t>(interval);
  VESK_LOG_INFO(console, "Setting hardware frame interval: {} ({} fps)", ticks, fps);
  if (camera_->set_xu(camwright::VESK_XU::FrameInterval, &ticks, sizeof ticks) != HandlerResult::Success)
    return false;
  fps_ = fps;
  return true;
}

void OV580CaptureDevice::set_frame_subtraction(bool enabled) {
  const uint8_t interval = enabled ? 2 : 0;
  if (camera_->set_xu(camwright::VESK_XU::StrobeInterval, &interval, 1) != HandlerResult::Success) {
    VESK_LOG_WARN(console,
                  "Call to camwright to set strobe interval failed - Frames may be periodically dropped");
  }
}

SelectionAttributes OV580CaptureDevice::get_selection_attributes() {
  SelectionAttributes attributes = CaptureDevice::get_selection_attributes();
  for (const double usual : {30, 45, 60, 90, 120})
    if (usual < max_fps_) attributes.framerate.options.push_back(usual);
  attributes.framerate.options.push_back(max_fps_);
  attributes.framerate.value = get_fps();
  attributes.frameSubtraction.options = {false, true};
  attributes.frameSubtraction.value = Config::Get().get(settings::kFrameSubtraction);
  return attributes;
}

bool OV580CaptureDevice::applySelectionAttributes(const SelectionAttributes& attributes) {
  const std::optional<double>& fps = attributes.framerate.value;
  if (fps && !set_fps(*fps)) VESK_LOG_WARN(console, "The camera refuses {} frames per second", *fps);
  if (attributes.frameSubtraction.value) set_frame_subtraction(*attributes.frameSubtraction.value);
  return true;
}

uint64_t OV580CaptureDevice::get_exposure() const { return is_open() ? static_cast<uint64_t>(exposure_) : 0; }

bool OV580CaptureDevice::set_exposure(uint64_t exposure, bool force) {
  constexpr int64_t kShortest = 46'000;
  if (!is_open()) return false;

  auto nanoseconds = static_cast<int64_t>(exposure);
  if (!force) {
    const auto longest = static_cast<int64_t>(max_led_pulse_width_);
    nanoseconds = nanoseconds > longest ? longest : std::max(nanoseconds, kShortest);
    nanoseconds += exposure_offset_;
  }
  // Frames that were on their way still report what was set before.
  if (nanoseconds == written_exposure_ && nanoseconds == exposure_) return true;
  if (!camera_->set(camwright::CAP_PROP_EXPOSURE, static_cast<double>(nanoseconds / 1000))) return false;
  exposure_ = written_exposure_ = nanoseconds;
  return true;
}

int OV580CaptureDevice::get_gain() const { return static_cast<int>(frame_metadata().gain); }

bool OV580CaptureDevice::set_gain(int gain) {
  if (!CaptureDevice::set_gain(gain)) return false;
  const std::lock_guard lock(mutex_);
  metadata_.gain = gain;  // frames tell it, but only while somebody wants some
  return true;
}

std::optional<uint64_t> OV580CaptureDevice::get_led_pulse_width() const {
  return is_open() ? std::optional<uint64_t>(led_pulse_width_) : std::nullopt;
}

bool OV580CaptureDevice::set_led_pulse_width(uint64_t width) {
  if (!is_open()) return false;
  if (static_cast<int64_t>(width) < 0) {
    VESK_LOG_INFO(console, "Can't set IR pulse width to a negative value.");
    return false;
  }
  width = std::clamp(width, min_led_pulse_width_, max_led_pulse_width_);
  const double device_width = std::ceil(static_cast<double>(width) * pulse_width_resolution_);
  if (device_width == device_pulse_width_) return true;
  if (device_width > std::numeric_limits<uint32_t>::max()) {
    VESK_LOG_INFO(console, "Value of {} would overflow uint32_t for setting IR pulse width.", device_width);
    return false;
  }
  if (!write_number(camwright::CAP_PROP_LED_PULSE_WIDTH, device_width)) {
    VESK_LOG_INFO(console, "Call to camwright to set IR pulse width to {} failed.", device_width);
    return false;
  }
  device_pulse_width_ = device_width;
  led_pulse_width_ = width;
  return true;
}

std::string OV580CaptureDevice::get_device_type() const { return is_open() ? device_type_ : "UNKNOWN"; }

std::string OV580CaptureDevice::get_firmware_version() {
  const auto number = read_number(camwright::CAP_PROP_FIRMWARE_VERSION);
  const int32_t version = number ? ToInteger<int32_t>(*number) : -1;
  return version >= 0 ? format_firmware_version(static_cast<uint32_t>(version)) : "UNKNOWN";
}

std::optional<double> OV580CaptureDevice::read_number(int property) {
  double value = 0;
  return camera_->get(property, &value, sizeof value) ? std::optional(value) : std::nullopt;
}

bool OV580CaptureDevice::write_number(int property, double value) {
  return camera_->set(property, &value, sizeof value);
}

bool OV580CaptureDevice::get_xu(int family, int selector, void* data, int size) {
  return TryExtensionUnit("get_xu", is_open(), family, selector,
                          [&](auto unit_selector) { return camera_->get_xu(unit_selector, data, size); });
}

bool OV580CaptureDevice::set_xu(int family, int selector, const void* data, int size) {
  return TryExtensionUnit("set_xu", is_open(), family, selector,
                          [&](auto unit_selector) { return camera_->set_xu(unit_selector, data, size); });
}

void OV580CaptureDevice::reboot() {
  // Writes 0xDA to the bridge's register 0x80182200.
  constexpr std::array<uint8_t, 64> restart{0x02, 0x00, 0x22, 0x18, 0x80, 0xDA};
  try {
    camera_->set_xu(camwright::OVT_XU::Command, restart.data(), restart.size());
  } catch (const std::exception&) {
    // The camera may be gone before it answers.
  }
}

std::optional<FrameMetadata> OV580CaptureDevice::parse_frame_metadata(const cv::Mat& image) {
  FrameMetadata metadata;
  if (image.rows < 2 || image.cols < static_cast<int>(sizeof metadata)) return std::nullopt;
  std::memcpy(&metadata, image.ptr(image.rows / 2 - 1), sizeof metadata);
  const std::lock_guard lock(mutex_);
  metadata_ = metadata;
  return metadata;
}

FrameMetadata OV580CaptureDevice::frame_metadata() const {
  const std::lock_guard lock(mutex_);
  return metadata_;
}

void OV580CaptureDevice::repair_frame_lines(cv::Mat& image) {
  constexpr int kStep = 10;  // every tenth pixel of the left half tells enough
  constexpr int kJump = 100;
  const int half = image.cols / 2;
  const int samples = (half + kStep - 1) / kStep;
  const int needed = static_cast<int>(0.6F * static_cast<float>(samples) + 0.5F);

  const auto follows = [&](int row) {  // whether the next row looks like its continuation
    const uint8_t* upper = image.ptr(row);
    const uint8_t* lower = image.ptr(row + 1);
    int smooth = 0;
    for (int i = 0; i < samples && smooth < needed; ++i)
      smooth += lower[kStep * i] - upper[kStep * i] <= kJump;
    return smooth >= needed;
  };

  int row = image.rows / 2;
  while (row < image.rows - 2 && follows(row)) ++row;
  if (row >= image.rows - 2) return;

  const uint8_t* above = image.ptr(row - 1);
  const uint8_t* below = image.ptr(row + 2);
  uint8_t* first = image.ptr(row);
  uint8_t* second = image.ptr(row + 1);
  for (int i = 0; i < 2 * half; ++i) {
    first[i] = static_cast<uint8_t>(171 * above[i] / 256 + 85 * below[i] / 256);
    second[i] = static_cast<uint8_t>(85 * above[i] / 256 + 171 * below[i] / 256);
  }
}

std::shared_ptr<ImageFrame> OV580CaptureDevice::make_frame(cv::Mat image, const FrameMetadata& metadata,
                                                           bool dark) {
  using PerImage = std::vector<uint32_t>;
  constexpr uint32_t kAlpha = 5;
  last_frame_time_ = static_cast<uint64_t>(GetNowMicroseconds());
  exposure_ = int64_t{1000} * metadata.exposure;
  const auto& [x0, x1, y0, y1] = metadata.offsets;
  return std::make_shared<ImageFrame>(std::move(image), x0, y0, x1, y1, dark, uint8_t{2},
                                      PerImage(2, metadata.exposure), PerImage(2, metadata.gain),
                                      PerImage(2, kAlpha));
}

}  // namespace vesk::uvc
