/*
 * Works out how windows come to lie on an image: how many there are along each side, and how many
 * pixels they need beyond it. Both `border` and `over` check the sweep before they divide by its
 * strides, and treat rows and columns alike.
 */
#include "interpreter/Sweep.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

namespace tflite {
namespace {

/// How many pixels the last window reaches beyond the image.
uint32_t missing(int64_t size, int64_t window, int64_t stride, int64_t dilation) {
  // The start of the last window plus the pixels it spans: for 10 pixels, a window of 3 and
  // strides of 2, that is 8 + 3 = 11, so 1 is missing.
  const int64_t end = (size - 1) / stride * stride + (window - 1) * dilation + 1;
  return static_cast<uint32_t>(std::max<int64_t>(end - size, 0));
}

}  // namespace

void checkPointers(const Shape& result, const Size& window) {
  constexpr double kMostPointers = 1 << 27;
  // The cast comes first, so that no product of ints can overflow.
  if (static_cast<double>(result[1]) * result[2] * window.height * window.width > kMostPointers)
    throw std::runtime_error("its window is too large");
}

Border Sweep::border(const Shape& image) const {
  check();
  if (padding != file::Padding::Same) return {};
  const uint32_t rows = missing(image[1], window.height, stride.height, dilation.height);
  const uint32_t columns = missing(image[2], window.width, stride.width, dilation.width);
  return {rows / 2, columns - columns / 2, rows - rows / 2, columns / 2};
}

void Sweep::check() const {
  for (const Size& size : {window, stride, dilation})
    if (size.height < 1 || size.width < 1) throw std::runtime_error("its window or stride is not positive");
}

Shape Sweep::over(const Shape& image, int channels) const {
  check();
  const int rows = positions(image[1], window.height, stride.height, dilation.height);
  const int columns = positions(image[2], window.width, stride.width, dilation.width);
  const Shape result{image[0], rows, columns, channels};
  checkPointers(result, window);
  return result;
}

int Sweep::positions(int64_t size, int64_t window, int64_t stride, int64_t dilation) const {
  const int64_t covered = (window - 1) * dilation + 1;
  if (covered > std::numeric_limits<int32_t>::max()) throw std::runtime_error("its window is too large");
  // "Same" rounds up, the other padding counts windows that lie inside: 10 pixels, a window of 3
  // and strides of 2 give 11 / 2 = 5 or 9 / 2 = 4.
  const int64_t count = (size + stride - (padding == file::Padding::Same ? 1 : covered)) / stride;
  if (count < 0) throw std::runtime_error("its window is larger than the image");
  return static_cast<int>(count);
}

}  // namespace tflite
