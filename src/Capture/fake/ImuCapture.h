#pragma once

#include <chrono>
#include <cstddef>
#include <optional>
#include <vector>

#include "Capture/CaptureDevice.h"
#include "Capture/fake/FakeDeviceSettings.h"

namespace vesk::fake {

/// The motion sensors of a recorded camera.
///
/// Reads its files at construction: samples from a CSV file, the calibration from JSON. Files and lines that
/// can't be read are left out. One thread takes the samples; the calibration is for any.
class ImuCapture {
 public:
  explicit ImuCapture(const FakeDeviceSettings& settings);

  struct Delivery {
    ImuSample sample;
    /// Since the sample before it, by the camera's clock; none for the first of the file.
    std::chrono::duration<double> interval{};
  };
  /// Nothing at the end, unless playback loops.
  std::optional<Delivery> next_sample();

  const std::optional<ImuCalibration>& calibration() const { return calibration_; }

 private:
  const bool looping_;
  std::vector<ImuSample> samples_;
  std::optional<ImuCalibration> calibration_;
  size_t next_ = 0;
};

}  // namespace vesk::fake
