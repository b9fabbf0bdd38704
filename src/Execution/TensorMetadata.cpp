#include "Execution/TensorMetadata.h"

namespace vesk {
namespace {

/// The descriptions that `keep` accepts.
template <typename Filter>
std::vector<TensorInfo> filtered(const std::vector<TensorInfo>& tensors, Filter keep) {
  std::vector<TensorInfo> kept;
  for (const auto& tensor : tensors)
    if (keep(tensor)) kept.push_back(tensor);
  return kept;
}

}  // namespace

std::string make_unique_identifier(const std::string& class_, const std::string& format) {
  return class_ + "|" + format;
}

std::vector<TensorInfo> ITensorMetadata::GetTensorsByClassPrefix(const std::string& prefix,
                                                                 TensorDirection direction) const {
  return filtered(GetTensorsByDirection(direction), [&](const TensorInfo& tensor) {
    return tensor.class_.compare(0, prefix.size(), prefix) == 0;
  });
}

std::vector<TensorInfo> ITensorMetadata::GetTensors(const std::string& class_,
                                                    TensorDirection direction) const {
  return filtered(GetTensorsByDirection(direction),
                  [&](const TensorInfo& tensor) { return tensor.class_ == class_; });
}

std::vector<TensorInfo> ITensorMetadata::GetTensorsByFormat(const std::string& format,
                                                            TensorDirection direction) const {
  return filtered(GetTensorsByDirection(direction),
                  [&](const TensorInfo& tensor) { return tensor.format == format; });
}

}  // namespace vesk
