#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <vector>

#include "Calibration/Calibration.h"
#include "Execution/Tensor.h"

namespace vesk {

/// Tells a model about the cameras: fills its input "calibration", and the rest of it with zeros.
///
/// For experiments a file can hold other values than those of the device, as a JSON array of the same length.
/// They count while the override is switched on. Used on the evaluator's thread; only the switch may be
/// flipped from any thread.
class CalibrationInput {
 public:
  CalibrationInput(std::shared_ptr<OwningTensor> tensor, std::filesystem::path overrideFile);

  /// Ignores, with an error in the log, what is too long for the model. Throws when the override file is
  /// broken.
  void setCameraCalibration(const Calibration& calibration);

  /// Tells only where the cameras are now, if the calibration can tell.
  void updateFromDevice(const Calibration& calibration);

  /// Takes effect with the next calibration.
  void toggleOverride();

 private:
  void loadCalibrationOverride();
  void setCalibrationTensor();
  bool isOverridden() const { return overrideEnabled_ && !override_.empty(); }

  const std::shared_ptr<OwningTensor> tensor_;
  const std::filesystem::path overrideFile_;
  std::vector<float> raw_;  ///< of the device
  std::vector<float> override_;
  std::atomic<bool> overrideEnabled_ = false;
};

}  // namespace vesk
