/*
 * Loads one stage of a model into the engine that its manifest names, runs it, and finds its
 * tensors. Lookups go in two steps: the metadata turns a class or name into a unique identifier,
 * and the tensor map, shared by all stages, turns that into the tensor. Lookups for required
 * tensors log and throw, those for optional ones return null. The thresholds are read through the
 * optional ones.
 */
#include "Evaluator/ModelStageEvaluator.h"

#include <stdexcept>

#include "Evaluator/Checks.h"
#include "Execution/FileMetadata.h"
#include "Execution/aot/AOTExecutionEngine.h"
#include "Execution/tflite/TFLiteExecutionEngine.h"
#include "log/Log.h"

namespace vesk {

ModelStageEvaluator::ModelStageEvaluator(const ModelInfo& model, size_t index, const ThresholdMap& thresholds,
                                         TensorMap& tensors, qm::MetricProvider& metrics)
    : index_(index),
      native_(model.getStage(index).getEngineName() == "aot"),
      tensors_(tensors),
      duration_(metrics, "stages::" + std::to_string(index)) {
  VESK_LOG_DEBUG(console, "Creating interpreter");
  const ModelStageInfo& stage = model.getStage(index);
  // The order differs by engine: a native one is created first and then asked for its metadata,
  // while tflite needs the metadata to create its engine. Only the native engine is given the
  // thresholds. Any other engine name leaves both pointers null and ends in the exception below.
  if (native_) {
    engine_ =
        aot::create_execution_engine(stage.getModelBytes(), tensors, thresholds, model.getThreadCount());
    metadata_ = aot::get_tensor_metadata(engine_);
  } else if (stage.getEngineName() == "tflite") {
    metadata_ = std::make_shared<FileMetadata>(stage.getMetadata());
    engine_ = tflite::create_execution_engine(stage.getModelBytes(), *metadata_, tensors);
  }
  if (!engine_ || !metadata_) throw std::runtime_error("failed to create interpreter");
}

bool ModelStageEvaluator::run() {
  VESK_LOG_TRACE(console, "Evaluating stage {}", index_);
  const auto start = PhaseDuration::Clock::now();
  const bool succeeded = engine_->run();
  // Reported for failed runs as well, so the metric covers every attempt.
  duration_.reportSince(start);

  // Once, not with every frame.
  if (!succeeded && !failed_) VESK_LOG_ERROR(console, "Stage {} of the model failed to run", index_);
  // Remembering the last result logs each series of failures once: after a success, the next
  // failure is logged again.
  failed_ = !succeeded;
  return succeeded || native_;  // native engines fetch their outputs even then
}

// Never returns an empty list, so callers may use front() unchecked.
std::vector<TensorInfo> ModelStageEvaluator::GetInputTensorInfo(const std::string& classPrefix) const {
  const auto inputs = metadata_->GetTensorsByClassPrefix(classPrefix, TensorDirection::Input);
  if (!inputs.empty()) return inputs;
  VESK_LOG_ERROR(console, "No inputs for class: {}", classPrefix);
  throw std::runtime_error("No inputs for this class");
}

std::shared_ptr<OwningTensor> ModelStageEvaluator::getInputTensor(const std::string& classPrefix) const {
  // When several inputs share the prefix, the first in the metadata's order wins. This throws both
  // when no class matches and when the map lacks the tensor.
  const TensorInfo input = GetInputTensorInfo(classPrefix).front();
  return getTensor(make_unique_identifier(input.class_, input.format));
}

// The result refers to the map's own entry. Whoever keeps the tensor should copy the pointer, as
// ImageInput does.
const std::shared_ptr<OwningTensor>& ModelStageEvaluator::getTensor(const std::string& identifier) const {
  const auto found = tensors_.find(identifier);
  if (found != tensors_.end()) return found->second;
  VESK_LOG_ERROR(console, "The model has no tensor {}", identifier);
  throw std::out_of_range("invalid unordered_map<K, T> key");
}

// The counterpart of getTensor for tensors that a model may lack: no log entry and no exception.
std::shared_ptr<OwningTensor> ModelStageEvaluator::findTensor(const std::string& identifier) const {
  const auto found = tensors_.find(identifier);
  return found == tensors_.end() ? nullptr : found->second;
}

std::shared_ptr<OwningTensor> ModelStageEvaluator::getInputTensorByClass(const std::string& class_) const {
  const auto inputs = metadata_->GetTensors(class_, TensorDirection::Input);
  if (inputs.size() > 1) VESK_LOG_WARN(console, "Multiple input tensors matching class {}!", class_);
  // Null has two causes: the metadata lists no such input, or the map holds no tensor under its
  // identifier.
  return inputs.empty() ? nullptr : findTensor(make_unique_identifier(inputs[0].class_, inputs[0].format));
}

std::shared_ptr<OwningTensor> ModelStageEvaluator::getOutputTensorByClass(const std::string& class_) const {
  const auto outputs = metadata_->GetTensors(class_, TensorDirection::Output);
  if (outputs.size() > 1) VESK_LOG_WARN(console, "Multiple output tensors matching class {}!", class_);
  return outputs.empty() ? nullptr : findTensor(make_unique_identifier(outputs[0].class_, outputs[0].format));
}

std::shared_ptr<OwningTensor> ModelStageEvaluator::getInputTensorByName(const std::string& name) const {
  return findTensor(metadata_->GetUniqueIdentifier(name));
}

void ModelStageEvaluator::reshapeTensor(const std::string& identifier, const std::vector<int32_t>& dims) {
  // Copied before the engine is called, so that the message can still show the earlier dims, such
  // as 1x2x480x640. An unknown identifier already throws here.
  const std::vector<int32_t> old = getTensor(identifier)->tensor().dims;
  if (engine_->reshape_tensor(identifier, dims, tensors_)) return;
  VESK_LOG_ERROR(console, "Reshaping tensor {} failed. Tried to reshape from {} to {}", identifier,
                 fmt::join(old, "x"), fmt::join(dims, "x"));
  throw std::runtime_error("Could not reshape tensor " + identifier);
}

float ModelStageEvaluator::readInitThreshold() const {
  const float* threshold = floatsOf(getInputTensorByName("init_threshold"));
  return threshold ? *threshold : 0;
}

float ModelStageEvaluator::readKillThreshold() const {
  // The input tensor takes precedence. Without it, the third value of the "classifier" output
  // counts, hence the 3 asked of floatsOf before index 2 is read.
  if (const float* threshold = floatsOf(getInputTensorByName("kill_threshold"))) return *threshold;
  const float* classifier = floatsOf(getOutputTensorByClass("classifier"), 3);
  return classifier ? classifier[2] : 0;
}

}  // namespace vesk
