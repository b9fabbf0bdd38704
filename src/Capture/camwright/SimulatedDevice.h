#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Capture/camwright/Simulation.h"

namespace camwright::simulation {

/// How a camera takes its next picture.
struct Exposure {
  cv::Size size;                  // of one camera's image
  std::array<double, 2> light{};  // for each camera, 1 at the exposure it starts with
  std::vector<uint8_t> metadata;  // written over the start of the upper image's last row
};

/// The inside of a camera model: what it takes, what it answers and how it exposes. `Camera` adds cable,
/// clock and stream, and calls it under a lock.
class Device {
 public:
  using Clock = std::chrono::steady_clock;
  enum class Reply { Refused, Accepted, Restarts };

  virtual ~Device() = default;

  virtual Reply write(const Access& access) = 0;
  /// Answers in `access.data`, which has the length that the caller asked for. Texts and records set their
  /// own.
  virtual bool read(Access& access) = 0;
  /// When the answer to a read will be there.
  virtual Clock::time_point ready(const Access& access, Clock::time_point now) const;

  virtual Clock::duration frame_period() const = 0;
  /// Empty while the camera doesn't stream.
  virtual std::optional<Exposure> expose(uint64_t frame_number) const = 0;

  /// Loses power and starts again, with the firmware that it was sent if that is sound.
  virtual void restart() = 0;
  virtual std::string firmware() const = 0;
  virtual std::vector<uint8_t> flash() const = 0;
};

std::unique_ptr<Device> MakeKvn(const Settings& settings);
std::unique_ptr<Device> MakeOv580(const Settings& settings);

/// Size and pace of the stream, which all models share.
class StreamFormat {
 public:
  /// `usb_size` is the frame on the cable, images side by side.
  StreamFormat(cv::Size usb_size, double fps, double max_fps);

  /// Properties 3, 4 and 5.
  bool write(const Access& access);
  bool read(Access& access) const;
  bool set_period(std::chrono::nanoseconds period);

  cv::Size image_size() const { return {usb_size_.width / 2, usb_size_.height}; }
  std::chrono::nanoseconds period() const { return period_; }

 private:
  cv::Size usb_size_;
  std::chrono::nanoseconds period_;
  std::chrono::nanoseconds shortest_period_;
};

/// The calibration record of a camera with images of this size. The legacy versions calibrate a pixel plane
/// that reaches `half_width` from the centre to the sides.
std::vector<uint8_t> MakeCalibrationRecord(int version, cv::Size image_size, float half_width);

/// A whole number within bounds.
bool isWhole(double value, double lowest, double highest);

/// The value at this place; the caller has checked the length.
template <typename T>
T load(const std::vector<uint8_t>& bytes, size_t offset = 0) {
  T value;
  std::memcpy(&value, bytes.data() + offset, sizeof value);
  return value;
}

template <typename T>
void store(std::vector<uint8_t>& bytes, size_t offset, T value) {
  std::memcpy(bytes.data() + offset, &value, sizeof value);
}

/// Answers a read, if the caller asked for exactly as many bytes.
bool answer(Access& access, std::vector<uint8_t> bytes);
bool answer(Access& access, double value);

}  // namespace camwright::simulation
