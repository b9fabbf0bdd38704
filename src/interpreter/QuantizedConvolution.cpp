/*
 * Chooses how to run a convolution of 8-bit numbers and derives the integer parameters for it from
 * the scales. bindQuantizedConvolution first asks isSupported, and returns null when the types,
 * scales or limits do not fit. It then tries bindDenseIntegers where the CPU has suitable
 * instructions, and turns to XNNPACK if that gives nothing. The later functions read quantizations
 * and first scales without checking them, so they rely on isSupported having passed.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "interpreter/Convolution.h"

/// Convolutions of 8-bit numbers.
namespace tflite {
namespace {

struct Integers {
  int low;
  int high;
};

// Every type but int8 gets the unsigned range, so the type must have been checked before.
Integers rangeOf(TfLiteType type) { return type == kTfLiteInt8 ? Integers{-128, 127} : Integers{0, 255}; }

bool isWithin(const std::vector<int>& numbers, const Integers& range) {
  return std::all_of(numbers.begin(), numbers.end(),
                     [&](int number) { return number >= range.low && number <= range.high; });
}

/// The integers that stand for the limits of the result.
Integers limitsOf(const Limits& limits, const Value& output) {
  // With scale 0.5 and zero point 10, limits of 0 and 6 become 10 and 22. Clamping before the cast
  // turns an infinite limit into the end of the type's range.
  const Integers range = rangeOf(output.type);
  const auto integer = [&](float limit) {
    const float number = std::nearbyint(limit / output.quantization->scales[0]) +
                         static_cast<float>(output.quantization->zeroPoints[0]);
    return static_cast<int>(
        std::clamp(number, static_cast<float>(range.low), static_cast<float>(range.high)));
  };
  return {integer(limits.low), integer(limits.high)};
}

/// XNNPACK takes signed weights with a scale for each output, and unsigned ones with one for all.
bool isSupported(const QuantizedConvolution& quantized) {
  const auto& [convolution, input, factors, output] = quantized;
  const TfLiteType type = input.type;
  if (type != kTfLiteInt8 && type != kTfLiteUInt8) return false;
  for (const Value* value : {&input, &factors, &output})
    if (value->type != type || !value->quantization ||
        !isWithin(value->quantization->zeroPoints, rangeOf(type)))
      return false;

  const Quantization& weights = *factors.quantization;
  const size_t count = weights.scales.size();
  if (input.quantization->scales.size() != 1 || output.quantization->scales.size() != 1) return false;
  // Several scales must match the output channels in number and lie along the weights' dimension
  // that holds them: the last for depthwise weights, else the first.
  if (count != 1 && (type == kTfLiteUInt8 || count != static_cast<size_t>(convolution.result[3]) ||
                     weights.dimension != (convolution.depthwise ? 3 : 0)))
    return false;
  // The signed XNNPACK convolution has no parameter for a zero point of the weights, so it must be
  // 0.
  if (type == kTfLiteInt8 && !isWithin(weights.zeroPoints, {0, 0})) return false;

  // Written as a negation so that a NaN is refused too. Scales of 0.5 and 0.25 with an output
  // scale of 0.0004 give 312.5, which is too much.
  for (const float scale : weights.scales)
    if (!(input.quantization->scales[0] * scale / output.quantization->scales[0] < 256)) return false;

  // A coarse output scale can round both limits to one integer: with scale 20 and zero point 0,
  // limits of 0 and 6 both become 0, and the convolution is refused.
  const Integers limits = limitsOf(convolution.limits, output);
  return limits.low < limits.high;
}

}  // namespace

// A sum of products has the scale input * weights, and the factor brings it to that of the output.
// Scales of 0.5, 0.25 and 0.25 give 0.5, so a sum of 40 becomes 20 before the zero point is added.
Requantization requantizationOf(const QuantizedConvolution& quantized) {
  const Quantization& output = *quantized.output.quantization;
  const auto [low, high] = limitsOf(quantized.convolution.limits, quantized.output);
  std::vector<float> factors = quantized.factors.quantization->scales;
  for (float& factor : factors) factor = quantized.input.quantization->scales[0] * factor / output.scales[0];
  // A single factor is repeated for each output channel; with one for each already, nothing
  // changes.
  factors.resize(quantized.convolution.result[3], factors[0]);
  return {factors, output.zeroPoints[0], low, high};
}

Bind bindQuantizedConvolution(const QuantizedConvolution& quantized) {
  if (!isSupported(quantized)) return nullptr;
  Bind bind;
  // A CPU with AVX-512 but without these two extensions matches neither branch and goes to
  // XNNPACK.
  if (__builtin_cpu_supports("avx512vnni") && __builtin_cpu_supports("avx512vl"))
    bind = bindDenseIntegers(quantized, Instructions::Avx512Vnni);
  else if (__builtin_cpu_supports("avx2") && !__builtin_cpu_supports("avx512f"))
    bind = bindDenseIntegers(quantized, Instructions::Avx2);
  return bind ? bind : bindXnnIntegers(quantized);
}

Bind bindXnnIntegers(const QuantizedConvolution& quantized) {
  const auto& [convolution, input, factors, output] = quantized;
  const auto& [image, result, sweep, groups, limits, weights, bias, depthwise] = convolution;
  const auto [top, right, bottom, left] = sweep.border(image);
  const auto [low, high] = limitsOf(limits, output);
  const uint32_t flags = depthwise ? XNN_FLAG_DEPTHWISE_CONVOLUTION : 0;
  const Quantization& from = *input.quantization;
  const Quantization& to = *output.quantization;
  // XNNPACK takes no smaller factors than 2^-32. That one, too, leaves nothing of any sum.
  const float least = 0x1.01p-32f * to.scales[0] / from.scales[0];
  std::vector<float> scales = factors.quantization->scales;
  // XNNPACK multiplies by the input scale and divides by the output scale again, so a raised scale
  // ends up just above its bound.
  for (float& scale : scales) scale = std::max(scale, least);
  if (input.type == kTfLiteUInt8) {
    const auto op = createXnn(
        xnn_create_convolution2d_nhwc_qu8, top, right, bottom, left, sweep.window.height, sweep.window.width,
        sweep.stride.height, sweep.stride.width, sweep.dilation.height, sweep.dilation.width, groups.count,
        groups.inputs, groups.outputs, image[3], result[3], from.zeroPoints[0], from.scales[0],
        factors.quantization->zeroPoints[0], scales[0], static_cast<const uint8_t*>(weights), bias,
        to.zeroPoints[0], to.scales[0], low, high, flags);
    // The shape is copied into the lambda, which outlives the caller's convolution. The null at
    // the end stands for no thread pool, so the work stays on the calling thread.
    return bindXnn(op, [image = image](xnn_operator_t op, const Operands& at) {
      return xnn_setup_convolution2d_nhwc_qu8(op, image[0], image[1], image[2], at.input<uint8_t>(0),
                                              at.result<uint8_t>(), nullptr);
    });
  }
  // XNNPACK reads one scale for each output channel through the bare pointer, and would run past
  // the end of a single one.
  scales.resize(result[3], scales[0]);
  const auto op = createXnn(
      xnn_create_convolution2d_nhwc_qc8, top, right, bottom, left, sweep.window.height, sweep.window.width,
      sweep.stride.height, sweep.stride.width, sweep.dilation.height, sweep.dilation.width, groups.count,
      groups.inputs, groups.outputs, image[3], result[3], from.zeroPoints[0], from.scales[0], scales.data(),
      static_cast<const int8_t*>(weights), bias, to.zeroPoints[0], to.scales[0], low, high, flags);
  return bindXnn(op, [image = image](xnn_operator_t op, const Operands& at) {
    return xnn_setup_convolution2d_nhwc_qc8(op, image[0], image[1], image[2], at.input<int8_t>(0),
                                            at.result<int8_t>(), nullptr);
  });
}

}  // namespace tflite
