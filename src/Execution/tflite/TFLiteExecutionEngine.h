#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Execution/ExecutionEngine.h"
#include "Execution/TensorMetadata.h"

namespace vesk::tflite {

/// An engine for a stage whose model is a .tflite file. Its inputs and outputs are in `tensors` afterwards,
/// new or shared with stages that registered them before. The engine computes in their buffers, without a
/// copy.
///
/// Null when the file is damaged or asks for more than the interpreter can do; the log tells. Throws when a
/// tensor has no name.
std::shared_ptr<ExecutionEngine> create_execution_engine(const std::vector<uint8_t>& model,
                                                         const ITensorMetadata& metadata, TensorMap& tensors);

}  // namespace vesk::tflite
