#include "Execution/aot/AOTv2ExecutionEngine.h"

#include <cstdarg>
#include <cstdio>

#include "log/Log.h"

namespace vesk::aot {

/// A setting for the library: of `number` and `text`, the key decides which counts.
struct AOTOption {
  int32_t key;
  uint16_t number;
  const char* text;
};
static_assert(sizeof(AOTOption) == 16 && offsetof(AOTOption, number) == 4);

struct AOTInitParams {
  void (*log)(int32_t level, const char* format, const void* unused, ...);
  int32_t version;
  uint64_t unused;
  const AOTOption* const* options;
  uint64_t optionCount;
};
static_assert(sizeof(AOTInitParams) == 40 && offsetof(AOTInitParams, options) == 24);

namespace {

constexpr int32_t kThreadsOption = 1;
constexpr int32_t kTextOption = 4;

// What the library wants to be told.
constexpr uint32_t kWantsThreads = 1 << 0;
constexpr uint32_t kWantsText = 1 << 2;

bool check_result(int32_t result, const char* call) {
  if (result != 0) VESK_LOG_ERROR(console, "AOTv2 {} failed with return code: {}", call, result);
  return result == 0;
}

/// Writes a line for the library, which may call from any of its threads.
void logger_func(int32_t level, const char* format, const void* unused, ...) noexcept {
  using zorvalith::log::Level;
  constexpr Level kLevels[] = {Level::error, Level::warning, Level::info, Level::debug, Level::trace};
  if (level < 0 || level >= static_cast<int32_t>(std::size(kLevels))) return;

  char message[255];  // cuts what is longer
  va_list arguments;
  va_start(arguments, unused);
  const int length = std::vsnprintf(message, sizeof message, format, arguments);
  va_end(arguments);
  auto& logger = zorvalith::log::console_logger();
  if (length >= 0) {
    logger.log(kLevels[level], std::string_view(message));
  } else {
    logger.log(kLevels[level], "Failed to parse log message with return code '{}', args may be missing: '{}'",
               length, format);
  }
}

/// Whether the library has filled in every function that is called here.
bool isComplete(const AOTInterface& functions) {
  return functions.initialize_model_state && functions.set_fp32_input && functions.set_u8_input &&
         functions.run_model && functions.get_fp32_output && functions.get_u8_output &&
         functions.delete_model_state && functions.get_input_descriptions &&
         functions.get_output_descriptions && functions.get_option_flags;
}

}  // namespace

AOTv2ExecutionEngine::~AOTv2ExecutionEngine() {
  if (state_) check_result(interface_.delete_model_state(state_), "delete_model_state");
}

bool AOTv2ExecutionEngine::initialise(const ParameterMap& parameters, std::optional<int32_t> threadCount) {
  if (!bind_interface()) return false;
  create_model_state(threadCount);
  return state_ &&
         bind_tensors(interface_.get_input_descriptions(), interface_.get_output_descriptions(), parameters);
}

bool AOTv2ExecutionEngine::bind_interface() {
  int32_t (*getInterface)(AOTInterface*);
  if (!loader_.find("GetAOTInterface", getInterface)) {
    VESK_LOG_ERROR(console, "Could not get symbol 'GetAOTInterface' from AOTv2 model");
    return false;
  }
  if (!check_result(getInterface(&interface_), "GetAOTInterface")) return false;
  if (!isComplete(interface_)) VESK_LOG_ERROR(console, "The interface table of the AOTv2 model has gaps");
  return isComplete(interface_);
}

void AOTv2ExecutionEngine::create_model_state(std::optional<int32_t> threadCount) {
  const uint32_t wanted = interface_.get_option_flags();
  const AOTOption text{kTextOption, 0, ""};
  AOTOption threads{kThreadsOption, 0, nullptr};
  std::vector<const AOTOption*> options;
  if (wanted & kWantsText) options.push_back(&text);
  if (wanted & kWantsThreads) {
    const int32_t count = threadsToUse(threadCount);
    VESK_LOG_DEBUG(user, "[aot] Setting XLA threads to {}", count);
    threads.number = static_cast<uint16_t>(count);
    options.push_back(&threads);
  }
  const AOTInitParams parameters{logger_func, 3, 0, options.data(), options.size()};
  check_result(interface_.initialize_model_state(&parameters, &state_), "initialize_model_state");
}

void AOTv2ExecutionEngine::set_uint8_input(uint64_t id, const uint8_t* data) {
  check_result(interface_.set_u8_input(state_, id, data, 0), "set_u8_input");
}

void AOTv2ExecutionEngine::set_float_input(uint64_t id, const float* data) {
  check_result(interface_.set_fp32_input(state_, id, data, 0), "set_fp32_input");
}

void AOTv2ExecutionEngine::get_uint8_output(uint64_t id, uint8_t* data) {
  check_result(interface_.get_u8_output(state_, id, data), "get_u8_output");
}

void AOTv2ExecutionEngine::get_float_output(uint64_t id, float* data) {
  check_result(interface_.get_fp32_output(state_, id, data), "get_fp32_output");
}

}  // namespace vesk::aot
