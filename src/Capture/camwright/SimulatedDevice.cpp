#include "Capture/camwright/SimulatedDevice.h"

#include <cmath>

#include "Calibration/KbRad4.h"

namespace camwright::simulation {
namespace {

// Both kinds of record describe the same lens: a ray at angle theta meets the image theta * focal length from
// its centre, and the image reaches this angle to the sides.
constexpr float kHalfView = 1.3f;
constexpr float kBaseline = 0.064f;  // metres

vesk::SerializedCalibration makeRadialRecord(cv::Size image_size) {
  qm::KbRad4Camera left;
  left.intrinsics.fx = left.intrinsics.fy = image_size.width / 2 / kHalfView;
  left.intrinsics.cx = (image_size.width - 1) / 2.0f;
  left.intrinsics.cy = (image_size.height - 1) / 2.0f;
  auto right = left;
  right.translation = {-kBaseline, 0, 0};
  return qm::KbRad4({left, right}).Serialize();
}

vesk::SerializedCalibration makeLegacyRecord(int version, float half_width) {
  vesk::CameraCalibration camera;
  camera.intrinsics.f = camera.extrinsics.f = half_width / kHalfView;
  // tan(theta) / theta as a quotient of polynomials in theta^2
  camera.intrinsics.radial = {-17325 / 135135.f, 378 / 135135.f,  -1 / 135135.f,
                              -62370 / 135135.f, 3150 / 135135.f, -28 / 135135.f};
  vesk::SerializedCalibration record;
  record.version = static_cast<uint8_t>(version);
  record.baseline = kBaseline * 1000;
  record.cameras = {camera, camera};
  writeCalibrationChecksum(record);
  return record;
}

}  // namespace

std::vector<uint8_t> MakeCalibrationRecord(int version, cv::Size image_size, float half_width) {
  const auto record = version == 3 ? makeRadialRecord(image_size) : makeLegacyRecord(version, half_width);
  std::vector<uint8_t> bytes(sizeof record);
  store(bytes, 0, record);
  return bytes;
}

Device::Clock::time_point Device::ready(const Access&, Clock::time_point now) const { return now; }

StreamFormat::StreamFormat(cv::Size usb_size, double fps, double max_fps)
    : usb_size_(usb_size),
      period_(std::llround(1e9 / fps)),
      // Callers cut the period down to units of 100 ns.
      shortest_period_(std::llround(1e9 / max_fps) - 100) {}

bool StreamFormat::write(const Access& access) {
  const double value = access.value();
  switch (access.number) {
    case CAP_PROP_FRAME_WIDTH:
      if (!isWhole(value / 2, 1, 2048)) return false;
      usb_size_.width = static_cast<int>(value);
      return true;
    case CAP_PROP_FRAME_HEIGHT:
      if (!isWhole(value, 1, 2048)) return false;
      usb_size_.height = static_cast<int>(value);
      return true;
    case CAP_PROP_FPS:
      return value >= 1 && set_period(std::chrono::nanoseconds(std::llround(1e9 / value)));
    default:
      return false;
  }
}

bool StreamFormat::read(Access& access) const {
  switch (access.number) {
    case CAP_PROP_FRAME_WIDTH:
      return answer(access, image_size().width);
    case CAP_PROP_FRAME_HEIGHT:
      return answer(access, 2 * image_size().height);
    case CAP_PROP_FPS:
      return answer(access, 1e9 / static_cast<double>(period_.count()));
    default:
      return false;
  }
}

bool StreamFormat::set_period(std::chrono::nanoseconds period) {
  if (period < shortest_period_) return false;
  period_ = period;
  return true;
}

bool isWhole(double value, double lowest, double highest) {
  return value >= lowest && value <= highest && value == std::floor(value);
}

bool answer(Access& access, std::vector<uint8_t> bytes) {
  if (access.data.size() != bytes.size()) return false;
  access.data = std::move(bytes);
  return true;
}

bool answer(Access& access, double value) {
  std::vector<uint8_t> bytes(sizeof value);
  store(bytes, 0, value);
  return answer(access, std::move(bytes));
}

}  // namespace camwright::simulation
