#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that make each element of one other, and those on rows of a few elements.
namespace tflite {
namespace {

void clamp(Node& node, file::Activation activation) {
  const Shape& shape = node.floats(0);
  const auto [low, high] = limits(activation);
  node.compute(shape, bindRows<float, float>(createXnn(xnn_create_clamp_nc_f32, 1, 1, 1, low, high, 0),
                                             elementCount(shape), xnn_setup_clamp_nc_f32));
}

/// An operation that XNNPACK lacks.
template <typename Function>
void computeEach(Node& node, const Function& function) {
  const Shape& shape = node.floats(0);
  node.compute(shape, bindElements<float, float>(function, shape, shape));
}

/// One that it has.
template <typename Create, typename Setup>
void computeEach(Node& node, Create create, Setup setup) {
  const Shape& shape = node.floats(0);
  node.compute(shape, bindRows<float, float>(createXnn(create, 1, 1, 1, 0), elementCount(shape), setup));
}

}  // namespace

void prepareRelu(Node& node) { clamp(node, file::Activation::Relu); }
void prepareRelu6(Node& node) { clamp(node, file::Activation::Relu6); }

void preparePrelu(Node& node) {
  const Shape& shape = node.floats(0);
  const Shape& slopes = node.floats(1);
  if (broadcast(shape, slopes) != shape) throw std::runtime_error("its slopes do not fit the input");

  // XNNPACK takes a slope for each element of a row: here the last dims, from the first with several slopes.
  const auto first = std::find_if(slopes.begin(), slopes.end(), [](int dim) { return dim != 1; });
  const Shape row(shape.end() - (slopes.end() - first), shape.end());
  const float* constant = node.constantFloats(1, elementCount(slopes));
  LargeVector<float> repeated(elementCount(row));
  const auto same = [](float slope) { return slope; };
  if (!repeated.empty())
    bindElements<float, float>(same, row, Shape(first, slopes.end()))({{constant}, {repeated.data()}})();

  const size_t count = std::max<size_t>(repeated.size(), 1);
  const auto op = createXnn(xnn_create_prelu_nc_f32, count, count, count, repeated.data(), 0);
  node.compute(shape, bindRows<float, float>(op, elementCount(shape) / count, xnn_setup_prelu_nc_f32));
}

void prepareLogistic(Node& node) { computeEach(node, xnn_create_sigmoid_nc_f32, xnn_setup_sigmoid_nc_f32); }
void prepareHardSwish(Node& node) {
  computeEach(node, xnn_create_hardswish_nc_f32, xnn_setup_hardswish_nc_f32);
}
void prepareTanh(Node& node) {
  computeEach(node, [](float x) { return std::tanh(x); });
}

void prepareSoftmax(Node& node) {
  const Shape& shape = node.floats(0);
  const size_t channels = shape.empty() ? 1 : shape.back();
  if (channels == 0) return node.compute(shape, nullptr);
  const float beta = node.options<file::SoftmaxOptions>().beta;

  int from = node.inputIndex(0);
  if (beta != 1) {
    const int scaled = node.graph().addTemporary(kTfLiteFloat32);
    const auto scale = [beta](float x) { return beta * x; };
    node.graph().addStep({from}, {{scaled, kTfLiteFloat32, shape}},
                         bindElements<float, float>(scale, shape, shape));
    from = scaled;
  }
  const auto op = createXnn(xnn_create_softmax_nc_f32, channels, channels, channels, 0);
  node.graph().addStep({from}, {{node.outputIndex(), kTfLiteFloat32, shape}},
                       bindRows<float, float>(op, elementCount(shape) / channels, xnn_setup_softmax_nc_f32));
}

}  // namespace tflite
