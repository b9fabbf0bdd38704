#include "interpreter/Interpreter.h"

#include <xnnpack.h>

#include <algorithm>
#include <cstdio>
#include <exception>
#include <stdexcept>
#include <string>

#include "interpreter/Graph.h"
#include "interpreter/ModelFile_generated.h"
#include "interpreter/Node.h"

namespace tflite {
namespace {

constexpr uint32_t kSchemaVersion = 3;
constexpr size_t kBufferAlignment = 64;

/// Runs `action` and turns an exception into a message and a status.
template <typename Action>
TfLiteStatus report(Action action) {
  try {
    action();
    return kTfLiteOk;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "ERROR: %s\n", error.what());
    return kTfLiteError;
  }
}

TfLiteType runtimeType(file::Type type) {
  switch (type) {
    case file::Type::Float32:
      return kTfLiteFloat32;
    case file::Type::Float16:
      return kTfLiteFloat16;
    case file::Type::Int32:
      return kTfLiteInt32;
    case file::Type::UInt8:
      return kTfLiteUInt8;
    case file::Type::Int64:
      return kTfLiteInt64;
    case file::Type::String:
      return kTfLiteString;
    case file::Type::Bool:
      return kTfLiteBool;
    case file::Type::Int16:
      return kTfLiteInt16;
    case file::Type::Complex64:
      return kTfLiteComplex64;
    case file::Type::Int8:
      return kTfLiteInt8;
    case file::Type::Float64:
      return kTfLiteFloat64;
    case file::Type::Complex128:
      return kTfLiteComplex128;
  }
  throw std::runtime_error("A tensor has the unknown type " + std::to_string(static_cast<int>(type)));
}

const file::OperatorCode& operatorOf(const file::Model& model, const file::Node& node) {
  const auto* codes = model.operator_codes();
  if (!codes || node.opcode_index() >= codes->size()) throw std::runtime_error("A node has no operator");
  return *codes->Get(node.opcode_index());
}

int codeOf(const file::OperatorCode& code) {
  return std::max(static_cast<int>(code.old_code()), static_cast<int>(code.code()));
}

std::string nameOf(const file::OperatorCode& code) {
  if (code.custom_code()) return code.custom_code()->str();
  const int number = codeOf(code);
  const bool listed = number >= 0 && number <= static_cast<int>(file::Operator::MAX);
  return std::string(listed ? file::EnumNameOperator(static_cast<file::Operator>(number)) : "") + " (code " +
         std::to_string(number) + ")";
}

}  // namespace

std::unique_ptr<FlatBufferModel> FlatBufferModel::BuildFromBuffer(const char* bytes, size_t size) {
  flatbuffers::Verifier verifier(reinterpret_cast<const uint8_t*>(bytes), size);
  if (!file::VerifyModelBuffer(verifier)) {
    std::fprintf(stderr, "ERROR: The bytes are no intact .tflite model\n");
    return nullptr;
  }
  return std::unique_ptr<FlatBufferModel>(new FlatBufferModel(*file::GetModel(bytes)));
}

void Interpreter::Tensor::reshape(const std::vector<int>& newShape) {
  view.bytes = elementCount(newShape) * elementSize(view.type);
  shape = newShape;
  dims = {static_cast<int>(shape.size()), shape.data()};
}

Interpreter::Interpreter(const FlatBufferModel& model, const ops::builtin::BuiltinOpResolver& resolver)
    : model_(model), resolver_(resolver) {
  const file::Model& file = model.file();
  if (file.version() != kSchemaVersion)
    throw std::runtime_error("The model has the format version " + std::to_string(file.version()) +
                             ", not 3");
  if (!file.subgraphs() || file.subgraphs()->size() == 0 || !file.subgraphs()->Get(0)->tensors())
    throw std::runtime_error("The model has no graph");

  const file::Subgraph& graph = *file.subgraphs()->Get(0);
  tensors_ = std::vector<Tensor>(graph.tensors()->size());  // never grows: their views point into them
  for (size_t i = 0; i < tensors_.size(); ++i) read(*graph.tensors()->Get(i), tensors_[i]);
  inputs_ = toVector(graph.inputs());
  outputs_ = toVector(graph.outputs());
  for (const auto* indices : {&inputs_, &outputs_})
    for (const int index : *indices) at(index);
  for (const int input : inputs_) tensors_[input].constant = nullptr;

  if (!graph.nodes()) return;
  for (const file::Node* node : *graph.nodes()) {
    const file::OperatorCode& code = operatorOf(file, *node);
    if (!resolver.Find(codeOf(code)))
      throw std::runtime_error("The model needs the unknown operator " + nameOf(code));
  }
}

Interpreter::~Interpreter() = default;

void Interpreter::read(const file::Tensor& record, Tensor& tensor) const {
  tensor.view.type = runtimeType(record.type());
  tensor.view.name = record.name() ? record.name()->c_str() : "";
  tensor.view.allocation_type = kTfLiteArenaRw;
  tensor.reshape(toVector(record.shape()));

  const auto* buffers = model_.file().buffers();
  if (!buffers || record.buffer() >= buffers->size()) throw std::runtime_error("A tensor has no buffer");
  const auto* data = buffers->Get(record.buffer())->data();
  if (!data || data->size() == 0) return;

  const size_t element = std::max<size_t>(elementSize(tensor.view.type), 1);
  if (data->size() < tensor.view.bytes || reinterpret_cast<uintptr_t>(data->data()) % element != 0)
    throw std::runtime_error(std::string("The content of the tensor ") + tensor.view.name +
                             " does not fit it");
  tensor.constant = data->data();
  tensor.view.allocation_type = kTfLiteMmapRo;
}

Interpreter::Tensor& Interpreter::at(int index) {
  if (!tensor(index)) throw std::runtime_error("There is no tensor " + std::to_string(index));
  return tensors_[index];
}

TfLiteTensor* Interpreter::tensor(int index) {
  return index >= 0 && static_cast<size_t>(index) < tensors_.size() ? &tensors_[index].view : nullptr;
}

TfLiteStatus Interpreter::SetCustomAllocationForTensor(int index, const TfLiteCustomAllocation& allocation,
                                                       int64_t) {
  return report([&] {
    Tensor& tensor = at(index);
    if (!allocation.data || reinterpret_cast<uintptr_t>(allocation.data) % kBufferAlignment != 0)
      throw std::runtime_error(std::string("The buffer for ") + tensor.view.name +
                               " is not aligned to 64 bytes");
    if (allocation.bytes < tensor.view.bytes)
      throw std::runtime_error(std::string("The buffer for ") + tensor.view.name + " is too small");
    tensor.buffer = allocation;
    tensor.view.allocation_type = kTfLiteCustom;
    program_.reset();
  });
}

TfLiteStatus Interpreter::ResizeInputTensor(int index, const std::vector<int>& dims) {
  return report([&] {
    Tensor& tensor = at(index);
    if (tensor.constant)
      throw std::runtime_error(std::string("The constant ") + tensor.view.name + " has one shape");
    tensor.reshape(dims);
    program_.reset();
  });
}

TfLiteStatus Interpreter::AllocateTensors() {
  program_.reset();
  return report([&] {
    Graph graph = prepare();
    std::map<int, TfLiteCustomAllocation> buffers;
    for (size_t i = 0; i < tensors_.size(); ++i) {
      Tensor& tensor = tensors_[i];
      tensor.reshape(graph.values()[i].shape);
      if (!tensor.buffer.data) continue;
      if (tensor.buffer.bytes < tensor.view.bytes)
        throw std::runtime_error(std::string("The buffer of ") + tensor.view.name +
                                 " is too small for its new shape");
      buffers[static_cast<int>(i)] = tensor.buffer;
    }
    for (const auto* indices : {&inputs_, &outputs_})
      for (const int index : *indices)
        if (!buffers.count(index))
          throw std::runtime_error(std::string(at(index).view.name) + " has no buffer");
    program_ = std::make_unique<Program>(std::move(graph).compile(buffers, outputs_));
  });
}

Graph Interpreter::prepare() const {
  std::deque<Value> values;
  for (const Tensor& tensor : tensors_)
    values.push_back({tensor.view.type, tensor.shape, tensor.constant != nullptr, tensor.constant});
  for (const int input : inputs_) values[input].known = true;

  Graph graph(std::move(values));
  const file::Model& file = model_.file();
  if (const auto* nodes = file.subgraphs()->Get(0)->nodes()) {
    for (const file::Node* record : *nodes) {
      const file::OperatorCode& code = operatorOf(file, *record);
      try {
        Node node(graph, *record);
        resolver_.Find(codeOf(code))(node);
      } catch (const std::exception& error) {
        throw std::runtime_error("Cannot prepare the operator " + nameOf(code) + ": " + error.what());
      }
    }
  }
  for (const int output : outputs_)
    if (!graph.values()[output].known)
      throw std::runtime_error(std::string("Nothing writes the output ") + tensors_[output].view.name);
  return graph;
}

TfLiteStatus Interpreter::Invoke() {
  return report([&] {
    if (!program_) throw std::runtime_error("Tensors must be allocated before a run");
    for (const Task& task : program_->tasks) task();
  });
}

TfLiteStatus InterpreterBuilder::operator()(std::unique_ptr<Interpreter>* interpreter) {
  interpreter->reset();
  return report([&] {
    check(xnn_initialize(nullptr));
    interpreter->reset(new Interpreter(model_, resolver_));
  });
}

}  // namespace tflite
