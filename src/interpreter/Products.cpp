#include <cstdint>
#include <stdexcept>

#include "interpreter/Convolution.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Sweep.h"

/// Operators that multiply their input with weights and add up.
namespace tflite {
namespace {

template <typename Options>
void convolve(Node& node, const Options& options, const Groups& groups, bool depthwise) {
  const Shape& image = node.image(0);
  const Shape& filter = node.image(1);
  const Sweep sweep{{filter[1], filter[2]},
                    {options.stride_h, options.stride_w},
                    {options.dilation_h, options.dilation_w},
                    options.padding};
  const size_t channels = groups.count * groups.outputs;
  const Shape result = sweep.over(image, static_cast<int>(channels));
  const float* weights = node.constantFloats(1, elementCount(filter));
  const float* bias = node.has(2) ? node.constantFloats(2, channels) : nullptr;
  node.compute(result, bindConvolution({image, result, sweep, groups, limits(options.activation), weights,
                                        bias, depthwise}));
}

}  // namespace

void prepareConv2D(Node& node) {
  const int channels = node.image(0)[3];
  const Shape& filter = node.image(1);  // outputs, height, width, inputs
  if (channels % filter[3] != 0 || filter[0] % (channels / filter[3]) != 0)
    throw std::runtime_error("its filter does not fit the channels of the image");

  const size_t groups = channels / filter[3];
  convolve(node, node.options<file::Conv2DOptions>(),
           {groups, static_cast<size_t>(filter[3]), filter[0] / groups}, false);
}

void prepareDepthwiseConv2D(Node& node) {
  const int channels = node.image(0)[3];
  const Shape& filter = node.image(1);  // 1, height, width, outputs
  if (filter[0] != 1 || filter[3] % channels != 0)
    throw std::runtime_error("its filter does not fit the channels of the image");

  convolve(node, node.options<file::DepthwiseConv2DOptions>(),
           {static_cast<size_t>(channels), 1, static_cast<size_t>(filter[3] / channels)}, true);
}

void prepareFullyConnected(Node& node) {
  const auto options = node.options<file::FullyConnectedOptions>();
  const Shape& input = node.floats(0);
  const Shape& weights = node.floats(1);  // outputs, inputs
  if (weights.size() != 2 || weights[1] == 0 || elementCount(input) % weights[1] != 0 ||
      (options.keep_num_dims && (input.empty() || input.back() != weights[1])))
    throw std::runtime_error("its weights do not fit the input");

  // Each row of the input is a pixel.
  const int pixels = static_cast<int>(elementCount(input) / weights[1]);
  const Shape image{1, 1, pixels, weights[1]};
  const Shape outputs{1, 1, pixels, weights[0]};
  const Sweep pixelByPixel{{1, 1}, {1, 1}, {1, 1}, file::Padding::Valid};
  const Groups all{1, static_cast<size_t>(weights[1]), static_cast<size_t>(weights[0])};
  const float* factors = node.constantFloats(1, elementCount(weights));
  const float* bias = node.has(2) ? node.constantFloats(2, weights[0]) : nullptr;
  const Bind bind =
      bindConvolution({image, outputs, pixelByPixel, all, limits(options.activation), factors, bias, false});

  Shape result{pixels, weights[0]};
  if (options.keep_num_dims) {
    result = input;
    result.back() = weights[0];
  }
  node.compute(result, bind);
}

}  // namespace tflite
