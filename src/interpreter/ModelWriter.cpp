/*
 * Builds a network as a tree of objects in memory and serializes it with FlatBuffers at the end.
 * Everything goes into the first subgraph. Tensors, buffers and operator codes refer to each other
 * by their position in lists that are only appended to, so an index stays valid once it has been
 * handed out.
 */
#include "interpreter/ModelWriter.h"

#include <algorithm>
#include <memory>
#include <utility>

namespace tflite {

ModelWriter::ModelWriter() {
  model_.version = 3;
  model_.subgraphs.push_back(std::make_unique<file::SubgraphT>());
  model_.buffers.push_back(std::make_unique<file::BufferT>());  // the empty one of tensors without content
}

int ModelWriter::addTensor(const std::string& name, const std::vector<int>& shape, file::Type type,
                           const std::vector<int>& signature) {
  auto tensor = std::make_unique<file::TensorT>();
  tensor->name = name;
  tensor->shape = shape;
  tensor->type = type;
  tensor->shape_signature = signature;
  auto& tensors = model_.subgraphs[0]->tensors;
  tensors.push_back(std::move(tensor));
  return static_cast<int>(tensors.size()) - 1;
}

int ModelWriter::addMemory(const std::vector<int>& shape, file::Type type) {
  const int index = addTensor("memory", shape, type);
  // Its buffer index is left at the default, so the file holds no content for it.
  model_.subgraphs[0]->tensors[index]->is_variable = true;
  return index;
}

int ModelWriter::addConstant(const std::vector<int>& shape, file::Type type, std::vector<uint8_t> bytes) {
  const int index = addTensor("constant_" + std::to_string(model_.buffers.size()), shape, type);
  // The number of buffers before the new one is added is the index it will get. Buffer 0 is the
  // empty one, so in a network begun here the first constant is "constant_1" and uses buffer 1.
  model_.subgraphs[0]->tensors[index]->buffer = static_cast<uint32_t>(model_.buffers.size());
  model_.buffers.push_back(std::make_unique<file::BufferT>());
  model_.buffers.back()->data = std::move(bytes);
  return index;
}

void ModelWriter::quantize(int tensor, const std::vector<float>& scales,
                           const std::vector<int64_t>& zeroPoints, int dimension) {
  auto quantization = std::make_unique<file::QuantizationT>();
  quantization->scale = scales;
  quantization->zero_point = zeroPoints;
  quantization->quantized_dimension = dimension;
  model_.subgraphs[0]->tensors[tensor]->quantization = std::move(quantization);
}

void ModelWriter::addNode(file::Operator code, const std::vector<int>& inputs,
                          const std::vector<int>& outputs, file::OptionsUnion options) {
  auto& codes = model_.operator_codes;
  const auto known =
      std::find_if(codes.begin(), codes.end(), [&](const auto& entry) { return entry->code == code; });
  // Taken before the list grows, which may invalidate the iterator. For an unknown code it equals
  // the old size, which is where the new entry lands.
  const auto index = static_cast<uint32_t>(known - codes.begin());
  if (known == codes.end()) {
    codes.push_back(std::make_unique<file::OperatorCodeT>());
    codes.back()->code = code;
    // The old field is a signed byte, so a code such as 130 is stored there as 127 and in full in
    // the other field.
    codes.back()->old_code = static_cast<int8_t>(std::min(static_cast<int>(code), 127));
    if (code == file::Operator::BROADCAST_TO) codes.back()->version = 2;  // there never was a first one
  }
  auto node = std::make_unique<file::NodeT>();
  node->opcode_index = index;
  node->inputs = inputs;
  node->outputs = outputs;
  node->options = std::move(options);
  model_.subgraphs[0]->nodes.push_back(std::move(node));
}

std::vector<uint8_t> ModelWriter::write(const std::vector<int>& inputs, const std::vector<int>& outputs) {
  model_.subgraphs[0]->inputs = inputs;
  model_.subgraphs[0]->outputs = outputs;
  flatbuffers::FlatBufferBuilder builder;
  file::FinishModelBuffer(builder, file::Model::Pack(builder, &model_));
  // Copies the bytes, as the builder frees its own on return.
  return {builder.GetBufferPointer(), builder.GetBufferPointer() + builder.GetSize()};
}

}  // namespace tflite
