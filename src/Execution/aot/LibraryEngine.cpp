#include "Execution/aot/LibraryEngine.h"

#include <charconv>
#include <limits>
#include <stdexcept>
#include <string_view>

#include "config/Config.h"
#include "log/Log.h"

namespace vesk::aot {
namespace {

constexpr std::string_view kImageClass = "input_image";

TensorType typeOf(const TensorDescription& description) {
  switch (description.element_kind) {
    case 0:
      return TensorType::Float32;
    case 1:
      return TensorType::UInt8;
  }
  return TensorType::None;
}

std::vector<int32_t> dimsOf(const TensorDescription& description) {
  std::vector<int32_t> dims;
  for (uint64_t i = 0; i < description.rank; ++i) {
    if (description.dims[i] > std::numeric_limits<int32_t>::max())
      throw std::length_error("A tensor of the AOT model is too large");
    dims.push_back(static_cast<int32_t>(description.dims[i]));
  }
  return dims;
}

bool isImage(std::string_view class_) { return class_.substr(0, kImageClass.size()) == kImageClass; }

/// The number at the end of a class like "input_image_1".
int32_t imageNumber(std::string_view class_) {
  const std::string_view digits = class_.substr(kImageClass.size() + 1);
  if (class_[kImageClass.size()] != '_' || digits.empty() ||
      digits.find_first_not_of("0123456789") != std::string_view::npos)
    throw std::runtime_error("Malformed input tensor class name: " + std::string(class_));

  int32_t number = 0;
  if (std::from_chars(digits.begin(), digits.end(), number).ec != std::errc())
    throw std::out_of_range("stoi argument out of range");
  return number;
}

/// Finds the image inputs: a single "input_image", or "input_image_0", "input_image_1" and so on in any
/// order.
std::map<int32_t, size_t> findImageInputs(const TensorDescriptionList& inputs) {
  std::map<int32_t, size_t> images;
  bool combined = false;
  for (size_t i = 0; i < inputs.count; ++i) {
    const std::string_view class_ = inputs.items[i].class_;
    if (!isImage(class_)) continue;
    if (combined && class_ != kImageClass)
      throw std::runtime_error(
          "Combined image input tensor class has already been added, there cannot be any numbered ones");
    if (!images.empty() && class_ == kImageClass)
      throw std::runtime_error("If an un-numbered input tensor class is given, there can be no others");

    combined = class_ == kImageClass;
    if (!images.emplace(combined ? 0 : imageNumber(class_), i).second)
      throw std::runtime_error("Tried to assign an index to the same input image tensor twice");
  }

  const auto count = static_cast<int32_t>(images.size());
  if (count > std::numeric_limits<uint8_t>::max() || (count > 0 && images.rbegin()->first != count - 1))
    throw std::runtime_error("The image inputs of an AOT model must be numbered from 0 to at most 254");
  return images;
}

}  // namespace

int32_t LibraryEngine::threadsToUse(std::optional<int32_t> ofModel) {
  VESK_LOG_DEBUG(console, "The thread count from the metadata is {}", ofModel.value_or(-1));
  const auto ofUser = Config::Reread().get(settings::kNumModelCpuThreads);
  return ofUser ? *ofUser : ofModel.value_or(1);
}

bool LibraryEngine::bind_tensors(const TensorDescriptionList& inputs, const TensorDescriptionList& outputs,
                                 const ParameterMap& parameters) {
  metadata_ = std::make_shared<AOTMetadata>(parameters);
  for (const TensorDescription& input : inputs)
    inputs_.push_back(register_tensor(input, TensorDirection::Input));
  for (const TensorDescription& output : outputs)
    outputs_.push_back(register_tensor(output, TensorDirection::Output));
  imageInputs_ = findImageInputs(inputs);

  for (size_t i = 0; i < inputs.count; ++i) {
    const std::string_view format = inputs.items[i].format;
    const bool isParameter = format == "classifier_threshold" || format == "filter_parameter";
    if (isParameter && metadata_->UsesDefaultValue(inputs.items[i].class_)) {
      inputs_[i].tensor.reset();
    } else if (!bind_input(inputs_[i])) {
      return false;
    }
  }
  return true;
}

LibraryEngine::Binding LibraryEngine::register_tensor(const TensorDescription& description,
                                                      TensorDirection direction) {
  const bool isInput = direction == TensorDirection::Input;
  const TensorInfo info{(isInput ? "input_" : "output_") + std::to_string(description.id), description.class_,
                        description.format, direction};
  // The new state goes where the next run reads the old one.
  const bool isNewState = info.format == "state_variable_update";
  const std::string key = make_unique_identifier(info.class_, isNewState ? "state_variable" : info.format);
  const TensorType type = typeOf(description);
  const std::vector<int32_t> dims = dimsOf(description);
  const uint64_t bytes =
      Tensor(nullptr, dims, TensorType::UInt8).byteSize() * (type == TensorType::Float32 ? 4 : 1);

  auto found = tensors_.find(key);
  if (found == tensors_.end()) {
    VESK_LOG_DEBUG(user, "[aot] Allocating {} tensor {} for class: {}, format: {}",
                   isInput ? "input" : "output", key, info.class_, info.format);
    found = tensors_.emplace(key, std::make_shared<OwningTensor>(type, dims)).first;
  } else {
    VESK_LOG_DEBUG(user, "[aot] {} tensor already {} allocated for class: {}, format: {}",
                   isInput ? "Input" : "Output", key, info.class_, info.format);
    const uint64_t allocated = found->second->tensor().byteSize();
    if (allocated != bytes) {
      VESK_LOG_ERROR(user,
                     "[aot] Previously allocated {} tensor {} is the incorrect size for this stage {} != {}",
                     isInput ? "input" : "output", key, allocated, bytes);
      throw std::runtime_error("Incorrect tensor size");
    }
  }
  metadata_->AddTensor(info);
  VESK_LOG_DEBUG(user, "{}: {} {} {}", isInput ? "Input" : "Output", info.name, info.class_, info.format);
  return {description.id, bytes, found->second};
}

bool LibraryEngine::bind_input(Binding& input) {
  const Tensor& tensor = input.tensor->tensor();
  if (tensor.type == TensorType::UInt8) {
    set_uint8_input(input.id, static_cast<const uint8_t*>(tensor.data));
  } else if (tensor.type == TensorType::Float32) {
    set_float_input(input.id, static_cast<const float*>(tensor.data));
  } else {
    return false;
  }
  input.data = tensor.data;
  return true;
}

bool LibraryEngine::reshape_tensor(const std::string& identifier, const std::vector<int32_t>& dims,
                                   TensorMap&) {
  const auto found = tensors_.find(identifier);
  return found != tensors_.end() && found->second->tensor().dims == dims;
}

bool LibraryEngine::run() {
  if (!is_ready() || !follow_moved_tensors()) return false;
  const bool succeeded = run_model();
  for (const Binding& output : outputs_)
    if (!fetch_output(output)) return false;
  return succeeded;
}

/// Another engine may have resized a tensor that this one shares.
bool LibraryEngine::follow_moved_tensors() {
  for (Binding& input : inputs_) {
    if (!input.tensor) continue;
    const Tensor& tensor = input.tensor->tensor();
    if (tensor.byteSize() != input.bytes) return false;
    if (tensor.data != input.data) bind_input(input);
  }
  return true;
}

bool LibraryEngine::fetch_output(const Binding& output) {
  const Tensor& tensor = output.tensor->tensor();
  if (tensor.byteSize() != output.bytes) return false;
  if (tensor.type == TensorType::UInt8) {
    get_uint8_output(output.id, static_cast<uint8_t*>(tensor.data));
  } else if (tensor.type == TensorType::Float32) {
    get_float_output(output.id, static_cast<float*>(tensor.data));
  } else {
    return false;
  }
  return true;
}

void LibraryEngine::set_image_pointers(std::vector<const uint8_t*> images) {
  if (images.size() != imageInputs_.size())
    throw std::runtime_error(
        "Mismatch between number of input tensors (" + std::to_string(imageInputs_.size()) +
        ") and number of images given to the model (" + std::to_string(images.size()) + ")");
  for (const auto& [number, index] : imageInputs_) {
    inputs_[index].tensor.reset();
    set_uint8_input(inputs_[index].id, images[number]);
  }
}

}  // namespace vesk::aot
