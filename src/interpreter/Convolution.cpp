/*
 * Chooses how a convolution of floats is computed. On processors that suit it, bindConvolution
 * tries the AVX2 way first, and it falls back to bindXnnConvolution otherwise. A matrix product
 * can take the same path once connection has described it as a convolution.
 */
#include "interpreter/Convolution.h"

namespace tflite {
namespace {

bool isAvx2Best() {
  return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") &&
         !__builtin_cpu_supports("avx512f");
}

}  // namespace

Convolution connection(int rows, int inputs, int outputs, file::Activation activation) {
  // Each row of the matrix is a pixel of an image that is one pixel high, so a window of 1 by 1
  // mixes the inputs of one row only.
  const Sweep pixelByPixel{{1, 1}, {1, 1}, {1, 1}, file::Padding::Valid};
  const Groups all{1, static_cast<size_t>(inputs), static_cast<size_t>(outputs)};
  return {{1, 1, rows, inputs},
          {1, 1, rows, outputs},
          pixelByPixel,
          all,
          limits(activation),
          nullptr,
          nullptr,
          false};
}

Bind bindConvolution(const Convolution& convolution) {
  if (isAvx2Best())
    if (const Bind bind = bindAvx2Convolution(convolution)) return bind;
  return bindXnnConvolution(convolution);
}

Bind bindXnnConvolution(const Convolution& convolution) {
  const auto& [image, result, sweep, groups, limits, weights, bias, depthwise] = convolution;
  const auto [top, right, bottom, left] = sweep.border(image);
  const auto op =
      createXnn(xnn_create_convolution2d_nhwc_f32, top, right, bottom, left, sweep.window.height,
                sweep.window.width, sweep.stride.height, sweep.stride.width, sweep.dilation.height,
                sweep.dilation.width, groups.count, groups.inputs, groups.outputs, image[3], result[3],
                weights, bias, limits.low, limits.high, depthwise ? XNN_FLAG_DEPTHWISE_CONVOLUTION : 0);
  // Channels are fixed when the operator is created; batch, height and width follow at setup, so
  // the lambda keeps its own copy of the shape.
  return bindXnn(op, [image = image](xnn_operator_t op, const Operands& at) {
    return xnn_setup_convolution2d_nhwc_f32(op, image[0], image[1], image[2], at.input<float>(0),
                                            at.result<float>(), nullptr);
  });
}

}  // namespace tflite
