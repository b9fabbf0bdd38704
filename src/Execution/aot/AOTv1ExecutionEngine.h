#pragma once

#include "Execution/aot/LibraryEngine.h"

namespace vesk::aot {

/// Runs a library of the by-name generation, in which each function is an export.
class AOTv1ExecutionEngine final : public LibraryEngine {
 public:
  using LibraryEngine::LibraryEngine;
  ~AOTv1ExecutionEngine() override;

  /// Called once, before all else. When it fails, the engine is of no use.
  bool initialise(const ParameterMap& parameters, std::optional<int32_t> threadCount);

  bool is_ready() const override { return state_ != nullptr; }

 private:
  bool bind_exports();
  void set_uint8_input(uint64_t id, const uint8_t* data) override { setUInt8Input_(state_, id, data, 0); }
  void set_float_input(uint64_t id, const float* data) override { setFloatInput_(state_, id, data, 0); }
  bool run_model() override { return runModel_(state_) != 0; }
  void get_uint8_output(uint64_t id, uint8_t* data) override { getUInt8Output_(state_, id, data); }
  void get_float_output(uint64_t id, float* data) override { getFloatOutput_(state_, id, data); }

  // The library's exports. The last argument of the setters is always 0.
  TensorDescriptionList (*getInputDescription_)() = nullptr;
  TensorDescriptionList (*getOutputDescription_)() = nullptr;
  void* (*initModelState_)(int32_t threads) = nullptr;
  void (*setFloatInput_)(void* state, uint64_t id, const float* data, uint64_t) = nullptr;
  void (*setUInt8Input_)(void* state, uint64_t id, const uint8_t* data, uint64_t) = nullptr;
  int32_t (*runModel_)(void* state) = nullptr;
  void (*getFloatOutput_)(void* state, uint64_t id, float* data) = nullptr;
  void (*getUInt8Output_)(void* state, uint64_t id, uint8_t* data) = nullptr;
  void (*deleteModelState_)(void* state) = nullptr;

  void* state_ = nullptr;
};

}  // namespace vesk::aot
