#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "Evaluator/PhaseDuration.h"
#include "Execution/ExecutionEngine.h"
#include "Execution/TensorMetadata.h"
#include "Model/ModelInfo.h"

namespace vesk {

/// "init_threshold" and "kill_threshold", for models that are to use others than their own.
using ThresholdMap = std::unordered_map<std::string, float>;

/// One stage of a model: the engine that runs it and what the model tells about its tensors. Lives and is
/// used with its evaluator, whose tensors it shares with the other stages.
class ModelStageEvaluator {
 public:
  /// Throws when the stage has no engine that can load it.
  ModelStageEvaluator(const ModelInfo& model, size_t index, const ThresholdMap& thresholds,
                      TensorMap& tensors, qm::MetricProvider& metrics);

  /// False when the outputs aren't those of this run.
  bool run();

  ExecutionEngine& getEngine() const { return *engine_; }
  const ITensorMetadata& getMetadata() const { return *metadata_; }
  /// Whether the model is compiled for the machine: such models may bring their own thresholds and read
  /// images where the camera left them.
  bool isNative() const { return native_; }

  /// The inputs whose class begins with this. Throws when there is none.
  std::vector<TensorInfo> GetInputTensorInfo(const std::string& classPrefix) const;

  /// The tensor of the first of them.
  std::shared_ptr<OwningTensor> getInputTensor(const std::string& classPrefix) const;

  /// The tensor of that unique identifier, of whatever stage. Throws when there is none.
  const std::shared_ptr<OwningTensor>& getTensor(const std::string& identifier) const;

  // Null when there is no such tensor.
  std::shared_ptr<OwningTensor> getInputTensorByClass(const std::string& class_) const;
  std::shared_ptr<OwningTensor> getOutputTensorByClass(const std::string& class_) const;
  std::shared_ptr<OwningTensor> getInputTensorByName(const std::string& name) const;

  void reshapeTensor(const std::string& identifier, const std::vector<int32_t>& dims);

  // What the model's tensors hold; 0 when they don't tell.
  float readInitThreshold() const;
  float readKillThreshold() const;

 private:
  std::shared_ptr<OwningTensor> findTensor(const std::string& identifier) const;

  const size_t index_;
  const bool native_;
  TensorMap& tensors_;
  std::shared_ptr<ITensorMetadata> metadata_;
  std::shared_ptr<ExecutionEngine> engine_;
  PhaseDuration duration_;
  bool failed_ = false;  ///< in the last run
};

}  // namespace vesk
