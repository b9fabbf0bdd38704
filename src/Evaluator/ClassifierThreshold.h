#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "Evaluator/ModelStageEvaluator.h"

/// The single numbers that a model's first stage gets from the evaluator, unless it has its own.
namespace vesk {

/// "init_threshold" or "kill_threshold" on its way into the model.
///
/// Any thread may set it. The next run of the model takes the value over, the frame after it is the first to
/// be judged by it.
class ClassifierThreshold {
 public:
  /// Starts with the value of `thresholds`, else with the model's parameter. Throws when the model has no
  /// such input.
  ClassifierThreshold(const std::string& name, const ModelStageEvaluator& stage,
                      const ThresholdMap& thresholds);

  /// False when the model brings its own and doesn't take another.
  bool isSettable() const { return settable_; }
  void set(float value);

  void takePending();
  void write() const;

 private:
  bool settable_;
  std::shared_ptr<OwningTensor> tensor_;  ///< null when there is nothing to write
  float value_ = 0;
  std::atomic<uint64_t> pending_ = 0;  ///< the bits of a float under a set bit, or 0
};

/// Writes the constants of the hand filter into the inputs that the model has for them.
void SetFilterTensors(const ModelStageEvaluator& stage);

}  // namespace vesk
