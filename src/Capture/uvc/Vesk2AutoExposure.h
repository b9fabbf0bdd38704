#pragma once

#include <array>
#include <cstdint>
#include <opencv2/core/mat.hpp>
#include <optional>

namespace vesk::uvc {

/// Keeps the pictures of a camera without LEDs of its own evenly bright.
///
/// A camera owns one while its firmware needs it and calls it from `read`, on one thread. It looks at every
/// sixth frame and moves along a ladder of exposures and gains, each rung a little brighter than the last.
class Vesk2AutoExposure {
 public:
  struct Settings {
    uint8_t darkest = 38;  ///< mean brightness that needs no change, from here
    uint8_t brightest = 42;
    /// Measure brightness as people see it and not as the sensor does.
    bool response_curve = true;
    uint8_t step = 4;  ///< take every nth pixel of every nth row, at least 1
    bool first_image_only = true;
  };

  struct Adjustment {
    uint64_t exposure = 0;  ///< nanoseconds
    uint8_t fine_gain = 0;  ///< sixteenths
  };

  explicit Vesk2AutoExposure(const Settings& settings);

  /// Takes the frame as the camera delivered it. Empty when nothing has to change.
  std::optional<Adjustment> update(const cv::Mat& frame);

 private:
  int mean_brightness(const cv::Mat& frame) const;

  const Settings settings_;
  std::array<uint8_t, 256> brightness_{};  ///< of each pixel value
  int rung_ = 160;
  int skipped_frames_ = 0;
};

}  // namespace vesk::uvc
