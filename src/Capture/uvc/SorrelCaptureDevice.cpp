#include "Capture/uvc/SorrelCaptureDevice.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

#include "Calibration/Checks.h"
#include "config/Config.h"
#include "log/Log.h"

namespace vesk::uvc {
namespace {

/// One of the two values that place the infrared pulse in the frame.
struct AlignmentValue {
  int property;
  const char* name;
  const char* request;  // what the log calls the value to write,
  const char* result;   // and the one that the camera took
};
constexpr AlignmentValue kPulseDelay{camwright::CAP_PROP_IR_PULSE_DELAY, "IR pulse delay",
                                     "requesting pulse_delay", "set pulse_delay"};
constexpr AlignmentValue kStrobeShift{camwright::CAP_PROP_IR_STROBE_SHIFT, "IR strobe shift",
                                      "requesting strobe_shift", "strobe_shift"};

void WriteAlignment(camwright::VideoCapture& camera, const AlignmentValue& which, double value) {
  VESK_LOG_INFO(console, "{}: {}", which.request, value);
  if (!camera.set(which.property, &value, sizeof value))
    throw std::runtime_error(fmt::format("Call to camwright to set {} to {} failed.", which.name, value));
}

void CheckAlignment(camwright::VideoCapture& camera, const AlignmentValue& which) {
  double value = 0;
  if (!camera.get(which.property, &value, sizeof value))
    throw std::runtime_error(fmt::format("Call to camwright to get {} failed.", which.name));
  VESK_LOG_INFO(console, "{}: {}", which.result, value);
}

}  // namespace

SorrelCaptureDevice::SorrelCaptureDevice(const std::shared_ptr<camwright::backend>& cameras,
                                         const CaptureDeviceCharacteristics& characteristics, std::string id)
    : OV580CaptureDevice(cameras, characteristics, std::move(id)),
      use_current_sorrel_settings_(Config::Reread().get(settings::kUseCurrentSorrelSettings)) {
  device_type_ = "TQ880";
}

SorrelCaptureDevice::~SorrelCaptureDevice() {
  try {
    SorrelCaptureDevice::read();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Exception in UVC ~SorrelCaptureDevice: read {}", error.what());
  }
}

void SorrelCaptureDevice::prepare() {
  query_serial_number();
  require_current_firmware(get_firmware_version());
  query_pulse_width_resolution();
  camera_->set(camwright::CAP_PROP_DEVICE_IDENTIFIER, 1);
  set_resolution_by_usb_speed();
  query_led_pulse_range();
  if (!read_image_offsets()) {
    VESK_LOG_INFO(
        console,
        "Read failed. Assuming zero image offsets, hand alignment for TQ880 or 6Wz might be degraded.");
  }
  install_calibration(calculate_calibration(read_calibration_record(), false));
  populate_model_string();
  if (use_current_sorrel_settings_) return;

  const Config& config = Config::Reread();
  ir_alignment_optimised_ = config.get(settings::kIrAlignmentOptimised);
  if (ir_alignment_optimised_) {
    VESK_LOG_INFO(console, "Enabled TQ880 optimised IR alignment from config file");
  }
  set_ir_alignment();
  set_led_pulse_width(max_led_pulse_width_);
  set_exposure(max_led_pulse_width_, false);
  set_frame_subtraction(config.get(settings::kFrameSubtraction));
}

void SorrelCaptureDevice::populate_model_string() {
  constexpr double kFirstWithVariants = 0x350;
  device_type_ = "TQ880";
  const auto firmware = read_number(camwright::CAP_PROP_FIRMWARE_VERSION);
  if (!firmware) {
    VESK_LOG_ERROR(console, "Firmware XU failed!");
    return;
  }
  if (*firmware < kFirstWithVariants) return;

  try {
    const auto variant = read_number(camwright::CAP_PROP_DEVICE_VARIANT);
    if (!variant) {
      VESK_LOG_INFO(console, "Device Variant XU failed!");
    } else if (std::trunc(*variant) == 1) {
      device_type_ = "6Wz";
    } else if (std::trunc(*variant) != 0) {
      VESK_LOG_ERROR(console, "Unknown Device Variant!");
      device_type_ = "Sorrel-Unknown";
    }
  } catch (const std::exception& error) {
    VESK_LOG_INFO(console, "Failed to fetch variant XU due to: {}, possibly dealing with a legacy Sorrel",
                  error.what());
  }
}

void SorrelCaptureDevice::set_resolution_by_usb_speed() {
  const StreamConfiguration usual{static_cast<uint16_t>(characteristics_.frameWidth / 2),
                                  static_cast<uint16_t>(characteristics_.frameHeight),
                                  static_cast<uint16_t>(characteristics_.fps)};
  // The model has one configuration for both speeds, in the first place.
  configure_stream(query_stream_configuration(2, usual));
}

std::shared_ptr<ImageFrame> SorrelCaptureDevice::read() {
  cv::Mat image;
  if (!camera_->read(image)) return nullptr;
  const auto metadata = parse_frame_metadata(image);
  if (!metadata) return nullptr;
  repair_frame_lines(image);
  return make_frame(std::move(image), *metadata, metadata->led_state == 0);
}

bool SorrelCaptureDevice::set_fps(double fps) {
  if (!set_frame_rate(fps)) return false;
  try {
    set_ir_alignment();
    return true;
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "The infrared light isn't aligned to {} fps: {}", fps, error.what());
    return false;
  }
}

void SorrelCaptureDevice::set_ir_alignment() {
  if (ir_alignment_optimised_) return optimised_ir_alignment_on();
  optimised_ir_alignment_off();
}

void SorrelCaptureDevice::optimised_ir_alignment_off() {
  exposure_offset_ = 86'000;
  WriteAlignment(*camera_, kStrobeShift, 0);
  WriteAlignment(*camera_, kPulseDelay, 0);
}

/// The strobe is shifted by whole steps to where the frame leaves 211.5 us for it, the pulse comes 159.375 us
/// later.
void SorrelCaptureDevice::optimised_ir_alignment_on() {
  // Nanoseconds.
  constexpr double kCycle = 12.5;
  constexpr int64_t kHeadroom = 211'500;
  constexpr int64_t kStrobeStep = 23'500;
  constexpr double kDelay = 159'375;
  constexpr double kDelayStep = 62.5;

  exposure_offset_ = -16'500;
  const auto cycles = read_number(camwright::CAP_PROP_OVT_FRAME_DURATION_CYCLES);
  if (!cycles)
    throw std::runtime_error("Call to camwright to get CAP_PROP_OVT_FRAME_DURATION_CYCLES failed.");
  const auto period = ToInteger<int64_t>(*cycles * kCycle);
  VESK_LOG_DEBUG(console, "current_sorrel_frame_duration_cycles: {}", *cycles);
  VESK_LOG_DEBUG(console, "current_sorrel_frame_period_ns: {}", period);
  if (period < kHeadroom) throw std::runtime_error(fmt::format("No frame takes {} cycles.", *cycles));

  WriteAlignment(*camera_, kPulseDelay, kDelay / kDelayStep);
  CheckAlignment(*camera_, kPulseDelay);
  WriteAlignment(*camera_, kStrobeShift, static_cast<double>((period - kHeadroom) / kStrobeStep));
  CheckAlignment(*camera_, kStrobeShift);
}

bool SorrelCaptureDevice::adjust_brightness(float delta) {
  constexpr float kNoticeable = 0.01F;
  constexpr uint64_t kExposureStep = 23'000;
  if (!is_open()) return false;
  if (std::abs(delta) < kNoticeable) return true;

  const float width = (delta + 1) * static_cast<float>(led_pulse_width_);
  const auto longest = static_cast<float>(max_led_pulse_width_);
  set_led_pulse_width(static_cast<uint64_t>(std::max(0.0F, std::min(longest, width))));
  return set_exposure((led_pulse_width_ + kExposureStep - 1) / kExposureStep * kExposureStep, false);
}

void SorrelCaptureDevice::reset_exposure() {
  if (use_current_sorrel_settings_) return;
  VESK_LOG_INFO(console, "Reset capture device exposure");
  set_led_pulse_width(max_led_pulse_width_);
  set_exposure(max_led_pulse_width_, false);
}

bool SorrelCaptureDevice::OpenImu() {
  constexpr int64_t kHasImu = 8;
  if (!is_open()) throw std::runtime_error("Capture device not opened (imu).");
  if (imu_enabled_) return true;
  const auto capabilities = read_number(camwright::CAP_PROP_IMU_CAPABILITIES);
  if (!capabilities || !(ToInteger<int64_t>(*capabilities) & kHasImu)) return false;
  imu_enabled_ = write_number(camwright::CAP_PROP_IMU, 1);
  return imu_enabled_;
}

SelectionAttributes SorrelCaptureDevice::get_selection_attributes() {
  SelectionAttributes attributes = OV580CaptureDevice::get_selection_attributes();
  if (use_current_sorrel_settings_)
    attributes.frameSubtraction.value = Config::Get().getOptional<bool>(settings::kFrameSubtraction.key);
  return attributes;
}

bool SorrelCaptureDevice::applySelectionAttributes(const SelectionAttributes& attributes) {
  SelectionAttributes wanted = attributes;
  if (use_current_sorrel_settings_) {
    if (wanted.framerate.value == get_fps()) wanted.framerate.value.reset();
    std::optional<bool>& subtraction = wanted.frameSubtraction.value;
    if (!subtraction && subtracts_frames_) subtraction = false;  // who has asked for it is gone
    subtracts_frames_ = subtraction == true;
  }
  return OV580CaptureDevice::applySelectionAttributes(wanted);
}

}  // namespace vesk::uvc
