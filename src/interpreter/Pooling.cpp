/*
 * Prepares average, maximum and root-mean-square pooling of float images. `pool` reads the
 * options, works out the window's sweep and the result's shape, and leaves the XNNPACK operator to
 * a callback, except for windows of a single pixel. The root-mean-square variant has no operator
 * of its own: it redirects its node to temporaries and runs the average between two elementwise
 * steps.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "interpreter/Convolution.h"
#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Sweep.h"

/// Operators that make one pixel of each window over an image.
namespace tflite {
namespace {

/// `bindPool(image, sweep, limits)` makes the step.
template <typename BindPool>
void pool(Node& node, const Limits& limits, BindPool bindPool) {
  const auto options = node.options<file::Pool2DOptions>();
  const Shape& image = node.image(0);
  const Sweep sweep{
      {options.filter_h, options.filter_w}, {options.stride_h, options.stride_w}, {1, 1}, options.padding};
  const Shape result = sweep.over(image, image[3]);
  if (sweep.window.height != 1 || sweep.window.width != 1)
    return node.compute(result, bindPool(image, sweep, limits));

  // XNNPACK pools no single pixels. A convolution that leaves every channel as it is picks them.
  const std::vector<float> ones(image[3], 1.0f);
  // One group per channel, with one input and one output of weight 1, so a 1x1 window with stride
  // 2 picks every second pixel and still applies the limits. `ones` lives only until this function
  // returns, so the weights have to be read by then.
  const Groups groups{ones.size(), 1, 1};
  node.compute(result, bindConvolution({image, result, sweep, groups, limits, ones.data(), nullptr, true}));
}

// The limits are a parameter, not read from the node, because `l2Pool2D` must average without its
// activation.
void averagePool(Node& node, const Limits& limits) {
  pool(node, limits, [](const Shape& image, const Sweep& sweep, const Limits& limits) {
    const auto [top, right, bottom, left] = sweep.border(image);
    // XNNPACK takes the padding clockwise from the top. The three `image[3]` are the channels and
    // the distances between pixels in input and output, equal here as pixels are packed.
    const auto op = createXnn(xnn_create_average_pooling2d_nhwc_f32, top, right, bottom, left,
                              sweep.window.height, sweep.window.width, sweep.stride.height,
                              sweep.stride.width, image[3], image[3], image[3], limits.low, limits.high, 0);
    return bindXnn(op, [image](xnn_operator_t op, const Operands& at) {
      return xnn_setup_average_pooling2d_nhwc_f32(op, image[0], image[1], image[2], at.input<float>(0),
                                                  at.result<float>(), nullptr);
    });
  });
}

Limits limitsOf(const Node& node) { return limits(node.options<file::Pool2DOptions>().activation); }

void averagePool2D(Node& node) { averagePool(node, limitsOf(node)); }

/// The root of the mean of squares.
void l2Pool2D(Node& node) {
  const Shape image = node.image(0);
  // Must be read before `writeTo` replaces it, or the last step would write to the temporary.
  const int result = node.outputIndex();
  const int squares = node.graph().addTemporary(kTfLiteFloat32);
  const int means = node.graph().addTemporary(kTfLiteFloat32);
  const auto square = [](float number) { return number * number; };
  node.graph().addStep({node.inputIndex(0)}, {{squares, kTfLiteFloat32, image}},
                       bindElements<float, float>(square, image, image));
  node.readFrom(0, squares);
  node.writeTo(0, means);
  // The activation has to wait for the root. With Relu6, a mean of 49 clamped here would become 6
  // and end as 2.45, whereas its root 7 clamped afterwards gives 6.
  averagePool(node, limits(file::Activation::None));

  const Shape shape = node.graph().value(means).shape;
  const auto root = [limits = limitsOf(node)](float mean) {
    return std::clamp(std::sqrt(mean), limits.low, limits.high);
  };
  node.graph().addStep({means}, {{result, kTfLiteFloat32, shape}},
                       bindElements<float, float>(root, shape, shape));
}

void maxPool2D(Node& node) {
  pool(node, limitsOf(node), [](const Shape& image, const Sweep& sweep, const Limits& limits) {
    const auto [top, right, bottom, left] = sweep.border(image);
    // As for the average, but the two ones after the strides are the dilation, which this operator
    // takes in addition.
    const auto op =
        createXnn(xnn_create_max_pooling2d_nhwc_f32, top, right, bottom, left, sweep.window.height,
                  sweep.window.width, sweep.stride.height, sweep.stride.width, 1, 1, image[3], image[3],
                  image[3], limits.low, limits.high, 0);
    return bindXnn(op, [image](xnn_operator_t op, const Operands& at) {
      return xnn_setup_max_pooling2d_nhwc_f32(op, image[0], image[1], image[2], at.input<float>(0),
                                              at.result<float>(), nullptr);
    });
  });
}

}  // namespace

Family pooling() {
  using file::Operator;
  // No entry sets `quantized`, so the default `ThroughFloats` holds, as the functions above accept
  // float images only.
  return {
      {Operator::AVERAGE_POOL_2D, averagePool2D},
      {Operator::L2_POOL_2D, l2Pool2D},
      {Operator::MAX_POOL_2D, maxPool2D},
  };
}

}  // namespace tflite
