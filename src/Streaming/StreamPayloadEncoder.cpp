/*
 * Packs images, patches and hand values into byte strings, each with a kind byte, its sizes and
 * then the data. `append` writes the 32-bit numbers; floats go through it after their bits have
 * been copied into an integer. Patch values alone are rescaled to bytes.
 */
#include "Streaming/StreamPayloadEncoder.h"

#include <algorithm>
#include <cstring>

namespace vesk {
namespace {

enum Kind : char { kImage = 1, kPatch = 2, kHandPose = 3 };

void append(std::string& payload, uint32_t number) {
  // The number 320 becomes the bytes 0, 0, 1, 64.
  for (int shift = 24; shift >= 0; shift -= 8) payload += static_cast<char>(number >> shift);
}

}  // namespace

std::string StreamPayloadEncoder::image(const cv::Mat& image) {
  std::string payload;
  payload.reserve(9 + image.total());
  payload += kImage;
  append(payload, image.cols);
  append(payload, image.rows);
  // A view into a larger image has gaps between its rows, which must not be copied.
  if (image.isContinuous()) {
    payload.append(image.ptr<char>(), image.total());
  } else {
    for (int row = 0; row < image.rows; ++row) payload.append(image.ptr<char>(row), image.cols);
  }
  return payload;
}

std::string StreamPayloadEncoder::patch(uint32_t a, uint32_t b, uint32_t c, const float* values,
                                        uint8_t tag) {
  const size_t count = size_t{a} * b * c;
  const auto [smallest, largest] = std::minmax_element(values, values + count);
  // Without values both iterators are the end and must not be dereferenced.
  const float step = count == 0 ? 0 : (*largest - *smallest) / 255;

  std::string payload;
  payload.reserve(14 + count);
  payload += kPatch;
  payload += static_cast<char>(tag);
  for (const uint32_t size : {a, b, c}) append(payload, size);
  for (size_t i = 0; i < c; ++i) {
    for (size_t j = 0; j < a; ++j) {
      for (size_t k = 0; k < b; ++k) {
        // For values from -1 to 1 the step is 2/255, so 0 has level 127.5 and is cut to 127. Equal
        // values give 0/0, a NaN, which fails the comparison below and becomes 0.
        const float level = (values[(k * a + j) * c + i] - *smallest) / step;
        payload +=
            static_cast<char>(level > 0 ? static_cast<uint8_t>(std::min(level, 255.0f)) : 0);  // or NaN
      }
    }
  }
  return payload;
}

std::string StreamPayloadEncoder::handPose(const float* values, size_t count) {
  std::string payload;
  payload.reserve(5 + 4 * count);
  payload += kHandPose;
  append(payload, static_cast<uint32_t>(count));
  for (size_t i = 0; i < count; ++i) {
    uint32_t bits;
    std::memcpy(&bits, &values[i], sizeof bits);
    append(payload, bits);
  }
  return payload;
}

}  // namespace vesk
