#pragma once

#include <fstream>
#include <string>
#include <unordered_map>

#include "Execution/Tensor.h"
#include "Execution/TensorMetadata.h"

namespace vesk {

/// Writes tensors to files for whoever examines a model: one file for each, named after the prefix and the
/// tensor's class and format. A file is emptied when it is first used; every dump then appends the tensor's
/// bytes.
class TensorDumper {
 public:
  /// May begin with a folder.
  explicit TensorDumper(std::string prefix) : prefix_(std::move(prefix)) {}

  /// Throws when the file can't be written.
  void dump_tensor(const Tensor& tensor, const TensorInfo& info);

 private:
  const std::string prefix_;
  std::unordered_map<std::string, std::ofstream> streams_;  ///< by file name
};

}  // namespace vesk
