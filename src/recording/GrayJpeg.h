#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

/// Grey pictures of 8 bits a pixel as JPEG. Any thread may call.
namespace qm {

/// Throws when no picture can have this size.
std::vector<uint8_t> CompressGrayJpeg(const uint8_t* pixels, uint32_t width, uint32_t height);

/// Fills the image. False when the picture, a row of bytes, is damaged or has another size.
bool DecompressGrayJpeg(const cv::Mat& jpeg, cv::Mat& image);

}  // namespace qm
