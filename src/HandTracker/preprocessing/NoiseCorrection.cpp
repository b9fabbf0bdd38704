#include "HandTracker/preprocessing/NoiseCorrection.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace vesk {
namespace {

/// Large changes pass at once, medium ones half-way, small ones not at all.
inline uint8_t settle(uint8_t previous, uint8_t current) {
  constexpr uint8_t kLarge = 8;
  constexpr uint8_t kMedium = 4;
  const uint8_t change = std::max(previous, current) - std::min(previous, current);
  const uint8_t half_way = (previous + current + 1) / 2;
  return change > kLarge ? current : change > kMedium ? half_way : previous;
}

void settle(uint8_t* __restrict previous, uint8_t* __restrict current, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    const uint8_t settled = settle(previous[i], current[i]);
    previous[i] = current[i] = settled;
  }
}

}  // namespace

void NoiseCorrection::apply(ImageFrame& frame) {
  constexpr size_t kBlock = 16;  // a fixed number of pixels lets the compiler use vector instructions
  if (previous_.size() != frame.matrix.size()) previous_ = cv::Mat::zeros(frame.matrix.size(), CV_8U);

  uint8_t* previous = previous_.data;
  uint8_t* current = frame.begin();
  size_t left = frame.matrix.total();
  for (; left >= kBlock; left -= kBlock, previous += kBlock, current += kBlock)
    settle(previous, current, kBlock);
  settle(previous, current, left);
}

}  // namespace vesk
