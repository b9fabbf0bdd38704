#include "Execution/aot/AOTv1ExecutionEngine.h"

#include "log/Log.h"

namespace vesk::aot {

AOTv1ExecutionEngine::~AOTv1ExecutionEngine() {
  if (state_) deleteModelState_(state_);
}

bool AOTv1ExecutionEngine::initialise(const ParameterMap& parameters, std::optional<int32_t> threadCount) {
  if (!bind_exports()) return false;
  const int32_t threads = threadsToUse(threadCount);
  VESK_LOG_DEBUG(console, "The thread count to initialize model state is {}", threads);
  state_ = initModelState_(threads);
  return state_ && bind_tensors(getInputDescription_(), getOutputDescription_(), parameters);
}

bool AOTv1ExecutionEngine::bind_exports() {
  return loader_.find("get_input_description", getInputDescription_) &&
         loader_.find("get_output_description", getOutputDescription_) &&
         loader_.find("init_model_state", initModelState_) &&
         loader_.find("set_float_input", setFloatInput_) && loader_.find("set_uint8_input", setUInt8Input_) &&
         loader_.find("run_model", runModel_) && loader_.find("get_float_output", getFloatOutput_) &&
         loader_.find("get_uint8_output", getUInt8Output_) &&
         loader_.find("delete_model_state", deleteModelState_);
}

}  // namespace vesk::aot
