/*
 * Blacks out or greys the borders of the stacked camera images. `setMask` does the costly part
 * once, drawing a mask and, if wanted, a grey fill as large as the whole frame; `apply` then needs
 * only bitwise operations on each frame.
 */
#include "HandTracker/preprocessing/ImageMask.h"

#include <algorithm>
#include <cmath>
#include <opencv2/core.hpp>

namespace vesk {
namespace {

/// The first of `count` rows or columns behind this fraction of them.
int firstBehind(float fraction, int count) {
  return static_cast<int>(std::ceil(fraction * static_cast<float>(count)));
}

/// The rows or columns that stay between two borders. A fraction that is no number masks nothing.
cv::Range between(float first_border, float last_border, int count) {
  const auto limited = [](float fraction) { return std::min(std::max(0.0f, fraction), 1.0f); };
  // Borders of 0.25 on both sides of 10 rows give 3 and 8, so rows 3 to 7 stay. Where the borders
  // overlap, the outer `max` makes the range empty instead of reversed.
  const int start = firstBehind(limited(first_border), count);
  return {start, std::max(start, firstBehind(1 - limited(last_border), count))};
}

/// Turns a square image like those of the camera.
void turnTile(cv::Mat tile, int camera_rotation) {
  if (tile.rows != tile.cols) return;
  // Cloned because source and target are the same pixels. A square keeps its size when turned, so
  // the result lands in the tile's place in the mask.
  if (camera_rotation == 1) cv::rotate(tile.clone(), tile, cv::ROTATE_90_COUNTERCLOCKWISE);
  if (camera_rotation == 2) cv::rotate(tile.clone(), tile, cv::ROTATE_90_CLOCKWISE);
}

}  // namespace

ImageMask::ImageMask(cv::Size image_size, int image_count)
    : IPreProcessingOperation(true), image_size_(image_size), image_count_(image_count) {}

void ImageMask::setMask(const MaskConfig& mask, const std::shared_ptr<const Calibration>& calibration) {
  mask_.release();
  grey_fill_.release();
  if (mask.lower_fraction == 0 && mask.upper_fraction == 0 && mask.left_fraction == 0 &&
      mask.right_fraction == 0)
    return;

  mask_ = cv::Mat::zeros(image_count_ * image_size_.height, image_size_.width, CV_8U);
  for (int i = 0; i < image_count_; ++i) {
    cv::Mat tile = mask_.rowRange(i * image_size_.height, (i + 1) * image_size_.height);
    tile(between(mask.upper_fraction, mask.lower_fraction, tile.rows),
         between(mask.left_fraction, mask.right_fraction, tile.cols))
        .setTo(255);
    if (calibration) turnTile(tile, calibration->get_camera_rotation(i));
  }
  if (mask.grey_level == 0) return;
  grey_fill_ = cv::Mat(mask_.size(), CV_8U, cv::Scalar(mask.grey_level));
  // Leaves grey only where the mask is 0. At level 128 a border pixel of 200 becomes 0, then 128;
  // inside, 200 stays 200.
  grey_fill_.setTo(0, mask_);
}

void ImageMask::apply(ImageFrame& frame) {
  if (mask_.empty()) return;
  cv::bitwise_and(frame.matrix, mask_, frame.matrix);
  if (!grey_fill_.empty()) cv::bitwise_or(frame.matrix, grey_fill_, frame.matrix);
}

}  // namespace vesk
