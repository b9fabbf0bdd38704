#pragma once

#include "interpreter/Graph.h"
#include "interpreter/Node.h"
#include "interpreter/Products.h"
#include "interpreter/Sweep.h"

namespace tflite {

/// How windows that lie over a result fit it along one side.
struct Fit {
  uint32_t before;   ///< What is cut off at its beginning,
  uint32_t after;    ///< and at its end.
  uint32_t missing;  ///< What no window reaches at its end.
};
Fit fit(int64_t image, int64_t result, int64_t window, int64_t stride, int64_t dilation,
        file::Padding padding);

/// What each pixel of `image` adds to the window of `result` that it stands for. Weights are [outputs,
/// height, width, inputs].
BindWeights transposedConvolution(const Shape& image, const Shape& result, const Sweep& sweep,
                                  const Limits& limits);

}  // namespace tflite
