#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "interpreter/Graph.h"
#include "interpreter/ModelFile_generated.h"
#include "interpreter/Xnnpack.h"

/// What the operators are written with: their node of the model file, and XNNPACK's operators as steps.
namespace tflite {

/// One node while it is prepared. Operands are numbered as in the file. Everything throws what is wrong.
class Node {
 public:
  Node(Graph& graph, const file::Node& record);

  size_t inputs() const { return inputs_.size(); }
  bool has(size_t i) const { return i < inputs_.size() && inputs_[i] >= 0; }
  const Value& input(size_t i) const;

  size_t outputs() const { return outputs_.size(); }
  /// What the file says of an output. Its shape is what the converter expected.
  const Value& output(size_t i = 0) const;

  /// The shape of an operand that must hold floats.
  const Shape& floats(size_t i) const;
  /// The same with height, width and channels: [batch, height, width, channels].
  const Shape& image(size_t i) const;
  /// An image of any type.
  const Shape& anyImage(size_t i) const;

  /// The content of a constant operand, which must have `count` elements.
  const float* constantFloats(size_t i, size_t count) const;
  /// The same of 32-bit or 64-bit integers, such as a shape or axes.
  std::vector<int> constantInts(size_t i) const;
  int constantInt(size_t i) const;

  /// Without options in the file, they have their defaults.
  template <typename Options>
  typename Options::NativeTableType options() const {
    typename Options::NativeTableType options;
    if (const Options* written = record_.options_as<Options>()) written->UnPackTo(&options);
    return options;
  }

  /// Computes the node's first output from the operands `inputs`.
  void compute(const std::vector<size_t>& inputs, TfLiteType type, Shape shape, const Bind& bind);
  /// The same from its first operand and in floats.
  void compute(Shape shape, const Bind& bind) { compute({0}, kTfLiteFloat32, std::move(shape), bind); }

  Graph& graph() { return graph_; }
  int inputIndex(size_t i) const { return inputs_.at(i); }
  int outputIndex(size_t i = 0) const { return outputs_.at(i); }

  /// Has the node read or write another value of the graph in place of its own.
  void readFrom(size_t i, int value) { inputs_.at(i) = value; }
  void writeTo(size_t i, int value) { outputs_.at(i) = value; }

 private:
  Graph& graph_;
  const file::Node& record_;
  std::vector<int> inputs_;
  std::vector<int> outputs_;
};

using XnnOperator = std::shared_ptr<xnn_operator>;

template <typename Create, typename... Arguments>
XnnOperator createXnn(Create create, Arguments... arguments) {
  xnn_operator_t created = nullptr;
  check(create(arguments..., &created));
  return {created, xnn_delete_operator};
}

/// Sets an operator up for the addresses of a step, once, then runs it each time.
template <typename Setup>
Bind bindXnn(XnnOperator op, Setup setup) {
  return [op = std::move(op), setup](const Operands& operands) -> Task {
    check(setup(op.get(), operands));
    return [op] { check(xnn_run_operator(op.get(), nullptr)); };
  };
}

/// For XNNPACK's operators on rows of channels, here `rows` of as many channels as `op` was made for.
template <typename Input, typename Output, typename Setup>
Bind bindRows(const XnnOperator& op, size_t rows, Setup setup) {
  return bindXnn(op, [rows, setup](xnn_operator_t op, const Operands& at) {
    return setup(op, rows, at.input<Input>(0), at.result<Output>(), nullptr);
  });
}

/// A list of the model file, empty when the file has none.
std::vector<int> toVector(const flatbuffers::Vector<int32_t>* numbers);

/// The dimension that an axis names: negative ones count from the last.
size_t dimensionOf(int axis, const Shape& shape);

/// Throws when the size is too large for a dimension.
int dimension(int64_t size);

struct Limits {
  float low;
  float high;
};
Limits limits(file::Activation activation);

}  // namespace tflite
