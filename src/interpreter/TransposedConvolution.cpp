/*
 * Adds transposed convolutions, in which each pixel of the image spreads over a window of the
 * result. `transposeConv` checks the operands of a node and hands their shapes to
 * `transposedConvolution`, which lets `fit` settle how the windows meet the result along each
 * side. The XNNPACK operator is made only when the weights are bound, and gets its input and
 * output when it is set up.
 */
#include "interpreter/TransposedConvolution.h"

#include <limits>
#include <stdexcept>

#include "interpreter/Operators.h"

namespace tflite {
namespace {

/// The operands are the shape of the result, weights, an image and perhaps biases.
void transposeConv(Node& node) {
  const auto options = node.options<file::TransposeConvOptions>();
  const Shape result = node.constantInts(0);
  const Shape& filter = node.image(1);
  const Shape& image = node.image(2);
  if (result.size() != 4 || result[0] != image[0] || result[3] != filter[0] || image[3] != filter[3])
    throw std::runtime_error("its filter does not fit the image and its result");
  if (node.has(3) && elementCount(node.floats(3)) != static_cast<size_t>(filter[0]))
    throw std::runtime_error("its biases do not fit the output");

  const Sweep sweep{{filter[1], filter[2]}, {options.stride_h, options.stride_w}, {1, 1}, options.padding};
  // The image becomes operand 0 of the product, where the setup below reads it; -1 stands for no
  // biases.
  addProduct(node.graph(), {node.inputIndex(2), node.inputIndex(1), node.has(3) ? node.inputIndex(3) : -1},
             {node.outputIndex(), kTfLiteFloat32, result},
             transposedConvolution(image, result, sweep, limits(options.activation)));
}

}  // namespace

Fit fit(int64_t image, int64_t result, int64_t window, int64_t stride, int64_t dilation,
        file::Padding padding) {
  if (window < 1 || stride < 1 || dilation < 1)
    throw std::runtime_error("its window or stride is not positive");
  // What the windows cover, less the result: 3 pixels, strides of 2 and a window of 3 cover 2 * 2
  // + 2 + 1 = 7. A result of 5 leaves 2 to cut off, as 1 and 1 with "same" padding, else as 0 and
  // 2.
  const int64_t surplus = (image - 1) * stride + (window - 1) * dilation + 1 - result;
  // A gap of a whole stride would have room for one more pixel of the image, so it must stay
  // smaller.
  if (surplus <= -stride || surplus > std::numeric_limits<int32_t>::max())
    throw std::runtime_error("its result has a shape that the image does not lead to");
  if (surplus < 0) return {0, 0, static_cast<uint32_t>(-surplus)};
  const int64_t before = padding == file::Padding::Same ? surplus / 2 : 0;
  return {static_cast<uint32_t>(before), static_cast<uint32_t>(surplus - before), 0};
}

BindWeights transposedConvolution(const Shape& image, const Shape& result, const Sweep& sweep,
                                  const Limits& limits) {
  const auto& [window, stride, dilation, padding] = sweep;
  const Fit rows = fit(image[1], result[1], window.height, stride.height, dilation.height, padding);
  const Fit columns = fit(image[2], result[2], window.width, stride.width, dilation.width, padding);
  checkPointers(result, window);
  return [=](const float* weights, const float* biases) -> Bind {
    // Before C++20 a lambda cannot capture the names bound above, so it reads the parts from its
    // copy of `sweep`. The cuts go in the order top, right, bottom, left.
    const auto op = createXnn(xnn_create_deconvolution2d_nhwc_f32, rows.before, columns.after, rows.after,
                              columns.before, sweep.window.height, sweep.window.width, sweep.stride.height,
                              sweep.stride.width, sweep.dilation.height, sweep.dilation.width, 1, image[3],
                              result[3], image[3], result[3], weights, biases, limits.low, limits.high, 0);
    return bindXnn(op, [=](xnn_operator_t op, const Operands& at) {
      return xnn_setup_deconvolution2d_nhwc_f32(op, image[0], image[1], image[2], rows.missing,
                                                columns.missing, at.input<float>(0), at.result<float>(),
                                                nullptr);
    });
  };
}

Family transposedProducts() { return {{file::Operator::TRANSPOSE_CONV, transposeConv}}; }

}  // namespace tflite
