/*
 * Converts between quantized integers and floats, and lets operators that compute in floats work
 * on quantized values. prepareInFloats gives a copy of the node float temporaries in place of its
 * quantized operands and outputs. It adds the conversions to floats, has the operator prepared on
 * the copy, then adds the conversions back, so steps are added in the order in which data flows.
 * Either conversion tries XNNPACK for 8-bit numbers and falls back to a plain loop when that bound
 * nothing.
 */
#include "interpreter/Quantized.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>

#include "interpreter/Loops.h"
#include "interpreter/Operators.h"

namespace tflite {
namespace {

/// A row has a scale for each of its elements, or one for the whole tensor.
Rows rowsOf(const Value& value) {
  const Quantization& quantization = *value.quantization;
  if (quantization.scales.size() == 1) return {1, 1, elementCount(value.shape)};
  const size_t dimension = dimensionOf(quantization.dimension, value.shape);
  // bindDequantize counts the scales, not the dimension, so a mismatch would leave elements out or
  // run past the end of the tensor.
  if (static_cast<size_t>(value.shape[dimension]) != quantization.scales.size())
    throw std::runtime_error("a tensor has not one scale for each of its channels");
  return rowsAlong(dimension, value.shape);
}

// A real number is scale * (integer - zero point): 3 with zero point 128 and scale 0.5 gives
// -62.5. Narrow types are widened to int before the subtraction, so it does not wrap.
template <typename Integer>
Bind bindDequantize(const Value& value) {
  return [rows = rowsOf(value), quantization = value.quantization](const Operands& at) -> Task {
    return [rows, quantization, from = at.input<Integer>(0), to = at.result<float>()] {
      // This index runs on through all three loops, and the scales start over for each outer
      // round. With outer 2, three scales and inner 4, elements 4 to 7 take the second scale and
      // 12 to 15 the first again.
      size_t done = 0;
      for (size_t outer = 0; outer < rows.outer; ++outer)
        for (size_t channel = 0; channel < quantization->scales.size(); ++channel) {
          const float scale = quantization->scales[channel];
          const int zero = quantization->zeroPoints[channel];
          for (const size_t end = done + rows.inner; done < end; ++done)
            to[done] = scale * static_cast<float>(from[done] - zero);
        }
    };
  };
}

// Reads just the first scale, as quantize refuses outputs with several. With scale 0.5 and zero
// point 10, 1.25 becomes 2.5, rounds to the even 2 in the default rounding mode, and is stored as
// 12.
template <typename Integer>
Bind bindQuantize(const Quantization& quantization, const Shape& shape) {
  constexpr float kLowest = std::numeric_limits<Integer>::min();
  constexpr float kHighest = std::numeric_limits<Integer>::max();
  const float factor = 1 / quantization.scales[0];
  const auto zero = static_cast<float>(quantization.zeroPoints[0]);
  const auto quantize = [=](float number) {
    const float rounded = std::nearbyint(number * factor) + zero;
    // Clamping precedes the cast because converting a float outside the integer's range is
    // undefined. std::max must have the limit first: it returns its first argument when a
    // comparison with NaN fails.
    return static_cast<Integer>(std::min(std::max(kLowest, rounded), kHighest));  // NaN becomes the lowest
  };
  return bindElements<Integer, float>(quantize, shape, shape);
}

/// XNNPACK converts 8-bit numbers of one scale, many at once.
template <typename Integer>
bool isForXnnpack(const Quantization& quantization) {
  // XNNPACK takes the zero point in the 8-bit type itself, so one outside that range would wrap.
  const int zero = quantization.zeroPoints[0];
  return quantization.scales.size() == 1 && zero >= std::numeric_limits<Integer>::min() &&
         zero <= std::numeric_limits<Integer>::max();
}

// The unnamed last parameter only selects the overload. One channel with strides of one makes each
// element a row, whatever the tensor's shape.
Bind bindXnnDequantize(const Quantization& from, size_t count, int8_t) {
  return bindRows<int8_t, float>(
      createXnn(xnn_create_convert_nc_qs8_f32, 1, 1, 1, from.scales[0], from.zeroPoints[0], 0), count,
      xnn_setup_convert_nc_qs8_f32);
}
Bind bindXnnDequantize(const Quantization& from, size_t count, uint8_t) {
  return bindRows<uint8_t, float>(
      createXnn(xnn_create_convert_nc_qu8_f32, 1, 1, 1, from.scales[0], from.zeroPoints[0], 0), count,
      xnn_setup_convert_nc_qu8_f32);
}

Bind bindXnnQuantize(const Quantization& to, size_t count, int8_t) {
  return bindRows<float, int8_t>(
      createXnn(xnn_create_convert_nc_f32_qs8, 1, 1, 1, to.scales[0], to.zeroPoints[0], -128, 127, 0), count,
      xnn_setup_convert_nc_f32_qs8);
}
Bind bindXnnQuantize(const Quantization& to, size_t count, uint8_t) {
  return bindRows<float, uint8_t>(
      createXnn(xnn_create_convert_nc_f32_qu8, 1, 1, 1, to.scales[0], to.zeroPoints[0], 0, 255, 0), count,
      xnn_setup_convert_nc_f32_qu8);
}

/// Adds a step that makes floats of a quantized value.
void dequantize(Graph& graph, int from, int to) {
  const Value& value = graph.value(from);
  withNumber<int8_t, uint8_t, int16_t, int32_t>(value.type, [&](auto integer) {
    using Integer = decltype(integer);
    Bind bind;
    // The check must be at compile time: for wider integers the call would be ambiguous between
    // the two overloads.
    if constexpr (sizeof(Integer) == 1)
      if (isForXnnpack<Integer>(*value.quantization))
        bind = bindXnnDequantize(*value.quantization, elementCount(value.shape), integer);
    if (!bind) bind = bindDequantize<Integer>(value);
    graph.addStep({from}, {{to, kTfLiteFloat32, value.shape}}, bind);
  });
}

/// Adds a step that makes a quantized value of floats.
void quantize(Graph& graph, int from, int to) {
  const Value& value = graph.values()[to];
  if (!value.quantization || value.quantization->scales.size() != 1)
    throw std::runtime_error("its output must have one scale");
  // The output takes its shape from the floats, so their shape must be known by now.
  const Shape shape = graph.value(from).shape;
  withNumber<int8_t, uint8_t, int16_t>(value.type, [&](auto integer) {
    using Integer = decltype(integer);
    Bind bind;
    if constexpr (sizeof(Integer) == 1)
      if (isForXnnpack<Integer>(*value.quantization))
        bind = bindXnnQuantize(*value.quantization, elementCount(shape), integer);
    if (!bind) bind = bindQuantize<Integer>(*value.quantization, shape);
    graph.addStep({from}, {{to, value.type, shape}}, bind);
  });
}

// True when the quantized operands and outputs share one quantization with a single scale, or when
// none is quantized. Scales for each channel fail even if equal, since moved elements could end up
// under another channel's scale.
bool haveOneScale(const Node& node) {
  const Quantization* first = nullptr;
  const auto isFirst = [&](const Value& value) {
    if (!isQuantized(value)) return true;
    if (!first) first = value.quantization.get();
    return *first == *value.quantization && first->scales.size() == 1;
  };
  for (size_t i = 0; i < node.inputs(); ++i)
    if (node.has(i) && !isFirst(node.input(i))) return false;
  for (size_t i = 0; i < node.outputs(); ++i)
    if (!isFirst(node.output(i))) return false;
  return true;
}

}  // namespace

bool isQuantized(const Value& value) {
  return value.quantization &&
         (value.type == kTfLiteInt8 || value.type == kTfLiteUInt8 || value.type == kTfLiteInt16);
}

void prepareQuantized(Node& node, Quantized quantized, const std::function<void(Node&)>& prepare) {
  if (quantized == Quantized::Itself || (quantized == Quantized::Moved && haveOneScale(node)))
    return prepare(node);
  prepareInFloats(node, prepare);
}

void prepareInFloats(Node& node, const std::function<void(Node&)>& prepare) {
  Graph& graph = node.graph();
  Node floats = node;
  // An int32 operand with a quantization counts as a bias only beside a quantized operand, so all
  // operands are looked at first. Without a quantization, int32 operands stay integers.
  bool any = false;
  for (size_t i = 0; i < node.inputs(); ++i) any = any || (node.has(i) && isQuantized(node.input(i)));
  for (size_t i = 0; i < node.inputs(); ++i) {
    if (!node.has(i)) continue;
    const bool isBias = any && node.input(i).type == kTfLiteInt32 && node.input(i).quantization;
    if (!isBias && !isQuantized(node.input(i))) continue;
    floats.readFrom(i, graph.addTemporary(kTfLiteFloat32));
    dequantize(graph, node.inputIndex(i), floats.inputIndex(i));
  }
  for (size_t i = 0; i < node.outputs(); ++i)
    if (isQuantized(node.output(i))) floats.writeTo(i, graph.addTemporary(kTfLiteFloat32));
  prepare(floats);
  // This has to follow `prepare`: the temporaries were added with a type alone, and quantize needs
  // the shape that the operator gives them.
  for (size_t i = 0; i < node.outputs(); ++i)
    if (isQuantized(node.output(i))) quantize(graph, floats.outputIndex(i), node.outputIndex(i));
}

void prepareDequantize(Node& node) {
  if (node.input(0).type == kTfLiteFloat16) return prepareCast(node);
  if (!node.input(0).quantization) throw std::runtime_error("its operand has no scale");
  dequantize(node.graph(), node.inputIndex(0), node.outputIndex());
}

// An operand that is already quantized gets its new scale by way of a float temporary.
void prepareQuantize(Node& node) {
  int from = node.inputIndex(0);
  if (isQuantized(node.input(0))) {
    from = node.graph().addTemporary(kTfLiteFloat32);
    dequantize(node.graph(), node.inputIndex(0), from);
  }
  quantize(node.graph(), from, node.outputIndex());
}

}  // namespace tflite
