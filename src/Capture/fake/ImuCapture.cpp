/*
 * Reads motion samples from CSV and their calibration from JSON, then hands the samples out in
 * file order, each with the time to wait before it. All loading happens in the constructor, where
 * a failure of one file is logged and leaves the other usable. After that, taking a sample only
 * moves an index through memory.
 */
#include "Capture/fake/ImuCapture.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <istream>
#include <string>
#include <string_view>

#include "log/Log.h"
#include "platform/Memory.h"
#include "utility/Json.h"

namespace vesk::fake {
namespace {

// Cuts at every comma and keeps empty fields: "1,,2" gives "1", "" and "2". The fields point into
// the line, so they must be used before its buffer takes the next one.
std::vector<std::string_view> split(std::string_view line) {
  std::vector<std::string_view> fields;
  for (size_t comma = 0; (comma = line.find(',')) != line.npos; line.remove_prefix(comma + 1))
    fields.push_back(line.substr(0, comma));
  fields.push_back(line);
  return fields;
}

/// Reads the number that a field begins with.
template <typename T>
bool parse(std::string_view field, T& number) {
  // In a blank field nothing is found and the position is npos; the minimum turns that into the
  // field's size, which leaves it empty and makes the parsing fail.
  field.remove_prefix(std::min(field.find_first_not_of(" \t"), field.size()));
  // std::from_chars accepts a minus sign but no plus.
  if (field.substr(0, 1) == "+") field.remove_prefix(1);
  return std::from_chars(field.data(), field.data() + field.size(), number).ec == std::errc();
}

/// Host time, device time, accelerometer, gyroscope, temperature and perhaps one more field, which is
/// ignored.
std::optional<ImuSample> parse_imu_line(std::string_view line) {
  const std::vector<std::string_view> fields = split(line);
  if (fields.size() != 9 && fields.size() != 10) return std::nullopt;

  ImuSample sample;
  bool valid = parse(fields[0], sample.host_time) && parse(fields[1], sample.device_time) &&
               parse(fields[8], sample.temperature);
  // Accelerometer axes are fields 2 to 4, gyroscope axes fields 5 to 7.
  for (int axis = 0; axis < 3; ++axis) {
    valid = valid && parse(fields[2 + axis], sample.accelerometer[axis]) &&
            parse(fields[5 + axis], sample.gyroscope[axis]);
  }
  return valid ? std::optional(sample) : std::nullopt;
}

std::vector<ImuSample> load_imu_samples(std::istream& file) {
  constexpr uint64_t kLongest = 4'000'000;  // an hour's, for which no memory could hold the images
  // An eighth of the free memory at most. The limit counts lines, including those that give no
  // sample.
  const uint64_t most_lines = std::min(kLongest, platform::AvailableMemory() / 8 / sizeof(ImuSample));
  std::vector<ImuSample> samples;
  std::array<char, 4096> line;
  file.getline(line.data(), line.size());  // the names of the columns
  for (uint64_t lines = 0; file.getline(line.data(), line.size()); ++lines) {
    if (lines == most_lines) throw std::runtime_error("There are too many samples to be held in memory");
    if (const auto sample = parse_imu_line(line.data())) samples.push_back(*sample);
  }
  // getline also fails, without reaching the end, on a line that doesn't fit the buffer. Throwing
  // here drops the samples read so far, rather than passing off part of a file as the whole.
  if (!file.eof()) throw std::runtime_error("A line is too long");
  return samples;
}

/// Throws unless the file holds twelve numbers for this sensor.
std::array<float, 12> read_sensor_calibration(const Value& file, const char* sensor) {
  const Value::Array numbers = file.get(sensor).getArray("0", {});
  std::array<float, 12> calibration;
  // Must come before the copy, which has room for exactly twelve. A missing list counts as empty
  // and ends here too.
  if (numbers.size() != calibration.size()) throw std::runtime_error("No calibration of the motion sensors");
  std::transform(numbers.begin(), numbers.end(), calibration.begin(),
                 [](const Value& number) { return number.as<float>(); });
  return calibration;
}

ImuCalibration load_imu_calibration(std::istream& file) {
  const Value content = ReadValue(file);
  return {read_sensor_calibration(content, "accelerometer"), read_sensor_calibration(content, "gyroscope")};
}

/// What `load` makes of a file; nothing when there is none or it can't be read.
template <typename Load>
auto try_load(const std::optional<std::string>& path, ResourceLocation location, Load load)
    -> std::optional<decltype(load(std::declval<std::istream&>()))> {
  if (!path) return std::nullopt;
  try {
    return load(*ResourceManager::Get().OpenStream(*path, location));
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "Can't use {}: {}", *path, error.what());
    return std::nullopt;
  }
}

}  // namespace

ImuCapture::ImuCapture(const FakeDeviceSettings& settings) : looping_(settings.looping) {
  if (!settings.load_imu) return;
  calibration_ = try_load(settings.imu_calibration, settings.location, load_imu_calibration);
  if (auto samples = try_load(settings.imu, settings.location, load_imu_samples)) samples_ = *samples;

  VESK_LOG_INFO(console, "IMU Enabled");
  VESK_LOG_INFO(console, "Loaded IMU file with {} samples", samples_.size());
  VESK_LOG_INFO(console, "IMU calibration loaded: {}", calibration_.has_value());
}

std::optional<ImuCapture::Delivery> ImuCapture::next_sample() {
  if (next_ == samples_.size() && looping_) next_ = 0;
  // Still true after the wrap when there are no samples, so even a looping playback never indexes
  // an empty list.
  if (next_ == samples_.size()) return std::nullopt;

  Delivery delivery{samples_[next_]};
  if (next_ > 0) {
    const auto device_time = [this](size_t i) { return static_cast<double>(samples_[i].device_time); };
    // Subtracted as doubles, so that a clock running backwards gives a negative number and not a
    // huge unsigned one: 5000 followed by 4000 gives -1000, which is clamped to 0. The upper bound
    // is one second.
    const double interval = device_time(next_) - device_time(next_ - 1);
    // A damaged time stamp may stand for ages.
    delivery.interval = std::chrono::duration<double, std::micro>(std::clamp(interval, 0.0, 1e6));
  }
  ++next_;
  return delivery;
}

}  // namespace vesk::fake
