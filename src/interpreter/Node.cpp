#include "interpreter/Node.h"

#include <limits>

namespace tflite {

Node::Node(Graph& graph, const file::Node& record)
    : graph_(graph), record_(record), inputs_(toVector(record.inputs())) {
  const int tensors = static_cast<int>(graph.values().size());
  for (const int input : inputs_)
    if (input >= tensors) throw std::runtime_error("it reads a tensor that does not exist");

  if (!record.outputs() || record.outputs()->size() != 1) throw std::runtime_error("it must have one output");
  output_ = record.outputs()->Get(0);
  if (output_ < 0 || output_ >= tensors) throw std::runtime_error("it writes a tensor that does not exist");
}

const Value& Node::input(size_t i) const {
  if (!has(i)) throw std::runtime_error("its operand " + std::to_string(i) + " is missing");
  return graph_.value(inputs_[i]);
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
  const size_t elements = elementCount(floats(i));
  if (!input(i).constant)
    throw std::runtime_error("its operand " + std::to_string(i) + " must be a constant");
  if (elements != count) throw std::runtime_error("its operand " + std::to_string(i) + " has the wrong size");
  return static_cast<const float*>(input(i).constant);
}

std::vector<int> Node::constantInts(size_t i) const {
  if (!has(i)) throw std::runtime_error("its operand " + std::to_string(i) + " is missing");
  const Value& value = graph_.values()[inputs_[i]];
  const bool empty = value.bytes() == 0;  // the file has no content for an empty list
  if (value.type != kTfLiteInt32 || !(value.constant || empty))
    throw std::runtime_error("its operand " + std::to_string(i) + " must be a constant of 32-bit integers");
  const int* data = static_cast<const int*>(value.constant);
  return {data, data + elementCount(value.shape)};
}

void Node::compute(const std::vector<size_t>& inputs, TfLiteType type, Shape shape, const Bind& bind) {
  std::vector<int> indices;
  for (const size_t i : inputs) indices.push_back(inputs_.at(i));
  graph_.addStep(indices, output_, type, std::move(shape), bind);
}

std::vector<int> toVector(const flatbuffers::Vector<int32_t>* numbers) {
  return numbers ? std::vector<int>(numbers->begin(), numbers->end()) : std::vector<int>();
}

size_t dimensionOf(int axis, const Shape& shape) {
  const int rank = static_cast<int>(shape.size());
  const int dimension = axis < 0 ? axis + rank : axis;
  if (dimension < 0 || dimension >= rank) throw std::runtime_error("it names a dimension that is not there");
  return dimension;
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
  }
  throw std::runtime_error("its activation " + std::to_string(static_cast<int>(activation)) + " is unknown");
}

}  // namespace tflite
