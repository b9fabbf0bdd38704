#include "Evaluator/CalibrationInput.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "Evaluator/Checks.h"
#include "log/Log.h"

namespace vesk {
namespace {

void pretty_print_calibration(const std::vector<float>& values) {
  const std::string newLine = "\n        ";
  std::string text = newLine;
  for (size_t i = 0; i < values.size(); ++i) {
    text += fmt::format("{:.7f}, ", values[i]);
    if (i % 6 == 5) text += newLine;
  }
  VESK_LOG_INFO(console, "{}", text);
}

/// None when the model can't tell them.
std::vector<TensorExtrinsics> extrinsicsOf(const Calibration& calibration) {
  try {
    return calibration.get_extrinsics_rt();
  } catch (const std::runtime_error&) {
    return {};
  }
}

}  // namespace

CalibrationInput::CalibrationInput(std::shared_ptr<OwningTensor> tensor, std::filesystem::path overrideFile)
    : tensor_(std::move(tensor)), overrideFile_(std::move(overrideFile)) {}

void CalibrationInput::setCameraCalibration(const Calibration& calibration) {
  std::vector<float> values = calibration.as_vector();
  if (!floatsOf(tensor_, static_cast<int64_t>(values.size()))) {
    VESK_LOG_ERROR(console, "tried to set a calibration which was too large for our tensor");
    return;
  }
  raw_ = std::move(values);
  loadCalibrationOverride();
  if (override_.empty()) {
    VESK_LOG_INFO(console, "Override Raw Calibration not required, actual Raw Calibration:");
    pretty_print_calibration(raw_);
  } else if (override_ != raw_) {
    VESK_LOG_INFO(console, "Override Raw Calibration!");
    pretty_print_calibration(override_);
  }
  setCalibrationTensor();
}

void CalibrationInput::loadCalibrationOverride() {
  if (!std::filesystem::exists(overrideFile_)) return;
  VESK_LOG_WARN(console, "Applying calibration override from file");
  const Value content = readUserFile(overrideFile_, "Failed to open calibration file (override)");
  override_.clear();
  for (const Value& value : content.asArray()) override_.push_back(value.as<float>());
  if (override_.size() == raw_.size()) return;

  VESK_LOG_ERROR(console, "Invalid size for calibration override, expect {} got {}", raw_.size(),
                 override_.size());
  override_.clear();
  throwForDevelopers();
}

void CalibrationInput::setCalibrationTensor() {
  const std::vector<float>& values = isOverridden() ? override_ : raw_;
  float* rest = std::copy(values.begin(), values.end(), floatsOf(tensor_));
  std::fill(rest, floatsOf(tensor_) + tensor_->tensor().count, 0.0f);
}

void CalibrationInput::updateFromDevice(const Calibration& calibration) {
  if (isOverridden()) return;
  for (const TensorExtrinsics& camera : extrinsicsOf(calibration)) {
    if (camera.index + camera.values.size() > raw_.size()) continue;
    std::copy(camera.values.begin(), camera.values.end(), raw_.begin() + camera.index);
    std::copy(camera.values.begin(), camera.values.end(), floatsOf(tensor_) + camera.index);
  }
}

void CalibrationInput::toggleOverride() {
  const bool enabled = !overrideEnabled_;
  overrideEnabled_ = enabled;
  VESK_LOG_INFO(console, "flipping calibration override: {}", enabled);
}

}  // namespace vesk
