#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <utility>

namespace vesk::tracking_runner {

/// A setting on its way to the device. A newer value replaces one that hasn't been taken yet.
template <typename T>
class Pending {
 public:
  void set(T value) {
    const std::lock_guard lock(mutex_);
    value_ = value;
  }
  std::optional<T> take() {
    const std::lock_guard lock(mutex_);
    return std::exchange(value_, std::nullopt);
  }

 private:
  std::mutex mutex_;
  std::optional<T> value_;
};

struct Exposure {
  uint64_t value = 0;
  bool force = false;
};

/// The settings of a device, which takes its time to answer. Any thread asks for new values and reads the
/// present ones here; the auxiliary thread alone talks to the device.
struct DeviceSettings {
  Pending<Exposure> wanted_exposure;
  Pending<int32_t> wanted_gain;
  Pending<uint64_t> wanted_led_pulse_width;
  Pending<double> wanted_frame_rate;
  /// By what share the images are to become brighter.
  Pending<float> wanted_brightness_step;

  // As last seen at the device.
  std::atomic<uint64_t> exposure = 0;
  std::atomic<int32_t> gain = 0;
  std::atomic<uint64_t> led_pulse_width = 0;
  std::atomic<double> frame_rate = 0;
};

}  // namespace vesk::tracking_runner
