#include <vector>

#include "interpreter/Convolution.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Sweep.h"

/// Operators that make one pixel of each window over an image.
namespace tflite {
namespace {

/// `bindPool(image, sweep, limits)` makes the step.
template <typename BindPool>
void pool(Node& node, BindPool bindPool) {
  const auto options = node.options<file::Pool2DOptions>();
  const Shape& image = node.image(0);
  const Sweep sweep{
      {options.filter_h, options.filter_w}, {options.stride_h, options.stride_w}, {1, 1}, options.padding};
  const Shape result = sweep.over(image, image[3]);
  if (sweep.window.height != 1 || sweep.window.width != 1)
    return node.compute(result, bindPool(image, sweep, limits(options.activation)));

  // XNNPACK pools no single pixels. A convolution that leaves every channel as it is picks them.
  const std::vector<float> ones(image[3], 1.0f);
  const Groups groups{ones.size(), 1, 1};
  node.compute(result, bindConvolution({image, result, sweep, groups, limits(options.activation), ones.data(),
                                        nullptr, true}));
}

}  // namespace

void prepareAveragePool2D(Node& node) {
  pool(node, [](const Shape& image, const Sweep& sweep, const Limits& limits) {
    const auto [top, right, bottom, left] = sweep.border(image);
    const auto op = createXnn(xnn_create_average_pooling2d_nhwc_f32, top, right, bottom, left,
                              sweep.window.height, sweep.window.width, sweep.stride.height,
                              sweep.stride.width, image[3], image[3], image[3], limits.low, limits.high, 0);
    return bindXnn(op, [image](xnn_operator_t op, const Operands& at) {
      return xnn_setup_average_pooling2d_nhwc_f32(op, image[0], image[1], image[2], at.input<float>(0),
                                                  at.result<float>(), nullptr);
    });
  });
}

void prepareMaxPool2D(Node& node) {
  pool(node, [](const Shape& image, const Sweep& sweep, const Limits& limits) {
    const auto [top, right, bottom, left] = sweep.border(image);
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

}  // namespace tflite
