/*
 * Gives the operators checked access to one node of the model file: its operands, their shapes and
 * constants, and the step that computes its result. The constructor copies the operand numbers and
 * compares them with the values of the graph. The accessors build on each other, from `input` to
 * `floats` to `image`, and each adds its own checks to those before. The numbers can be redirected
 * while a node is prepared, and later calls then see the new values.
 */
#include "interpreter/Node.h"

#include <algorithm>
#include <limits>

namespace tflite {

Node::Node(Graph& graph, const file::Node& record)
    : graph_(graph),
      record_(record),
      inputs_(toVector(record.inputs())),
      outputs_(toVector(record.outputs())) {
  const int tensors = static_cast<int>(graph.values().size());
  // A negative input passes, since it marks an operand that is left out, which `has` then reports
  // as missing. An output has no such meaning and must lie in range.
  for (const int input : inputs_)
    if (input >= tensors) throw std::runtime_error("it reads a tensor that does not exist");
  for (const int output : outputs_)
    if (output < 0 || output >= tensors) throw std::runtime_error("it writes a tensor that does not exist");
  if (outputs_.empty()) throw std::runtime_error("it has no output");
}

const Value& Node::input(size_t i) const {
  if (!has(i)) throw std::runtime_error("its operand " + std::to_string(i) + " is missing");
  return graph_.value(inputs_[i]);
}

const Value& Node::output(size_t i) const {
  if (i >= outputs_.size()) throw std::runtime_error("its output " + std::to_string(i) + " is missing");
  return graph_.values()[outputs_[i]];
}

const Shape& Node::floats(size_t i) const {
  const Value& value = input(i);
  if (value.type != kTfLiteFloat32) throw std::runtime_error("it computes 32-bit floats only");
  return value.shape;
}

const Shape& Node::image(size_t i) const {
  const Shape& shape = floats(i);
  if (shape.size() != 4)
    throw std::runtime_error("its operand " + std::to_string(i) + " must have 4 dimensions");
  constexpr int kMostChannels = 1 << 16;  // XNNPACK keeps some pixels on the stack
  if (shape[3] < 1 || shape[3] > kMostChannels)
    throw std::runtime_error("its operand " + std::to_string(i) + " has no valid number of channels");
  return shape;
}

const float* Node::constantFloats(size_t i, size_t count) const {
  // The type is checked before the size. The returned pointer carries no length, so the exact
  // match with `count` is what bounds the caller's reads.
  const size_t elements = elementCount(floats(i));
  if (!input(i).constant)
    throw std::runtime_error("its operand " + std::to_string(i) + " must be a constant");
  if (elements != count) throw std::runtime_error("its operand " + std::to_string(i) + " has the wrong size");
  return static_cast<const float*>(input(i).constant);
}

std::vector<int> Node::constantInts(size_t i) const {
  const Value& value = input(i);
  const size_t count = elementCount(value.shape);
  if (value.constant && value.type == kTfLiteInt32) {
    const auto* numbers = static_cast<const int32_t*>(value.constant);
    return {numbers, numbers + count};
  }
  if (value.constant && value.type == kTfLiteInt64) {
    const auto* numbers = static_cast<const int64_t*>(value.constant);
    std::vector<int> narrowed;
    // Saturates instead of dropping the high bits: 9223372036854775807 becomes 2147483647, where a
    // plain cast would give -1.
    for (size_t k = 0; k < count; ++k)
      narrowed.push_back(static_cast<int>(
          std::clamp<int64_t>(numbers[k], std::numeric_limits<int>::min(), std::numeric_limits<int>::max())));
    return narrowed;
  }
  throw std::runtime_error("its operand " + std::to_string(i) + " must be a constant of integers");
}

int Node::constantInt(size_t i) const {
  const std::vector<int> numbers = constantInts(i);
  if (numbers.size() != 1)
    throw std::runtime_error("its operand " + std::to_string(i) + " must be one number");
  return numbers[0];
}

void Node::compute(const std::vector<size_t>& inputs, TfLiteType type, Shape shape, const Bind& bind) {
  std::vector<int> indices;
  // `at` throws for a number beyond the node's operands. `outputs_[0]` below exists because the
  // constructor refuses a node without outputs.
  for (const size_t i : inputs) indices.push_back(inputs_.at(i));
  graph_.addStep(indices, {{outputs_[0], type, std::move(shape)}}, bind);
}

std::vector<int> toVector(const flatbuffers::Vector<int32_t>* numbers) {
  return numbers ? std::vector<int>(numbers->begin(), numbers->end()) : std::vector<int>();
}

size_t dimensionOf(int axis, const Shape& shape) {
  const int rank = static_cast<int>(shape.size());
  // With rank 4, axis -1 gives 3 and -4 gives 0, while -5 gives -1 and is refused, as is 4.
  const int dimension = axis < 0 ? axis + rank : axis;
  if (dimension < 0 || dimension >= rank) throw std::runtime_error("it names a dimension that is not there");
  return dimension;
}

// The sum or product must be formed in 64 bits before the call, as one made in `int` would have
// overflowed before this test.
int dimension(int64_t size) {
  if (size > std::numeric_limits<int>::max()) throw std::runtime_error("a tensor is too large");
  return static_cast<int>(size);
}

Limits limits(file::Activation activation) {
  constexpr float infinity = std::numeric_limits<float>::infinity();
  switch (activation) {
    case file::Activation::None:
      return {-infinity, infinity};
    case file::Activation::Relu:
      return {0, infinity};
    case file::Activation::ReluN1To1:
      return {-1, 1};
    case file::Activation::Relu6:
      return {0, 6};
    // These two do not clamp to a range, so `Limits` cannot express them. Like a number outside
    // the enum, they end at the throw below.
    case file::Activation::Tanh:
    case file::Activation::SignBit:
      break;
  }
  throw std::runtime_error("it does not support its activation " +
                           std::to_string(static_cast<int>(activation)));
}

}  // namespace tflite
