#include <cstdint>
#include <stdexcept>

#include "interpreter/Convolution.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Quantized.h"
#include "interpreter/Sweep.h"

/// Operators that multiply their input with weights and add up.
namespace tflite {
namespace {

/// The biases when they are constant. Throws when they are not one for each output.
template <typename Bias>
const Bias* constantBiases(const Node& node, TfLiteType type, int outputs) {
  if (!node.has(2)) return nullptr;
  const Value& biases = node.input(2);
  if (biases.type != type || elementCount(biases.shape) != static_cast<size_t>(outputs))
    throw std::runtime_error("its biases do not fit the output");
  return static_cast<const Bias*>(biases.constant);
}

/// Weights that are no constants are prepared in every run.
Bind bindEachRun(const Convolution& convolution, bool hasBiases) {
  return [=](const Operands& at) -> Task {
    return [=] {
      Convolution now = convolution;
      now.weights = at.input<float>(1);
      if (hasBiases) now.bias = at.input<float>(2);
      bindConvolution(now)(at)();
    };
  };
}

/// Null when the numbers are no integers, or must be computed in floats.
Bind bindQuantized(const Node& node, const Convolution& convolution) {
  const auto& [image, result, sweep, groups, limits, weights, bias, depthwise] = convolution;
  const bool hasBiases = node.has(2);
  if (!isQuantized(node.input(0)) || !node.input(1).constant) return nullptr;
  const auto* biases = constantBiases<int32_t>(node, kTfLiteInt32, result[3]);
  if (hasBiases && !biases) return nullptr;
  return bindQuantizedConvolution(
      {{image, result, sweep, groups, limits, node.input(1).constant, biases, depthwise},
       node.input(0),
       node.input(1),
       node.output()});
}

/// Prepares a node whose operands are an image, weights and perhaps biases. The convolution is given without
/// the last two, and the node's output may have another shape than its result.
void convolve(Node& node, Convolution convolution, const Shape& output, const Prepare& prepare) {
  if (const Bind bind = bindQuantized(node, convolution))
    return node.compute({0}, node.input(0).type, output, bind);
  if (isQuantized(node.input(0)) || isQuantized(node.input(1))) return prepareInFloats(node, prepare);

  node.floats(0);
  node.floats(1);
  const bool hasBiases = node.has(2);
  convolution.weights = static_cast<const float*>(node.input(1).constant);
  convolution.bias = constantBiases<float>(node, kTfLiteFloat32, convolution.result[3]);
  if (convolution.weights && (convolution.bias || !hasBiases))
    return node.compute(output, bindConvolution(convolution));
  const std::vector<size_t> operands = hasBiases ? std::vector<size_t>{0, 1, 2} : std::vector<size_t>{0, 1};
  node.compute(operands, kTfLiteFloat32, output, bindEachRun(convolution, hasBiases));
}

template <typename Options>
void convolveImage(Node& node, const Options& options, const Groups& groups, bool depthwise,
                   const Prepare& prepare) {
  const Shape& image = node.anyImage(0);
  const Shape& filter = node.anyImage(1);
  const Sweep sweep{{filter[1], filter[2]},
                    {options.stride_h, options.stride_w},
                    {options.dilation_h, options.dilation_w},
                    options.padding};
  const Shape result = sweep.over(image, static_cast<int>(groups.count * groups.outputs));
  convolve(node, {image, result, sweep, groups, limits(options.activation), nullptr, nullptr, depthwise},
           result, prepare);
}

}  // namespace

void prepareConv2D(Node& node) {
  const int channels = node.anyImage(0)[3];
  const Shape& filter = node.anyImage(1);  // outputs, height, width, inputs
  if (channels % filter[3] != 0 || filter[0] % (channels / filter[3]) != 0)
    throw std::runtime_error("its filter does not fit the channels of the image");

  const size_t groups = channels / filter[3];
  convolveImage(node, node.options<file::Conv2DOptions>(),
                {groups, static_cast<size_t>(filter[3]), filter[0] / groups}, false, prepareConv2D);
}

void prepareDepthwiseConv2D(Node& node) {
  const int channels = node.anyImage(0)[3];
  const Shape& filter = node.anyImage(1);  // 1, height, width, outputs
  if (filter[0] != 1 || filter[3] % channels != 0)
    throw std::runtime_error("its filter does not fit the channels of the image");

  convolveImage(node, node.options<file::DepthwiseConv2DOptions>(),
                {static_cast<size_t>(channels), 1, static_cast<size_t>(filter[3] / channels)}, true,
                prepareDepthwiseConv2D);
}

void prepareFullyConnected(Node& node) {
  const auto options = node.options<file::FullyConnectedOptions>();
  const Shape& input = node.input(0).shape;
  const Shape& weights = node.input(1).shape;  // outputs, inputs
  if (weights.size() != 2 || weights[1] == 0 || elementCount(input) % weights[1] != 0 ||
      (options.keep_num_dims && (input.empty() || input.back() != weights[1])))
    throw std::runtime_error("its weights do not fit the input");

  // Each row of the input is a pixel.
  const int pixels = static_cast<int>(elementCount(input) / weights[1]);
  const Sweep pixelByPixel{{1, 1}, {1, 1}, {1, 1}, file::Padding::Valid};
  const Groups all{1, static_cast<size_t>(weights[1]), static_cast<size_t>(weights[0])};
  Shape result{pixels, weights[0]};
  if (options.keep_num_dims) {
    result = input;
    result.back() = weights[0];
  }
  convolve(node,
           {{1, 1, pixels, weights[1]},
            {1, 1, pixels, weights[0]},
            pixelByPixel,
            all,
            limits(options.activation),
            nullptr,
            nullptr,
            false},
           result, prepareFullyConnected);
}

}  // namespace tflite
