#include "Execution/aot/AOTMetadata.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>

#include "log/Log.h"

namespace vesk::aot {

std::vector<TensorInfo> AOTMetadata::GetTensorsByDirection(TensorDirection direction) const {
  std::vector<TensorInfo> found;
  std::copy_if(tensors_.begin(), tensors_.end(), std::back_inserter(found),
               [&](const TensorInfo& tensor) { return tensor.direction == direction; });
  return found;
}

std::vector<TensorInfo> AOTMetadata::GetTensors(const std::string& class_, TensorDirection direction) const {
  VESK_LOG_TRACE(console, "GetTensors {} {}", class_, static_cast<int>(direction));
  std::vector<TensorInfo> found;
  for (const TensorInfo& tensor : tensors_) {
    VESK_LOG_TRACE(console, "Candidate: {} {}", tensor.class_, static_cast<int>(tensor.direction));
    if (tensor.class_ != class_ || tensor.direction != direction) continue;
    VESK_LOG_TRACE(console, "Found match");
    found.push_back(tensor);
  }
  return found;
}

float AOTMetadata::GetParam(const std::string& name) const {
  VESK_LOG_DEBUG(console, "Looking up parameter: {}", name);
  const auto found = parameters_.find(name);
  if (found == parameters_.end()) {
    VESK_LOG_DEBUG(console, "Not found");
    return 0;
  }
  VESK_LOG_DEBUG(console, "Found value: {}", found->second);
  return found->second;
}

bool AOTMetadata::UsesDefaultValue(const std::string& class_) const {
  if (GetTensors(class_, TensorDirection::Input).empty())
    throw std::runtime_error("No such input tensor: " + class_);
  return parameters_.count(class_) == 0;
}

std::string AOTMetadata::GetUniqueIdentifier(const std::string& tensorName) const {
  for (const TensorInfo& tensor : tensors_)
    if (tensor.name == tensorName) return make_unique_identifier(tensor.class_, tensor.format);
  return tensorName;
}

}  // namespace vesk::aot
