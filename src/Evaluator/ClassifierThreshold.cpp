#include "Evaluator/ClassifierThreshold.h"

#include <cstring>
#include <stdexcept>

#include "Evaluator/Checks.h"
#include "log/Log.h"

namespace vesk {
namespace {

constexpr uint64_t kIsPending = uint64_t{1} << 32;

bool beginsWith(const std::string& text, const std::string& prefix) {
  return text.compare(0, prefix.size(), prefix) == 0;
}

/// Returns the tensor that it has written; null when the model has none or fills it itself.
std::shared_ptr<OwningTensor> SetInputTensorIfNoDefault(const ModelStageEvaluator& stage,
                                                        const std::string& class_, float value) {
  auto tensor = stage.getInputTensorByClass(class_);
  if (!tensor) {
    tensor = stage.getInputTensorByName(class_);
    if (!tensor) return nullptr;
    VESK_LOG_WARN(console, "Got input tensor {} by name rather than class, this is an out-of-date model",
                  class_);
  }
  if (stage.getMetadata().UsesDefaultValue(class_)) {
    VESK_LOG_TRACE(console, "Using model defined default value for input tensor {}", class_);
    return nullptr;
  }
  if (!tensor->tensor().setValue(0, value)) throw std::runtime_error("Could not set input tensor: " + class_);
  VESK_LOG_TRACE(console, "Set input tensor {} to {}", class_, value);
  return tensor;
}

}  // namespace

ClassifierThreshold::ClassifierThreshold(const std::string& name, const ModelStageEvaluator& stage,
                                         const ThresholdMap& thresholds) {
  const std::string format = stage.GetInputTensorInfo(name).front().format;
  settable_ = !stage.getMetadata().UsesDefaultValue(name);
  if (settable_) {
    const auto given = thresholds.find(name);
    value_ = given == thresholds.end() ? stage.getMetadata().GetParam(name) : given->second;
    tensor_ = SetInputTensorIfNoDefault(stage, name, value_);
  } else if (!beginsWith(format, "classifier_threshold") && !beginsWith(format, "variance_threshold")) {
    VESK_LOG_ERROR(console, "{} tensor has unsupported format: {}", name, format);
    throwForDevelopers();
  }
}

void ClassifierThreshold::set(float value) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof bits);
  pending_ = kIsPending | bits;
}

void ClassifierThreshold::takePending() {
  const uint64_t pending = pending_.exchange(0);
  if (pending == 0) return;
  const auto bits = static_cast<uint32_t>(pending);
  std::memcpy(&value_, &bits, sizeof value_);
}

void ClassifierThreshold::write() const {
  if (tensor_) tensor_->tensor().setValue(0, value_);
}

void SetFilterTensors(const ModelStageEvaluator& stage) {
  for (const char* name :
       {"filter_finger_base", "filter_finger_half", "filter_finger_vel", "filter_palm_base",
        "filter_palm_half", "filter_palm_vel", "filter_arm_base", "filter_arm_vel", "filter_arm_half"})
    SetInputTensorIfNoDefault(stage, name, stage.getMetadata().GetParam(name));
}

}  // namespace vesk
