#pragma once

#include "Execution/aot/LibraryEngine.h"

namespace vesk::aot {

/// The functions of a library of the interface-table generation. They answer 0 for success; the last argument
/// of the setters is always 0.
struct AOTInterface {
  void* unused0;
  int32_t (*initialize_model_state)(const struct AOTInitParams* parameters, void** state);
  int32_t (*set_fp32_input)(void* state, uint64_t id, const float* data, uint64_t);
  int32_t (*set_u8_input)(void* state, uint64_t id, const uint8_t* data, uint64_t);
  int32_t (*run_model)(void* state);
  int32_t (*get_fp32_output)(void* state, uint64_t id, float* data);
  int32_t (*get_u8_output)(void* state, uint64_t id, uint8_t* data);
  void* unused56;
  int32_t (*delete_model_state)(void* state);
  TensorDescriptionList (*get_input_descriptions)();
  TensorDescriptionList (*get_output_descriptions)();
  uint32_t (*get_option_flags)();
};
static_assert(sizeof(AOTInterface) == 96 && offsetof(AOTInterface, delete_model_state) == 64);

/// Runs a library of the interface-table generation, whose one export hands out all its functions. What it
/// reports as failed is logged.
class AOTv2ExecutionEngine final : public LibraryEngine {
 public:
  using LibraryEngine::LibraryEngine;
  ~AOTv2ExecutionEngine() override;

  /// Called once, before all else. When it fails, the engine is of no use.
  bool initialise(const ParameterMap& parameters, std::optional<int32_t> threadCount);

  bool is_ready() const override { return state_ != nullptr; }

 private:
  bool bind_interface();
  void create_model_state(std::optional<int32_t> threadCount);
  void set_uint8_input(uint64_t id, const uint8_t* data) override;
  void set_float_input(uint64_t id, const float* data) override;
  bool run_model() override { return interface_.run_model(state_) == 0; }
  void get_uint8_output(uint64_t id, uint8_t* data) override;
  void get_float_output(uint64_t id, float* data) override;

  AOTInterface interface_{};
  void* state_ = nullptr;
};

}  // namespace vesk::aot
