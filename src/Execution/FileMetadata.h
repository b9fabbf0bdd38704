#pragma once

#include <map>
#include <string>
#include <vector>

#include "Execution/TensorMetadata.h"
#include "utility/Value.h"

namespace vesk {

/// The metadata file that a model archive carries beside a stage's model file: a JSON object with the tensor
/// entries "inputs" and "outputs", the parameters "arg_dict" and named groups of inputs such as
/// "manual_update".
///
/// Bytes that are no JSON describe nothing. Entries of the wrong kind throw when they are asked for.
/// Tensor names count up to their first ":".
class FileMetadata : public ITensorMetadata {
 public:
  /// `normaliseNames`: whether the descriptions, too, carry names cut at the first ":".
  explicit FileMetadata(const std::vector<uint8_t>& file, bool normaliseNames = true);

  std::vector<TensorInfo> GetTensorsByDirection(TensorDirection direction) const override;
  /// The filter constants are built in, and the file cannot change them. Throws for any other parameter when
  /// the file has no "arg_dict".
  float GetParam(const std::string& name) const override;
  std::vector<std::string> GetInputNames(const std::string& key) const override;
  std::map<std::string, std::string> GetInputMapping(const std::string& key) const override;
  bool UsesDefaultValue(const std::string&) const override { return false; }
  std::string GetUniqueIdentifier(const std::string& tensorName) const override;

 private:
  Value document_;
  bool normaliseNames_;
};

}  // namespace vesk
