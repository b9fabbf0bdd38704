/*
 * Compares this interpreter's numbers with a reference's, one layer at a time, and stops at the
 * first layer that differs too much. withAllLayers gives a network that outputs a float copy of
 * each layer, and compareLayers expects the reference's numbers for that network as `answer`,
 * joined in the same order. Each layer is then rerun as a small model of its own: on the
 * reference's operands, so that errors of earlier layers don't add up, and on our operands, to
 * show that its surroundings don't change it. What does add up over the network is returned as
 * drift.
 */
#include "Layers.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <set>
#include <stdexcept>

#include "OneNode.h"

namespace tflite::reference {
namespace {

using file::Type;

/// The content of tensors as floats. Integers that stand for real numbers are those numbers.
using Contents = std::map<int, std::vector<float>>;

// toleranceOf falls back on this when the operand next to the weights is not in `contents`, as
// with a graph input. Inputs of larger magnitude would make that tolerance too tight.
constexpr double kLargestInput = 3;  // of random networks

double largest(const std::vector<float>& numbers) {
  return reference::largest(std::vector<double>(numbers.begin(), numbers.end()));
}

// A layer here is a float or quantized 8-bit tensor whose content depends on the graph's inputs.
// Tensors are known by their index in the graph throughout.
class Layers {
 public:
  explicit Layers(const Bytes& network) {
    file::GetModel(network.data())->UnPackTo(&model_);
    for (size_t i = 0; i < graph().nodes.size(); ++i)
      for (const int output : graph().nodes[i]->outputs) makers_[output] = i;
    inputs_.insert(graph().inputs.begin(), graph().inputs.end());
    // Holds the tensors that depend on the inputs. One pass is enough only if nodes come after the
    // nodes that make their operands.
    std::set<int> changing = inputs_;
    for (const auto& node : graph().nodes) {
      const auto code = codeOf(*node);
      // These depend on the shape of their operand, not its content, so what is computed from them
      // alone counts as constant.
      if (code == file::Operator::SHAPE || code == file::Operator::RANK) continue;
      if (std::none_of(node->inputs.begin(), node->inputs.end(), [&](int i) { return changing.count(i); }))
        continue;
      for (const int output : node->outputs) {
        // Integer outputs are marked too, though they are no layers, so that dependence carries on
        // through them.
        changing.insert(output);
        if (tensor(output).type == Type::Float32 || isQuantized(output)) layers_.push_back(output);
      }
    }
  }

  const std::vector<int>& layers() const { return layers_; }
  const std::vector<int>& outputs() const { return model_.subgraphs[0]->outputs; }
  std::string nameOf(int layer) const {
    const size_t node = makers_.at(layer);
    return "node " + std::to_string(node) + ", " + EnumNameOperator(codeOf(*graph().nodes[node]));
  }

  // The copies replace the original outputs and follow the order of layers_, which compareLayers
  // relies on to match results to layers.
  Bytes withAll() const {
    ModelWriter writer(model_);
    std::vector<int> outputs;
    for (const int layer : layers_) {
      outputs.push_back(writer.addTensor("layer_" + std::to_string(layer), tensor(layer).shape));
      if (isQuantized(layer))
        writer.addNode(file::Operator::DEQUANTIZE, {layer}, outputs.back());
      else
        writer.addNode(file::Operator::CAST, {layer}, outputs.back(), file::CastOptionsT());
    }
    return writer.write(graph().inputs, outputs);
  }

  /// The numbers of an output that a run gave.
  std::vector<float> realNumbers(int index, const Result& result) const {
    // For example, -3 with scale 0.5 and zero point -10 is 0.5 * (-3 + 10) = 3.5. stored() goes
    // the other way.
    std::vector<float> numbers(result.numbers.begin(), result.numbers.end());
    if (isQuantized(index))
      for (float& number : numbers) number = scaleOf(index) * (number - zeroOf(index));
    return numbers;
  }

  /// Runs the node that makes `layer`, with its operands from `contents`.
  std::vector<float> run(int layer, const std::vector<Bytes>& inputs, const Contents& contents) const {
    std::set<size_t> nodes;
    std::set<int> operands;
    // Walks back from a node until it meets graph inputs or known contents, adding the makers of
    // other operands, such as integer tensors, to the part. Constants and absent operands (-1)
    // have no maker and end the walk. The lambda gets itself as an argument because it can't name
    // itself.
    const auto take = [&](size_t node, const auto& takeMaker) -> void {
      if (!nodes.insert(node).second) return;
      for (const int operand : graph().nodes[node]->inputs)
        if (inputs_.count(operand) || contents.count(operand))
          operands.insert(operand);
        else if (makers_.count(operand))
          takeMaker(makers_.at(operand), takeMaker);
    };
    take(makers_.at(layer), take);

    file::ModelT part;
    part.version = model_.version;
    for (const auto& code : model_.operator_codes)
      part.operator_codes.push_back(std::make_unique<file::OperatorCodeT>(*code));
    // Keeps the number of buffers, and below that of tensors, so that the indices of the full
    // model hold in the part. Only buffers that the chosen nodes read are filled.
    part.buffers.resize(model_.buffers.size());
    for (auto& buffer : part.buffers) buffer = std::make_unique<file::BufferT>();
    part.subgraphs.push_back(std::make_unique<file::SubgraphT>());
    for (const auto& tensor : graph().tensors)
      part.subgraphs[0]->tensors.push_back(std::make_unique<file::TensorT>(*tensor));
    // The set is sorted, which keeps the nodes in their original order of execution.
    for (const size_t node : nodes) {
      part.subgraphs[0]->nodes.push_back(std::make_unique<file::NodeT>(*graph().nodes[node]));
      for (const int operand : graph().nodes[node]->inputs)
        if (operand >= 0) *part.buffers[tensor(operand).buffer] = *model_.buffers[tensor(operand).buffer];
    }
    // Sparsity describes how stored data is laid out, so a tensor left without data can't keep it.
    for (auto& tensor : part.subgraphs[0]->tensors)
      if (part.buffers[tensor->buffer]->data.empty()) tensor->sparsity = nullptr;

    std::vector<Bytes> given;
    // `given` follows the sorted order of `operands`, the same order in which they are declared as
    // the part's inputs below.
    for (const int operand : operands) {
      const auto input = std::find(graph().inputs.begin(), graph().inputs.end(), operand);
      given.push_back(input != graph().inputs.end() ? inputs.at(input - graph().inputs.begin())
                                                    : stored(operand, contents.at(operand)));
    }
    const Bytes file = ModelWriter(part).write({operands.begin(), operands.end()}, {layer});
    return realNumbers(layer, reference::run(file, given).at(0));
  }

  /// By how much a layer may differ from what the reference gives for the same operands.
  double toleranceOf(int layer, const Contents& contents) const {
    // One quantization step, with a little room for float rounding.
    if (isQuantized(layer)) return 1.01 * scaleOf(layer);
    const double rounding = 1e-4 * largest(contents.at(layer)) + 1e-30;
    const auto& operands = graph().nodes[makers_.at(layer)]->inputs;
    const auto weights = std::find_if(operands.begin(), operands.end(), [&](int i) {
      return i >= 0 && isQuantized(i) && !model_.buffers[tensor(i).buffer]->data.empty();
    });
    if (weights == operands.end()) return rounding;
    // For 8-bit weights, the reference rounds the other operand to 8 bits as well.
    const auto other =
        std::find_if(operands.begin(), operands.end(), [&](int i) { return contents.count(i) != 0; });
    // If the other operand reaches 2.54, a step is 0.02. With weights whose magnitudes sum to 10,
    // that adds 0.2 to the tolerance.
    const double step = (other == operands.end() ? kLargestInput : largest(contents.at(*other))) / 127;
    return rounding + step * largestSum(*weights);
  }

 private:
  const file::SubgraphT& graph() const { return *model_.subgraphs[0]; }
  const file::TensorT& tensor(int index) const { return *graph().tensors.at(index); }
  file::Operator codeOf(const file::NodeT& node) const {
    // The old field is too narrow for newer operators and older files fill only that one, so the
    // larger of the two is the operator.
    const file::OperatorCodeT& code = *model_.operator_codes.at(node.opcode_index);
    return static_cast<file::Operator>(
        std::max(static_cast<int>(code.old_code), static_cast<int>(code.code)));
  }

  bool isQuantized(int index) const {
    const file::TensorT& record = tensor(index);
    return record.quantization && !record.quantization->scale.empty() &&
           (record.type == Type::Int8 || record.type == Type::UInt8);
  }
  float scaleOf(int index) const { return tensor(index).quantization->scale[0]; }
  float zeroOf(int index) const {
    const auto& zeros = tensor(index).quantization->zero_point;
    return zeros.empty() ? 0 : static_cast<float>(zeros[0]);
  }

  /// Of the magnitudes of the weights that make one output.
  double largestSum(int weights) const {
    const file::TensorT& record = tensor(weights);
    const Bytes& content = model_.buffers[record.buffer]->data;
    const auto& scales = record.quantization->scale;
    // The number of elements between one channel and the next. For shape {2, 3} quantized along
    // dimension 0 it is 3, so element 4 is in channel 4 / 3 % 2 = 1. With a single scale, all
    // weights fall into one sum, which can only widen the tolerance.
    size_t inner = 1;
    for (size_t i = record.quantization->quantized_dimension + 1; i < record.shape.size(); ++i)
      inner *= record.shape[i];
    std::vector<double> sums(scales.size());
    for (size_t i = 0; i < content.size(); ++i) {
      const size_t channel = i / inner % scales.size();
      sums[channel] += scales[channel] * std::abs(static_cast<int8_t>(content[i]));
    }
    return *std::max_element(sums.begin(), sums.end());
  }

  // `numbers` must be real numbers of a layer, since anything not quantized is written as 32-bit
  // floats. A negative integer wraps to the byte of its int8 form: 3.5 with scale 0.5 and zero
  // point -10 gives -3, stored as 253.
  Bytes stored(int index, const std::vector<float>& numbers) const {
    Bytes bytes(numbers.size());
    if (isQuantized(index)) {
      for (size_t i = 0; i < numbers.size(); ++i)
        bytes[i] = static_cast<uint8_t>(std::lround(numbers[i] / scaleOf(index) + zeroOf(index)));
      return bytes;
    }
    bytes.resize(numbers.size() * sizeof(float));
    std::memcpy(bytes.data(), numbers.data(), bytes.size());
    return bytes;
  }

  file::ModelT model_;
  std::map<int, size_t> makers_;
  std::set<int> inputs_;
  std::vector<int> layers_;
};

// Returns an empty string if the numbers agree, otherwise the first mismatch. Equality is tested
// first because the difference of two equal infinities is NaN, which no tolerance admits. A
// tolerance of 0 asks for equal numbers.
std::string difference(const std::vector<float>& ours, const std::vector<float>& theirs, double tolerance) {
  if (ours.size() != theirs.size())
    return std::to_string(ours.size()) + " numbers, not " + std::to_string(theirs.size());
  for (size_t i = 0; i < ours.size(); ++i) {
    const bool same = ours[i] == theirs[i] || (std::isnan(ours[i]) && std::isnan(theirs[i])) ||
                      std::abs(ours[i] - theirs[i]) <= tolerance;
    if (!same)
      return "[" + std::to_string(i) + "] is " + std::to_string(ours[i]) + ", not " +
             std::to_string(theirs[i]) + " +- " + std::to_string(tolerance);
  }
  return "";
}

}  // namespace

Bytes withAllLayers(const Bytes& network) { return Layers(network).withAll(); }

Comparison compareLayers(const Bytes& network, const std::vector<Bytes>& inputs,
                         const std::vector<float>& answer) {
  const Layers layers(network);
  const std::vector<Result> all = run(layers.withAll(), inputs);
  Contents ours, theirs;
  auto next = answer.begin();
  for (size_t i = 0; i < all.size(); ++i) {
    const auto count = static_cast<ptrdiff_t>(all[i].numbers.size());
    // Checked before the slice is taken, so that `next` can't pass the end of `answer`.
    if (answer.end() - next < count) return {"the reference has fewer numbers"};
    ours[layers.layers()[i]] = {all[i].numbers.begin(), all[i].numbers.end()};
    theirs[layers.layers()[i]] = {next, next + count};
    next += count;
  }
  if (next != answer.end()) return {"the reference has more numbers"};

  for (const int layer : layers.layers()) {
    const std::string apart =
        difference(layers.run(layer, inputs, theirs), theirs[layer], layers.toleranceOf(layer, theirs));
    if (!apart.empty()) return {layers.nameOf(layer) + apart};
    // Tolerance 0, as the same kernel on the same operands must give the same numbers alone as
    // among the other layers.
    const std::string alone = difference(ours[layer], layers.run(layer, inputs, ours), 0);
    if (!alone.empty()) return {layers.nameOf(layer) + " within the network" + alone};
  }
  Comparison comparison;
  // The unchanged network must match as well, which shows that exposing the layers as outputs
  // didn't alter the results.
  const std::vector<Result> whole = run(network, inputs);
  for (size_t i = 0; i < whole.size(); ++i) {
    const int output = layers.outputs()[i];
    // Outputs that are no layers, such as integer ones, have nothing to be compared with.
    if (!ours.count(output)) continue;
    const std::string apart = difference(layers.realNumbers(output, whole[i]), ours[output], 0);
    if (!apart.empty()) return {"output " + std::to_string(i) + " of the network" + apart};
    std::vector<float> drift = ours[output];
    for (size_t k = 0; k < drift.size(); ++k) drift[k] -= theirs[output][k];
    // Relative to the largest reference number: a difference of 0.02 where that is 4 gives 0.005.
    // The floor avoids division by zero for outputs that are all zero.
    comparison.drift = std::max(comparison.drift, largest(drift) / std::max(largest(theirs[output]), 1e-30));
  }
  return comparison;
}

}  // namespace tflite::reference
