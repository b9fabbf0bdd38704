#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Execution/TensorMetadata.h"

namespace vesk::aot {

/// The model parameters that the caller sets, by name.
using ParameterMap = std::unordered_map<std::string, float>;

/// Describes the tensors of a native library as the library itself does. Filled by its engine at set-up;
/// holds copies, so it outlives the library.
class AOTMetadata : public ITensorMetadata {
 public:
  explicit AOTMetadata(ParameterMap parameters) : parameters_(std::move(parameters)) {}

  void AddTensor(TensorInfo tensor) { tensors_.push_back(std::move(tensor)); }

  std::vector<TensorInfo> GetTensorsByDirection(TensorDirection direction) const override;
  std::vector<TensorInfo> GetTensors(const std::string& class_, TensorDirection direction) const override;
  float GetParam(const std::string& name) const override;
  std::vector<std::string> GetInputNames(const std::string&) const override { return {}; }
  std::map<std::string, std::string> GetInputMapping(const std::string&) const override { return {}; }
  /// True unless a parameter has the name of the class. Throws when there is no such input.
  bool UsesDefaultValue(const std::string& class_) const override;
  std::string GetUniqueIdentifier(const std::string& tensorName) const override;

 private:
  const ParameterMap parameters_;
  std::vector<TensorInfo> tensors_;
};

}  // namespace vesk::aot
