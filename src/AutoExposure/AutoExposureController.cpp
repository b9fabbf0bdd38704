/*
 * Measures how bright a camera's image and the hands in it are, as levels from 0 to 255, and tells
 * a callback by what share the brightness should change. `update` takes one level from a histogram
 * of the visible pixels, raises it to that of the brightest hand patch, and hands it to
 * `exposureStep`, which compares it with the goal. Both sides of that comparison go through the
 * camera's gamma curve.
 */
#include "AutoExposure/AutoExposureController.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

#include "log/Log.h"

namespace vesk {
namespace {

constexpr int kWhite = 255;

float readShare(const Value& settings, const char* key, float fallback) {
  const float share = settings.getOr(key, fallback);
  // The order of the arguments matters: with 0 first, std::max turns a NaN into 0, where
  // std::clamp would let it through.
  return std::min(std::max(0.0f, share), 1.0f);
}

/// How many pixels have each level.
using Histogram = std::array<int, kWhite + 1>;

/// Of a sixteenth of the pixels that are visible: where `mask` isn't 0, or all without one.
Histogram countLevels(const cv::Mat& image, const cv::Mat& mask) {
  constexpr int kStep = 4;
  Histogram histogram{};
  for (int row = 0; row < image.rows; row += kStep) {
    // Takes one byte per pixel, and a mask at least as large as the image.
    const uint8_t* const pixels = image.ptr(row);
    if (mask.empty()) {
      for (int column = 0; column < image.cols; column += kStep) ++histogram[pixels[column]];
    } else {
      const uint8_t* const visible = mask.ptr(row);
      for (int column = 0; column < image.cols; column += kStep)
        if (visible[column]) ++histogram[pixels[column]];
    }
  }
  return histogram;
}

/// The level that the brightest pixels reach.
int imageLevel(const Histogram& histogram, float percentile) {
  const int samples = std::accumulate(histogram.begin(), histogram.end(), 0);
  if (samples == 0) return 1;
  // Counts from white downwards until this many pixels are found. With 1000 samples and a
  // percentile of 0.75 it takes 250: 100 pixels at level 200 and 150 at 180 end the loop with 179,
  // just below the last level counted. The level stays at 1 or more, because `exposureStep`
  // divides by what becomes of it.
  const int brightest = static_cast<int>((1 - percentile) * static_cast<float>(samples));
  int level = kWhite;
  for (int count = 0; count < brightest && level > 1; --level) count += histogram[level];
  return level;
}

int highestLevel(const Histogram& histogram) {
  int level = kWhite;
  while (level > 0 && histogram[level] == 0) --level;
  return level;
}

/// The level that the middle of a patch reaches in one channel.
int channelLevel(const float* data, int rows, int columns, int channels, int channel, float percentile) {
  std::vector<float> values;
  // The middle half each way, where the hand is likeliest: of 96 rows, 24 to 71. Channels lie
  // interleaved.
  for (int row = rows / 4; row < rows / 4 + rows / 2; ++row)
    for (int column = columns / 4; column < columns / 4 + columns / 2; ++column) {
      const float value = data[(row * columns + column) * channels + channel];
      // A NaN has no place in an order and would break std::nth_element.
      if (std::isfinite(value)) values.push_back(value);
    }
  if (values.empty()) return 0;

  // Of 48 x 48 = 2304 values at 0.85, the one with index 1958 when sorted. The minimum below keeps
  // a percentile of 1 inside the list.
  const auto rank = static_cast<size_t>(static_cast<float>(values.size()) * percentile);
  const auto chosen = values.begin() + std::min(rank, values.size() - 1);
  std::nth_element(values.begin(), chosen, values.end());
  // Clamped before the cast, since a float that doesn't fit an int makes the conversion undefined.
  return static_cast<int>(std::clamp(*chosen, 0.0f, float{kWhite}));
}

int patchLevel(const Tensor& patch, float percentile) {
  // Dimension 0 is passed over: only the first item of a batch is read.
  const int rows = patch.dims.at(1), columns = patch.dims.at(2), channels = patch.dims.at(3);
  int level = 0;
  for (int channel = 0; channel < channels; ++channel)
    level = std::max(level, channelLevel(static_cast<const float*>(patch.data), rows, columns, channels,
                                         channel, percentile));
  return level;
}

}  // namespace

// `device` is used at once for the goal and must not be null here, though it is kept weakly
// afterwards.
AutoExposureController::AutoExposureController(const std::shared_ptr<const CaptureDevice>& device,
                                               std::function<void(float)> exposure_step,
                                               const Value& settings, bool is_hmd)
    : device_(device),
      exposure_step_(std::move(exposure_step)),
      run_interval_(settings.getOr("run_interval", int64_t{3})),
      goal_(device->gamma_corrected_intensity(settings.getOr("goal_radiance", 0.8f))),
      patch_percentile_(readShare(settings, "patch_intensity_percentile", 0.85f)),
      image_percentile_(readShare(settings, "image_intensity_percentile", 0.995f)),
      hmd_image_percentile_(readShare(settings, "hmd_image_intensity_percentile", 0.8f)),
      is_hmd_(is_hmd) {}

void AutoExposureController::update(const ImageFrame& frame, const cv::Mat& mask,
                                    const std::vector<Tensor>& patches, int64_t frame_index) const {
  // An interval of 0 means every frame and must not reach the modulo.
  if (run_interval_ != 0 && frame_index % run_interval_ != 0) return;

  const Histogram histogram = countLevels(frame.matrix, mask);
  int brightest = imageLevel(histogram, is_hmd_ ? hmd_image_percentile_ : image_percentile_);
  // The patch of a hand that reaches under the mask shows some of that, too.
  const int limit = mask.empty() ? kWhite : highestLevel(histogram);
  // Patches can only raise the level, so without hands the image alone decides.
  for (const Tensor& patch : patches)
    brightest = std::max(brightest, std::min(limit, patchLevel(patch, patch_percentile_)));
  exposure_step_(exposureStep(brightest));
}

/// sqrt(r) - 1 with r = goal / brightness: half the way there, as factors go. Within a tenth of the goal the
/// exposure stays.
float AutoExposureController::exposureStep(int brightest) const {
  const float r = goal_ / gammaCorrected(static_cast<float>(brightest) / kWhite);
  // For r from about 0.91 to 1.1 the inner value is 1 and the step 0. Outside, the step grows from
  // 0 without a jump: r = 2 gives sqrt(1.82) - 1 = 0.35, and r = 0.5 gives sqrt(0.55) - 1 = -0.26.
  return std::sqrt(std::min(std::max(0.91f * r, 1.0f), 1.1f * r)) - 1;
}

float AutoExposureController::gammaCorrected(float intensity) const {
  if (const auto device = device_.lock()) return device->gamma_corrected_intensity(intensity);
  VESK_LOG_ERROR(console, "Could not get lock on capture device");
  return intensity;
}

}  // namespace vesk
