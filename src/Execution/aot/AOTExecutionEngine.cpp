#include "Execution/aot/AOTExecutionEngine.h"

#include <stdexcept>
#include <utility>

#include "Execution/aot/AOTv1ExecutionEngine.h"
#include "Execution/aot/AOTv2ExecutionEngine.h"
#include "log/Log.h"

namespace vesk::aot {
namespace {

template <typename Engine>
std::shared_ptr<ExecutionEngine> build(const char* name, AOTLoader loader, TensorMap& tensors,
                                       const ParameterMap& parameters, std::optional<int32_t> threadCount) {
  const auto engine = std::make_shared<Engine>(std::move(loader), tensors);
  if (!engine->initialise(parameters, threadCount)) {
    VESK_LOG_ERROR(user, "ERROR: failed to initialise {} execution engine", name);
    throw std::runtime_error(std::string("failed to initialise ") + name + " execution engine");
  }
  VESK_LOG_INFO(user, "Initialised {} execution engine", name);
  return engine;
}

}  // namespace

std::shared_ptr<ExecutionEngine> create_execution_engine(const std::vector<uint8_t>& model,
                                                         TensorMap& tensors, const ParameterMap& parameters,
                                                         std::optional<int32_t> threadCount) {
  remove_stale_temporary_files();
  AOTLoader loader;
  if (!loader.load_from_data(model)) {
    VESK_LOG_ERROR(user, "ERROR: failed to load AOT model of size {}", model.size());
    throw std::runtime_error("Failed to load AOT model");
  }

  if (loader.get_api_version() == kInterfaceTableVersion)
    return build<AOTv2ExecutionEngine>("AOTv2", std::move(loader), tensors, parameters, threadCount);

  const int32_t abiVersion = loader.get_abi_version();
  VESK_LOG_INFO(user, "Loaded AOT model with ABI version {}", abiVersion);
  if (abiVersion != 1 && abiVersion != 2) {
    VESK_LOG_ERROR(user, "ERROR: AOT model reported unknown ABI version {}", abiVersion);
    throw std::runtime_error("AOT model reported unknown ABI version");
  }
  return build<AOTv1ExecutionEngine>("AOTv1", std::move(loader), tensors, parameters, threadCount);
}

std::shared_ptr<ITensorMetadata> get_tensor_metadata(const std::shared_ptr<ExecutionEngine>& engine) {
  const auto library = std::dynamic_pointer_cast<LibraryEngine>(engine);
  return library ? library->get_metadata() : nullptr;
}

}  // namespace vesk::aot
