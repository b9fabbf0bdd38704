#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "Evaluator/IEvaluator.h"

namespace vesk {

/// "init_threshold" and "kill_threshold", for models that are to use others than their own.
using ThresholdMap = std::unordered_map<std::string, float>;

class Evaluator {
 public:
  /// An evaluator that has run its model once. Null when the model can't be used; the log tells why. Without
  /// `boneLengthCorrection` the user's setting counts.
  static std::unique_ptr<IEvaluator> create(const std::shared_ptr<const Calibration>& calibration,
                                            const ModelInfo& model, const ThresholdMap& thresholds,
                                            std::optional<bool> boneLengthCorrection);
};

}  // namespace vesk
