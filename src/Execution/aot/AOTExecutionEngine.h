#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "Execution/ExecutionEngine.h"
#include "Execution/aot/AOTMetadata.h"

namespace vesk::aot {

/// An engine for a stage whose model file is a natively compiled library. Its inputs and outputs are in
/// `tensors` afterwards, new or shared with stages that registered them before.
///
/// `parameters` are the model parameters that the caller sets itself; the library keeps its own values for
/// the others. Without a thread count the library runs on one thread.
///
/// Never null. Throws when the file is no such library, or when it doesn't fit the tensors of earlier stages.
std::shared_ptr<ExecutionEngine> create_execution_engine(const std::vector<uint8_t>& model,
                                                         TensorMap& tensors, const ParameterMap& parameters,
                                                         std::optional<int32_t> threadCount);

/// What the library says about its tensors, and the parameters; null for an engine of another kind.
std::shared_ptr<ITensorMetadata> get_tensor_metadata(const std::shared_ptr<ExecutionEngine>& engine);

}  // namespace vesk::aot
