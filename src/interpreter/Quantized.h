#pragma once

#include <functional>

#include "interpreter/Node.h"

/// Integers that stand for real numbers.
namespace tflite {

bool isQuantized(const Value& value);

/// What an operator does when operands or outputs of its are quantized.
enum class Quantized {
  ThroughFloats,  ///< Nothing: its operands become floats before it, and its outputs integers after it.
  Moved,          ///< It moves elements as they are while all have one scale; otherwise as above.
  Itself,         ///< It knows what to do.
};

/// Has `prepare` prepare the node, with quantized operands as the operator wants them.
void prepareQuantized(Node& node, Quantized quantized, const std::function<void(Node&)>& prepare);

}  // namespace tflite
