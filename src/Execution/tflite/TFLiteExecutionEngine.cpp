#include "Execution/tflite/TFLiteExecutionEngine.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <map>
#include <stdexcept>
#include <string>

#include "interpreter/Interpreter.h"
#include "log/Log.h"

namespace vesk::tflite {
namespace {

TensorType tensorType(TfLiteType type) {
  switch (type) {
    case kTfLiteNoType:
      return TensorType::None;
    case kTfLiteFloat32:
      return TensorType::Float32;
    case kTfLiteInt32:
      return TensorType::Int32;
    case kTfLiteUInt8:
      return TensorType::UInt8;
    case kTfLiteInt64:
      return TensorType::Int64;
    case kTfLiteInt16:
      return TensorType::Int16;
    case kTfLiteComplex64:
      return TensorType::Complex64;
    case kTfLiteInt8:
      return TensorType::Int8;
    case kTfLiteFloat16:
      return TensorType::Float16;
    case kTfLiteFloat64:
      return TensorType::Float64;
    case kTfLiteString:
      throw std::runtime_error("Unsupported kTfLiteString tensor type.");
    case kTfLiteBool:
      throw std::runtime_error("Unsupported kTfLiteBool tensor type.");
    case kTfLiteComplex128:
      throw std::runtime_error("Unsupported kTfLiteComplex128 tensor type.");
  }
  throw std::runtime_error("Unknown tensor type.");
}

std::vector<int32_t> dimsOf(const TfLiteTensor& tensor) {
  return {tensor.dims->data, tensor.dims->data + tensor.dims->size};
}

/// Why the runtime refuses a network belongs in our log.
class LogReporter : public ::tflite::ErrorReporter {
 public:
  int Report(const char* format, va_list arguments) override {
    va_list again;
    va_copy(again, arguments);
    std::string message(std::max(std::vsnprintf(nullptr, 0, format, arguments), 0), ' ');
    std::vsnprintf(message.data(), message.size() + 1, format, again);
    va_end(again);
    VESK_LOG_ERROR(console, "[tflite] {}", message);
    return static_cast<int>(message.size());
  }
};

/// The operators of every engine of the process.
const ::tflite::ops::builtin::BuiltinOpResolver& operators() {
  static const ::tflite::ops::builtin::BuiltinOpResolver resolver;
  return resolver;
}

}  // namespace

class TFLiteExecutionEngine : public ExecutionEngine {
 public:
  bool load_graph(const std::vector<uint8_t>& model, const ITensorMetadata& metadata, TensorMap& tensors);

  bool reshape_tensor(const std::string& identifier, const std::vector<int32_t>& dims,
                      TensorMap& tensors) override;
  bool is_ready() const override { return model_ && interpreter_; }
  bool run() override;

 private:
  /// An input or output of the interpreter, and the buffer that it was last given.
  struct Binding {
    bool isStale() const { return tensor->tensor().data != data || tensor->tensor().byteSize() != bytes; }

    std::string identifier;
    std::shared_ptr<OwningTensor> tensor = nullptr;
    const void* data = nullptr;
    uint64_t bytes = 0;
  };

  void index_tflite_index_against_unique_identifier(int index, const ITensorMetadata& metadata);
  bool allocate_tensors(TensorMap& tensors);
  void create_user_backed_buffer(int index, TensorMap& tensors);
  void index_passthrough_tensors(TensorMap& tensors, const ITensorMetadata& metadata);
  void bind(int index);
  bool follow_resized_tensors();
  void rebind();
  void reset();

  // Destroyed from the last to the first: the later ones point into those before them.
  LogReporter reporter_;
  TensorStorage modelBytes_;
  std::map<int, Binding> bindings_;  // by tensor index
  std::unique_ptr<::tflite::FlatBufferModel> model_;
  std::unique_ptr<::tflite::Interpreter> interpreter_;
};

bool TFLiteExecutionEngine::load_graph(const std::vector<uint8_t>& model, const ITensorMetadata& metadata,
                                       TensorMap& tensors) {
  modelBytes_.assign(model.begin(), model.end());
  model_ = ::tflite::FlatBufferModel::BuildFromBuffer(reinterpret_cast<const char*>(modelBytes_.data()),
                                                      modelBytes_.size(), &reporter_);
  if (!model_) {
    VESK_LOG_ERROR(console, "failed to load TFLite model");
    return false;
  }
  const TfLiteStatus status = ::tflite::InterpreterBuilder(*model_, operators())(&interpreter_);
  if (status != kTfLiteOk || !interpreter_) {
    VESK_LOG_ERROR(console, "InterpreterBuilder returned status {}, interpreter is {}",
                   static_cast<int>(status), static_cast<const void*>(interpreter_.get()));
    reset();
    return false;
  }
  for (const auto* indices : {&interpreter_->inputs(), &interpreter_->outputs()})
    for (const int index : *indices) index_tflite_index_against_unique_identifier(index, metadata);

  if (!allocate_tensors(tensors)) {
    VESK_LOG_ERROR(console, "TFLite failed to allocate tensors");
    reset();
    return false;
  }
  index_passthrough_tensors(tensors, metadata);
  return true;
}

void TFLiteExecutionEngine::reset() {
  interpreter_.reset();
  model_.reset();
  bindings_.clear();
}

void TFLiteExecutionEngine::index_tflite_index_against_unique_identifier(int index,
                                                                         const ITensorMetadata& metadata) {
  const TfLiteTensor* tensor = interpreter_->tensor(index);
  if (!tensor) throw std::runtime_error("Invalid tensor: " + std::to_string(index));
  if (!tensor->name || !*tensor->name)
    throw std::runtime_error("Unnamed tensors are not supported: " + std::to_string(index));

  const std::string identifier = metadata.GetUniqueIdentifier(tensor->name);
  // Converters rename tensors: "serving_default_input_image:0".
  if (identifier.find('|') == std::string::npos)
    VESK_LOG_WARN(console, "[tflite] The metadata file doesn't describe the network's tensor {}",
                  tensor->name);
  if (!bindings_.try_emplace(index, Binding{identifier}).second)
    VESK_LOG_WARN(console, "Duplicate tensor index: {} - {}", index, identifier);
}

bool TFLiteExecutionEngine::allocate_tensors(TensorMap& tensors) {
  try {
    for (const auto* indices : {&interpreter_->inputs(), &interpreter_->outputs()})
      for (const int index : *indices) create_user_backed_buffer(index, tensors);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "[tflite] Error allocating tensors: {}", error.what());
    return false;
  }
  return interpreter_->AllocateTensors() == kTfLiteOk;
}

void TFLiteExecutionEngine::create_user_backed_buffer(int index, TensorMap& tensors) {
  const TfLiteTensor& tensor = *interpreter_->tensor(index);
  Binding& binding = bindings_.at(index);
  const auto shared = tensors.find(binding.identifier);
  if (shared != tensors.end()) {
    VESK_LOG_DEBUG(console, "[tflite] {} Already allocated! assign the same block of memory",
                   binding.identifier);
    binding.tensor = shared->second;
  } else {
    VESK_LOG_DEBUG(console, "[tflite] Allocating tensor name: {}, unique identifier: {}", tensor.name,
                   binding.identifier);
    binding.tensor = std::make_shared<OwningTensor>(tensorType(tensor.type), dimsOf(tensor));
    tensors.emplace(binding.identifier, binding.tensor);
  }
  bind(index);
}

/// Has the interpreter compute in the buffer of the tensor.
void TFLiteExecutionEngine::bind(int index) {
  TfLiteTensor& tensor = *interpreter_->tensor(index);
  Binding& binding = bindings_.at(index);
  const Tensor& buffer = binding.tensor->tensor();
  if (buffer.byteSize() != tensor.bytes)
    throw std::runtime_error(std::string("Mismatch in tensor allocation size for tensor: ") + tensor.name);

  tensor.allocation_type = kTfLiteCustom;
  if (interpreter_->SetCustomAllocationForTensor(index, {buffer.data, tensor.bytes}, 0) != kTfLiteOk)
    throw std::runtime_error(std::string("Unable to set custom tensor buffer for tensor: ") + tensor.name);
  binding.data = buffer.data;
  binding.bytes = buffer.byteSize();
}

/// A network may hand an input through as an output. That is one tensor of the interpreter, known by the
/// input's identifier: the output's becomes another name for it.
void TFLiteExecutionEngine::index_passthrough_tensors(TensorMap& tensors, const ITensorMetadata& metadata) {
  const std::vector<TensorInfo> inputs = metadata.GetTensorsByDirection(TensorDirection::Input);
  for (const TensorInfo& output : metadata.GetTensorsByDirection(TensorDirection::Output)) {
    const std::string identifier = make_unique_identifier(output.class_, output.format);
    if (tensors.count(identifier)) continue;

    const auto input = std::find_if(inputs.begin(), inputs.end(), [&](const TensorInfo& candidate) {
      return candidate.name == output.name;
    });
    if (input == inputs.end()) {
      VESK_LOG_WARN(console, "[tflite] No passthrough tensor found for unallocated output tensor: {}",
                    identifier);
      continue;
    }
    const std::string source = make_unique_identifier(input->class_, input->format);
    VESK_LOG_DEBUG(console, "[tflite] Indexing output {} to input {}", identifier, source);
    const auto found = tensors.find(source);
    if (found == tensors.end()) throw std::out_of_range("invalid unordered_map<K, T> key");
    tensors.emplace(identifier, std::shared_ptr<OwningTensor>(found->second));
  }
}

bool TFLiteExecutionEngine::reshape_tensor(const std::string& identifier, const std::vector<int32_t>& dims,
                                           TensorMap&) {
  if (!is_ready()) return false;
  const auto found = std::find_if(bindings_.begin(), bindings_.end(), [&](const auto& binding) {
    return binding.second.identifier == identifier;
  });
  if (found == bindings_.end()) return false;

  try {
    if (interpreter_->ResizeInputTensor(found->first, dims) != kTfLiteOk)
      throw std::runtime_error("Could not resize input tensor " + identifier);
    // The same tensor stays in the map, zeroed, so that other engines that use it notice.
    OwningTensor& tensor = *found->second.tensor;
    tensor.resize({0});
    tensor.resize(dims);
    rebind();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Error reshaping tensor: {}", error.what());
    return false;
  }
  return interpreter_->AllocateTensors() == kTfLiteOk;
}

bool TFLiteExecutionEngine::run() {
  return is_ready() && follow_resized_tensors() && interpreter_->Invoke() == kTfLiteOk;
}

/// Another engine may have resized a tensor that this one shares.
bool TFLiteExecutionEngine::follow_resized_tensors() {
  if (std::none_of(bindings_.begin(), bindings_.end(),
                   [](const auto& entry) { return entry.second.isStale(); }))
    return true;
  try {
    rebind();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "[tflite] Error allocating tensors: {}", error.what());
    return false;
  }
  return interpreter_->AllocateTensors() == kTfLiteOk;
}

/// Binds every tensor again, with the size that its buffer has now.
void TFLiteExecutionEngine::rebind() {
  for (const auto& [index, binding] : bindings_) {
    const Tensor& tensor = binding.tensor->tensor();
    if (tensor.byteSize() != interpreter_->tensor(index)->bytes)
      interpreter_->ResizeInputTensor(index, tensor.dims);
    bind(index);
  }
}

std::shared_ptr<ExecutionEngine> create_execution_engine(const std::vector<uint8_t>& model,
                                                         const ITensorMetadata& metadata,
                                                         TensorMap& tensors) {
  const auto engine = std::make_shared<TFLiteExecutionEngine>();
  return engine->load_graph(model, metadata, tensors) ? engine : nullptr;
}

}  // namespace vesk::tflite
