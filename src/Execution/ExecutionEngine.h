#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Execution/Tensor.h"

namespace vesk {

/// Runs one stage of a model.
///
/// A factory creates it loaded and ready, with the stage's tensors registered in the model's TensorMap, which
/// must outlive it. Between runs the caller writes the inputs there; `run` leaves the outputs there. Used by
/// one thread at a time. Ordinary failures are a false result, wrong use is an exception.
class ExecutionEngine {
 public:
  virtual ~ExecutionEngine() = default;

  /// Gives the tensor with that unique identifier new dims. False when the engine does not know it or cannot.
  virtual bool reshape_tensor(const std::string& identifier, const std::vector<int32_t>& dims,
                              TensorMap& tensors) = 0;

  /// Part of every engine's interface without a meaning so far.
  virtual bool reserved_flag() const { return false; }

  virtual bool is_ready() const = 0;
  virtual bool run() = 0;

  /// Hands over the caller's image buffers, one per image input, for the next `run` to read in place. Throws
  /// when the engine reads images from their tensors only.
  virtual void set_image_pointers(std::vector<const uint8_t*> images);

  /// How many image buffers a run takes.
  virtual uint8_t image_pointer_count() const { return 1; }
};

}  // namespace vesk
