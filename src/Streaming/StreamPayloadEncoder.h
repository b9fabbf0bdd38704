#pragma once

#include <cstddef>
#include <cstdint>
#include <opencv2/core/mat.hpp>
#include <string>

namespace vesk {

/// Builds the binary messages of the control channel. Each begins with a byte for its kind; integers and
/// floats are 32 bits wide, most significant byte first.
struct StreamPayloadEncoder {
  /// 1, width, height, then the pixels of an 8-bit image of one channel, row by row.
  static std::string image(const cv::Mat& image);

  /// 2, tag, a, b, c, then one byte for each of the a x b x c values, from 0 for the smallest to 255 for the
  /// largest. The value at (k * a + j) * c + i comes at (i * a + j) * b + k.
  static std::string patch(uint32_t a, uint32_t b, uint32_t c, const float* values, uint8_t tag);

  /// 3, count, then the values.
  static std::string handPose(const float* values, size_t count);
};

}  // namespace vesk
