#pragma once

#include <cstddef>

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
struct Convolution {
  Shape image;
  Shape result;
  Sweep sweep;
  Groups groups;
  Limits limits;
  const float* weights;  ///< [outputs, height, width, inputs], or [height, width, outputs] when `depthwise`.
  const float* bias;     ///< Null for none.
  bool depthwise;
};

/// The fastest way on this processor.
Bind bindConvolution(const Convolution& convolution);

/// XNNPACK's way, for every convolution.
Bind bindXnnConvolution(const Convolution& convolution);

/// Our own way, for processors with AVX2 and FMA: twice as fast as XNNPACK's there, but slower than what it
/// has for AVX-512. Dense convolutions give the same bits, except on the first Zen processors, where XNNPACK
/// sums in another order. Empty for the kinds that are left to XNNPACK.
Bind bindAvx2Convolution(const Convolution& convolution);

}  // namespace tflite
