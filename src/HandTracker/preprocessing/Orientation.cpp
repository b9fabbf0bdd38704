#include "HandTracker/preprocessing/Orientation.h"

#include <algorithm>

namespace vesk {

void Reorient::apply(ImageFrame& frame) { std::reverse(frame.begin(), frame.end()); }

void ImageSwap::apply(ImageFrame& frame) {
  const int rows = frame.height() / 2;
  cv::Mat upper = frame.matrix.rowRange(0, rows);
  cv::Mat lower = frame.matrix.rowRange(frame.height() - rows, frame.height());
  upper.copyTo(scratch_);
  lower.copyTo(upper);
  scratch_.copyTo(lower);
}

}  // namespace vesk
