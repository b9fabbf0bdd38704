#include "Capture/camwright/SimulatedDevice.h"

#include <cmath>

namespace camwright::simulation {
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
