#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "interpreter/Graph.h"
#include "interpreter/Node.h"
#include "interpreter/Sweep.h"

namespace tflite {

struct Groups {
  size_t count;
  size_t inputs;   ///< Channels of each.
  size_t outputs;  ///< The same.
};

/// What a convolution computes. Weights and biases are only read while it is bound.
template <typename Weight, typename Bias>
struct ConvolutionOf {
  Shape image;
  Shape result;
  Sweep sweep;
  Groups groups;
  Limits limits;
  const Weight* weights;  ///< [outputs, height, width, inputs], or [height, width, outputs] when `depthwise`.
  const Bias* bias;       ///< Null for none.
  bool depthwise;
};
using Convolution = ConvolutionOf<float, float>;

/// The same of 8-bit numbers, whose type and scales are those of `input`, `factors` and `output`. The biases
/// have the scales of the products.
struct QuantizedConvolution {
  ConvolutionOf<void, int32_t> convolution;
  const Value& input;
  const Value& factors;
  const Value& output;
};

/// A product of a matrix, whose rows become pixels, with another one that has a row for each output. The
/// second one is still to be given, as its weights.
Convolution connection(int rows, int inputs, int outputs, file::Activation activation);

/// The fastest way on this processor.
Bind bindConvolution(const Convolution& convolution);

/// XNNPACK's way, for every convolution.
Bind bindXnnConvolution(const Convolution& convolution);

/// Our own way, for processors with AVX2 and FMA: twice as fast as XNNPACK's there, but slower than what it
/// has for AVX-512. Dense convolutions give the same bits, except on the first Zen processors, where XNNPACK
/// sums in another order. Empty for the kinds that are left to XNNPACK.
Bind bindAvx2Convolution(const Convolution& convolution);

/// What turns the sums of integer products into integers: each output has its own factor.
struct Requantization {
  std::vector<float> factors;
  int zeroPoint;
  int low;
  int high;
};
Requantization requantizationOf(const QuantizedConvolution& quantized);

/// The fastest way on this processor. Null when there is none: then it must be computed in floats.
Bind bindQuantizedConvolution(const QuantizedConvolution& quantized);

/// XNNPACK's way.
Bind bindXnnIntegers(const QuantizedConvolution& quantized);

enum class Instructions { Avx2, Avx512Vnni };

/// Our own way, with the same bits: 1.5 times as fast as XNNPACK's. Empty for the kinds that are left to it.
Bind bindDenseIntegers(const QuantizedConvolution& quantized, Instructions instructions);

}  // namespace tflite
