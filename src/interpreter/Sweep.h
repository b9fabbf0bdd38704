#pragma once

#include <cstdint>

#include "interpreter/Graph.h"
#include "interpreter/ModelFile_generated.h"

namespace tflite {

struct Size {
  int height;
  int width;
};

struct Border {
  uint32_t top;
  uint32_t right;
  uint32_t bottom;
  uint32_t left;
};

/// XNNPACK keeps a pointer for each pixel of each window. Throws when these are too many.
void checkPointers(const Shape& result, const Size& window);

/// How a window moves over an image.
struct Sweep {
  Size window;
  Size stride;
  Size dilation;
  file::Padding padding;

  /// The pixels that "same" padding adds around the image; an odd one comes last. XNNPACK could work them out
  /// itself, but then averages wrongly where strides pass over pixels.
  Border border(const Shape& image) const;

  /// The shape of the result, with one pixel for every position. Throws what is wrong.
  Shape over(const Shape& image, int channels) const;

 private:
  void check() const;
  int positions(int64_t size, int64_t window, int64_t stride, int64_t dilation) const;
};

/// How a filter moves, as the options of its node say.
template <typename Options>
Sweep sweepOf(const Options& options, const Size& filter) {
  return {filter,
          {options.stride_h, options.stride_w},
          {options.dilation_h, options.dilation_w},
          options.padding};
}

}  // namespace tflite
