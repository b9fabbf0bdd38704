// The motion sensors of the cameras on an OV580 bridge.
#include <algorithm>
#include <cstring>

#include "Capture/uvc/OV580CaptureDevice.h"
#include "Metrics/Clock.h"
#include "log/Log.h"
#include "utility/Value.h"

namespace vesk::uvc {
namespace {

constexpr std::array kSensors{"accelerometer", "gyroscope"};
constexpr size_t kNumbers = std::tuple_size_v<decltype(ImuCalibration::accelerometer)>;

/// A piece of the calibration's JSON text, as the camera sends it.
struct Packet {
  static constexpr size_t kMaxCount = 18;

  uint16_t length = 0;
  uint8_t count = 0;  ///< of all packets
  uint8_t unused = 0;
  std::array<char, 152> payload{};
};
static_assert(sizeof(Packet) == 156);

/// A reading as the camera sends it.
struct Reading {
  std::array<int16_t, 3> accelerometer{};
  std::array<int16_t, 3> gyroscope{};
  int16_t temperature = 0;
  int16_t unused = 0;
  int64_t time = 0;
};
static_assert(sizeof(Reading) == 24);

Eigen::Vector3f Scale(const std::array<int16_t, 3>& counts, float unit) {
  return Eigen::Vector3f(counts[0], counts[1], counts[2]) * unit;
}

/// What keeps the JSON from being a calibration, line by line.
std::string FindErrors(const Value& json) {
  std::string errors;
  for (const char* sensor : kSensors)
    if (!json.contains(sensor)) errors += fmt::format("Missing \"{}\" field.\n", sensor);
  if (!errors.empty()) return errors;

  for (const char* sensor : kSensors)
    if (!json.get(sensor).contains("0"))
      errors += fmt::format("Missing \"0\" within \"{}\" field.\n", sensor);
  if (!errors.empty()) return errors;

  for (const char* sensor : kSensors) {
    const Value numbers = json.get(sensor).get("0");
    const size_t size = numbers.is<Value::Array>() ? numbers.size() : 0;
    if (size != kNumbers) {
      errors +=
          fmt::format("Wrong size for {} calibration, expected size {} got {}\n", sensor, kNumbers, size);
    }
  }
  return errors;
}

std::array<float, kNumbers> ReadNumbers(const Value& json, const char* sensor) {
  const Value values = json.get(sensor).get("0");
  std::array<float, kNumbers> numbers{};
  for (size_t i = 0; i < kNumbers; ++i) numbers[i] = values[i].as<float>();
  return numbers;
}

/// The text that a camera sends in packets. Empty when one of them is corrupt or the first doesn't come.
std::optional<std::string> FetchCalibrationText(camwright::VideoCapture& camera) {
  std::string text;
  Packet packet;
  const auto fetch = [&] { return camera.get(camwright::CAP_PROP_IMU_CALIBRATION, &packet, sizeof packet); };
  if (!fetch()) {
    VESK_LOG_WARN(console, "Failed to fetch IMU calibration packet");
    return std::nullopt;
  }
  const int count = packet.count;
  for (int i = 0; i < count; ++i) {
    if (i > 0 && !fetch()) break;
    if (packet.length > packet.payload.size()) {
      VESK_LOG_WARN(
          console,
          "Corrupt packet size received when fetching IMU Calibration, expected packet of size <={} "
          "but got {}",
          packet.payload.size(), packet.length);
      return std::nullopt;
    }
    if (packet.count > Packet::kMaxCount) {
      VESK_LOG_WARN(
          console,
          "Corrupt packet count received when fetching IMU Calibration, expected count <={} but got {}",
          Packet::kMaxCount, packet.count);
      return std::nullopt;
    }
    text.append(packet.payload.data(), packet.length);
  }
  return text.substr(0, text.find('\0'));
}

}  // namespace

std::optional<ImuCalibration> OV580CaptureDevice::GetImuCalibration() {
  if (!is_open()) return std::nullopt;
  if (!imu_enabled_) {
    VESK_LOG_INFO(console, "IMU functionality not enabled: did you forget to call CaptureDevice::OpenImu?");
    return std::nullopt;
  }
  const std::optional<std::string> text = FetchCalibrationText(*camera_);
  if (!text) return std::nullopt;

  const Value json = Value::parse(*text);
  const std::string errors = json.isNull() ? "" : FindErrors(json);
  if (json.isNull()) {
    VESK_LOG_WARN(console, "Successfully received calibration from device but it failed to parse to JSON.");
  } else if (!errors.empty()) {
    VESK_LOG_WARN(console, "Error in parsing IMU calibration:\n{}", errors);
  }
  VESK_LOG_WARN(console, "Full IMU calibration:\n{}", *text);
  if (json.isNull() || !errors.empty()) return std::nullopt;
  return ImuCalibration{ReadNumbers(json, kSensors[0]), ReadNumbers(json, kSensors[1])};
}

std::optional<ImuSample> OV580CaptureDevice::get_imu_sample() {
  Reading reading;
  if (!camera_->get(camwright::CAP_PROP_IMU, &reading, sizeof reading)) return std::nullopt;
  ImuSample sample;
  sample.host_time = GetNowMicroseconds();
  sample.device_time = reading.time;
  sample.accelerometer = Scale(reading.accelerometer, 0.0023942F);
  sample.gyroscope = Scale(reading.gyroscope, 0.0010642F);
  sample.temperature = static_cast<float>(reading.temperature) / 326.8F + 25;
  return sample;
}

}  // namespace vesk::uvc
