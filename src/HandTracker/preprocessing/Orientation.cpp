#include "HandTracker/preprocessing/Orientation.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace vesk {

/// From both ends, eight pixels at a time: one by one takes eight times as long.
void Reorient::apply(ImageFrame& frame) {
  uint8_t* first = frame.begin();
  uint8_t* last = frame.end();
  for (; last - first >= 16; first += 8, last -= 8) {
    uint64_t front = 0, back = 0;
    std::memcpy(&front, first, 8);
    std::memcpy(&back, last - 8, 8);
    front = __builtin_bswap64(front);
    back = __builtin_bswap64(back);
    std::memcpy(first, &back, 8);
    std::memcpy(last - 8, &front, 8);
  }
  std::reverse(first, last);
}

void ImageSwap::apply(ImageFrame& frame) {
  const int rows = frame.height() / 2;
  cv::Mat upper = frame.matrix.rowRange(0, rows);
  cv::Mat lower = frame.matrix.rowRange(frame.height() - rows, frame.height());
  upper.copyTo(scratch_);
  lower.copyTo(upper);
  scratch_.copyTo(lower);
}

}  // namespace vesk
