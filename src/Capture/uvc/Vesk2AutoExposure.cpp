#include "Capture/uvc/Vesk2AutoExposure.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace vesk::uvc {
namespace {

struct Rung {
  uint32_t gain = 0;      // analog gain code
  uint32_t exposure = 0;  // microseconds
};

/// 301 rungs, at least 3 % apart from the 35th on. Exposure rises first; then gain, while exposure stays near
/// 4 ms; then exposure again.
std::vector<Rung> BuildLadder() {
  std::vector<Rung> ladder;
  const auto expose_longer = [&](uint32_t gain, uint32_t exposure, size_t end) {
    for (; ladder.size() < end; exposure = (103 * exposure + 99) / 100) ladder.push_back({gain, exposure});
  };
  // Gain rises evenly from rung to rung, exposure makes up for the rounding.
  const auto amplify = [&](size_t first, double first_gain, size_t last, double last_gain) {
    while (ladder.size() <= last) {
      const double way = static_cast<double>(ladder.size() - first) / static_cast<double>(last - first);
      const auto gain =
          static_cast<uint32_t>(std::lround(first_gain * std::pow(last_gain / first_gain, way)));
      const uint32_t brightness = ladder.back().gain * ladder.back().exposure;
      ladder.push_back({gain, (103 * brightness + 100 * gain - 1) / (100 * gain)});
    }
  };
  expose_longer(54, 1, 182);
  amplify(182, 60, 200, 95);
  ladder.back().exposure = 4105;
  amplify(200, 95, 255, 513);
  amplify(255, 513, 269, 831);
  expose_longer(862, 3615, 301);
  return ladder;
}

const std::vector<Rung>& Ladder() {
  static const std::vector<Rung> ladder = BuildLadder();
  return ladder;
}

uint8_t ResponseCurve(int value) {
  const float relative = static_cast<float>(value) / 255;
  return static_cast<uint8_t>(std::min(relative * relative * 255 + 5, 255.0F));
}

}  // namespace

Vesk2AutoExposure::Vesk2AutoExposure(const Settings& settings) : settings_(settings) {
  for (int value = 0; value < 256; ++value)
    brightness_[value] = settings.response_curve ? ResponseCurve(value) : static_cast<uint8_t>(value);
}

std::optional<Vesk2AutoExposure::Adjustment> Vesk2AutoExposure::update(const cv::Mat& frame) {
  constexpr int kSkippedFrames = 5;  // enough for the last change to show
  constexpr int kMaxStep = 50;
  if (skipped_frames_ < kSkippedFrames) {
    ++skipped_frames_;
    return std::nullopt;
  }
  skipped_frames_ = 0;

  const int mean = mean_brightness(frame);
  int step = 0;
  if (mean < settings_.darkest) step = std::min(settings_.darkest - mean, kMaxStep);
  if (mean > settings_.brightest) step = std::max(settings_.brightest - mean, -kMaxStep);
  if (step == 0) return std::nullopt;

  const std::vector<Rung>& ladder = Ladder();
  rung_ = std::clamp(rung_ + step, 0, static_cast<int>(ladder.size()) - 1);
  const auto [gain, exposure] = ladder[rung_];
  return Adjustment{uint64_t{1000} * exposure, static_cast<uint8_t>(16 * gain / ladder.front().gain)};
}

int Vesk2AutoExposure::mean_brightness(const cv::Mat& frame) const {
  // The largest square in the circle that the lens draws on an image. On USB 2 the images lack every second
  // column.
  const int size = frame.rows / 2;
  const int margin = static_cast<int>((2 - std::sqrt(2.0)) / 4 * size);
  const int left = margin * frame.cols / size;

  int64_t sum = 0;
  int64_t count = 0;
  for (int image = 0; image < (settings_.first_image_only ? 1 : 2); ++image) {
    for (int y = margin; y < size - margin; y += settings_.step) {
      const uint8_t* row = frame.ptr(image * size + y);
      for (int x = left; x < frame.cols - left; x += settings_.step, ++count) sum += brightness_[row[x]];
    }
  }
  return static_cast<int>(sum / count);
}

}  // namespace vesk::uvc
