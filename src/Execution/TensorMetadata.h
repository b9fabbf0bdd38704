#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace vesk {

enum class TensorDirection : int32_t { Input = 0, Output = 1 };

/// One tensor of a stage, as the model describes it.
struct TensorInfo {
  std::string name;    ///< In the model file or library.
  std::string class_;  ///< What it holds, such as "input_image" or "hand_data".
  std::string format;  ///< Layout or variant of the class, such as "nhwc" or "state_variable".
  TensorDirection direction;
};

/// The tensor's key in the TensorMap: "class|format". Equal keys are the same tensor, whatever their names.
std::string make_unique_identifier(const std::string& class_, const std::string& format);

/// Describes the tensors and parameters of one stage. Never changes once it is built; lives as long as the
/// stage. Descriptions come as copies in the order of the model.
class ITensorMetadata {
 public:
  virtual ~ITensorMetadata() = default;

  virtual std::vector<TensorInfo> GetTensorsByDirection(TensorDirection direction) const = 0;
  std::vector<TensorInfo> GetTensorsByClassPrefix(const std::string& prefix, TensorDirection direction) const;
  virtual std::vector<TensorInfo> GetTensors(const std::string& class_, TensorDirection direction) const;
  std::vector<TensorInfo> GetTensorsByFormat(const std::string& format, TensorDirection direction) const;

  /// A model parameter; 0 when the model has none of that name.
  virtual float GetParam(const std::string& name) const = 0;

  /// The inputs that the model lists under `key`, such as "manual_init".
  virtual std::vector<std::string> GetInputNames(const std::string& key) const = 0;

  /// The inputs listed under `key`, such as "manual_update", with the tensor each takes its value from.
  virtual std::map<std::string, std::string> GetInputMapping(const std::string& key) const = 0;

  /// True when the model itself supplies the input of that class, so that the caller must not write it.
  virtual bool UsesDefaultValue(const std::string& class_) const = 0;

  /// The unique identifier of the tensor with that name; the name itself when the model describes none.
  virtual std::string GetUniqueIdentifier(const std::string& tensorName) const = 0;
};

}  // namespace vesk
