#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that compute every element by itself.
namespace tflite {
namespace {

/// The shape of a result whose operands are repeated along dims where they have one element.
Shape broadcast(const Shape& a, const Shape& b) {
  if (a.size() < b.size()) return broadcast(b, a);
  Shape result = a;
  const size_t lead = a.size() - b.size();
  for (size_t i = 0; i < b.size(); ++i) {
    int& dim = result[lead + i];
    if (dim != b[i] && dim != 1 && b[i] != 1)
      throw std::runtime_error("the shapes of its operands do not fit");
    if (dim == 1) dim = b[i];
  }
  return result;
}

/// The elements of a constant, repeated to fill `result`, which has as many dims.
std::vector<float> repeat(const float* elements, const Shape& shape, const Shape& result) {
  std::vector<float> repeated(elementCount(result));
  for (size_t i = 0; i < repeated.size(); ++i) {
    size_t from = 0, distance = 1, rest = i;
    for (size_t dim = shape.size(); dim-- > 0; rest /= result[dim]) {
      if (shape[dim] != 1) from += rest % result[dim] * distance;
      distance *= shape[dim];
    }
    repeated[i] = elements[from];
  }
  return repeated;
}

template <typename Setup>
void combine(Node& node, const XnnOperator& op, Setup setup) {
  const Shape result = broadcast(node.floats(0), node.floats(1));
  const std::vector<size_t> a(node.floats(0).begin(), node.floats(0).end());
  const std::vector<size_t> b(node.floats(1).begin(), node.floats(1).end());
  node.compute({0, 1}, kTfLiteFloat32, result,
               bindXnn(op, [a, b, setup](xnn_operator_t op, const Operands& at) {
                 return setup(op, a.size(), a.data(), b.size(), b.data(), at.input<float>(0),
                              at.input<float>(1), at.result<float>(), nullptr);
               }));
}

template <typename Options, typename Create, typename Setup>
void combineWithin(Node& node, Create create, Setup setup) {
  const auto [low, high] = limits(node.options<Options>().activation());
  combine(node, createXnn(create, low, high, 0), setup);
}

/// For XNNPACK's operators on rows of channels, here all of one channel.
template <typename Input, typename Setup>
Bind bindRows(const XnnOperator& op, size_t rows, Setup setup) {
  return bindXnn(op, [rows, setup](xnn_operator_t op, const Operands& at) {
    return setup(op, rows, at.input<Input>(0), at.result<float>(), nullptr);
  });
}

void clamp(Node& node, file::Activation activation) {
  const Shape& shape = node.floats(0);
  const auto [low, high] = limits(activation);
  node.compute(shape, bindRows<float>(createXnn(xnn_create_clamp_nc_f32, 1, 1, 1, low, high, 0),
                                      elementCount(shape), xnn_setup_clamp_nc_f32));
}

/// An operation that XNNPACK lacks.
template <typename Input, typename Function>
Bind bindEach(size_t count, Function function) {
  return [count, function](const Operands& at) -> Task {
    return [from = at.input<Input>(0), to = at.result<float>(), count, function] {
      std::transform(from, from + count, to, function);
    };
  };
}

void halvesToFloats(Node& node) {
  const Shape& shape = node.input(0).shape;
  node.compute(shape, bindRows<void>(createXnn(xnn_create_convert_nc_f16_f32, 1, 1, 1, 0),
                                     elementCount(shape), xnn_setup_convert_nc_f16_f32));
}

}  // namespace

void prepareAdd(Node& node) {
  combineWithin<file::AddOptions>(node, xnn_create_add_nd_f32, xnn_setup_add_nd_f32);
}

void prepareSub(Node& node) {
  combineWithin<file::SubOptions>(node, xnn_create_subtract_nd_f32, xnn_setup_subtract_nd_f32);
}

void prepareMul(Node& node) {
  combineWithin<file::MulOptions>(node, xnn_create_multiply_nd_f32, xnn_setup_multiply_nd_f32);
}

void prepareDiv(Node& node) {
  combineWithin<file::DivOptions>(node, xnn_create_divide_nd_f32, xnn_setup_divide_nd_f32);
}

void prepareMaximum(Node& node) {
  combine(node, createXnn(xnn_create_maximum_nd_f32, 0), xnn_setup_maximum_nd_f32);
}

void prepareMinimum(Node& node) {
  combine(node, createXnn(xnn_create_minimum_nd_f32, 0), xnn_setup_minimum_nd_f32);
}

void prepareRelu(Node& node) { clamp(node, file::Activation::Relu); }
void prepareRelu6(Node& node) { clamp(node, file::Activation::Relu6); }

void preparePrelu(Node& node) {
  const Shape& shape = node.floats(0);
  const Shape& slopes = node.floats(1);
  if (broadcast(shape, slopes) != shape) throw std::runtime_error("its slopes do not fit the input");

  // XNNPACK takes a slope for each element of a row: here the last dims, from the first with several slopes.
  const auto first = std::find_if(slopes.begin(), slopes.end(), [](int dim) { return dim != 1; });
  const Shape row(shape.end() - (slopes.end() - first), shape.end());
  const std::vector<float> repeated =
      repeat(node.constantFloats(1, elementCount(slopes)), {first, slopes.end()}, row);
  const size_t count = repeated.size();
  const auto op = createXnn(xnn_create_prelu_nc_f32, count, count, count, repeated.data(), 0);
  node.compute(shape, bindRows<float>(op, elementCount(shape) / count, xnn_setup_prelu_nc_f32));
}

void prepareLogistic(Node& node) {
  const Shape& shape = node.floats(0);
  node.compute(shape, bindRows<float>(createXnn(xnn_create_sigmoid_nc_f32, 1, 1, 1, 0), elementCount(shape),
                                      xnn_setup_sigmoid_nc_f32));
}

void prepareTanh(Node& node) {
  const Shape& shape = node.floats(0);
  node.compute(shape, bindEach<float>(elementCount(shape), [](float x) { return std::tanh(x); }));
}

void prepareHardSwish(Node& node) {
  const Shape& shape = node.floats(0);
  node.compute(shape, bindRows<float>(createXnn(xnn_create_hardswish_nc_f32, 1, 1, 1, 0), elementCount(shape),
                                      xnn_setup_hardswish_nc_f32));
}

void prepareSoftmax(Node& node) {
  const Shape& shape = node.floats(0);
  const size_t channels = shape.empty() ? 1 : shape.back();
  const size_t count = elementCount(shape);
  const float beta = node.options<file::SoftmaxOptions>().beta();

  int from = node.index(0);
  if (beta != 1) {
    const int scaled = node.graph().addTemporary(kTfLiteFloat32);
    node.graph().addStep({from}, scaled, kTfLiteFloat32, shape,
                         bindEach<float>(count, [beta](float x) { return beta * x; }));
    from = scaled;
  }
  const auto op = createXnn(xnn_create_softmax_nc_f32, channels, channels, channels, 0);
  node.graph().addStep({from}, node.output(), kTfLiteFloat32, shape,
                       bindRows<float>(op, count / channels, xnn_setup_softmax_nc_f32));
}

void prepareCast(Node& node) {
  const Value& value = node.input(0);
  const size_t count = elementCount(value.shape);
  switch (value.type) {
    case kTfLiteFloat16:
      return halvesToFloats(node);
    case kTfLiteInt32:
      return node.compute(value.shape, bindEach<int32_t>(count, [](int32_t x) { return float(x); }));
    case kTfLiteUInt8: {
      const auto op = createXnn(xnn_create_convert_nc_qu8_f32, 1, 1, 1, 1.0f, 0, 0);
      return node.compute(value.shape, bindRows<uint8_t>(op, count, xnn_setup_convert_nc_qu8_f32));
    }
    default:
      throw std::runtime_error("it casts only to floats, from bytes, 32-bit integers and half floats");
  }
}

void prepareDequantize(Node& node) {
  if (node.input(0).type != kTfLiteFloat16) throw std::runtime_error("it takes half floats only");
  halvesToFloats(node);
}

}  // namespace tflite
