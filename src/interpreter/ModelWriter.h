#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "interpreter/ModelFile_generated.h"

namespace tflite {

/// Writes a network as a .tflite file. Tensors are numbered as they are added; nodes run in the order in
/// which they are added.
class ModelWriter {
 public:
  ModelWriter();
  /// Goes on with a network that exists.
  explicit ModelWriter(const file::ModelT& model) : model_(model) {}

  /// `signature` has -1 for dims that may change; without one, none may.
  int addTensor(const std::string& name, const std::vector<int>& shape, file::Type type = file::Type::Float32,
                const std::vector<int>& signature = {});

  /// What a recurrent operator remembers from run to run.
  int addMemory(const std::vector<int>& shape, file::Type type = file::Type::Float32);

  /// One scale and zero point for the tensor, or one for each index along a dimension.
  void quantize(int tensor, const std::vector<float>& scales, const std::vector<int64_t>& zeroPoints,
                int dimension = 0);

  /// For a constant that was added with fewer elements than its shape has.
  void setSparsity(int tensor, file::SparsityT sparsity) {
    model_.subgraphs[0]->tensors[tensor]->sparsity = std::make_unique<file::SparsityT>(std::move(sparsity));
  }

  void rename(int tensor, const std::string& name) { model_.subgraphs[0]->tensors[tensor]->name = name; }

  template <typename Element>
  int addConstant(const std::vector<int>& shape, const std::vector<Element>& content, file::Type type) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(content.data());
    return addConstant(shape, type, {bytes, bytes + content.size() * sizeof(Element)});
  }
  int addConstant(const std::vector<int>& shape, const std::vector<float>& content) {
    return addConstant(shape, content, file::Type::Float32);
  }
  int addConstant(const std::vector<int>& shape, file::Type type, std::vector<uint8_t> bytes);
  /// A list of integers, such as a shape or axes.
  int addConstant(const std::vector<int>& content) {
    return addConstant({static_cast<int>(content.size())}, content, file::Type::Int32);
  }

  void addNode(file::Operator code, const std::vector<int>& inputs, const std::vector<int>& outputs,
               file::OptionsUnion options = {});
  /// For the node that was added last.
  void setIntermediates(const std::vector<int>& tensors) {
    model_.subgraphs[0]->nodes.back()->intermediates = tensors;
  }
  template <typename Options>
  void addNode(file::Operator code, const std::vector<int>& inputs, const std::vector<int>& outputs,
               Options options) {
    file::OptionsUnion any;
    any.Set(std::move(options));
    addNode(code, inputs, outputs, std::move(any));
  }
  template <typename... Options>
  void addNode(file::Operator code, const std::vector<int>& inputs, int output, Options... options) {
    addNode(code, inputs, std::vector<int>{output}, std::move(options)...);
  }

  std::vector<uint8_t> write(const std::vector<int>& inputs, const std::vector<int>& outputs);

 private:
  file::ModelT model_;
};

}  // namespace tflite
