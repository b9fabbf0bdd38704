#pragma once

#include <cstdint>
#include <opencv2/core.hpp>
#include <vector>

/// Grey pictures of 8 bits a pixel as JPEG. Any thread may call; failures throw.
namespace qm {

std::vector<uint8_t> CompressGrayJpeg(const uint8_t* pixels, uint32_t width, uint32_t height);

/// Fills the image. Throws when the picture is damaged or has another size.
void DecompressGrayJpeg(const std::vector<uint8_t>& jpeg, cv::Mat& image);

}  // namespace qm
