#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "Calibration/Calibration.h"
#include "Capture/ImageFrame.h"
#include "Evaluator/PoseData.h"
#include "Execution/Tensor.h"
#include "Model/ModelInfo.h"

namespace vesk {

/// What a model makes of one set of frames.
struct EvaluatorOutput {
  PoseData pose;
  /// What the model cut out around each present hand, left first: floats in the shape 1, rows, columns,
  /// channels. Views of the evaluator's own memory: the next `getOutput` overwrites them.
  std::vector<Tensor> patches;
  /// The likeliest gesture of the left and the right hand, if the model knows gestures.
  std::optional<std::pair<int32_t, int32_t>> gestures;
};

/// Runs one model on the frames of one camera.
///
/// Made ready to run, by `Evaluator::create`, when the camera's model is chosen; lives until another model
/// takes over. Used by one thread at a time; only the thresholds may be set from any thread at any moment.
class IEvaluator {
 public:
  virtual ~IEvaluator() = default;

  /// Finds the hands in a set of frames: one frame, or three (dark, lit, dark) for a model that uses frame
  /// subtraction. When a calibration is given, the model learns where the cameras are now.
  ///
  /// Throws when the images aren't of the number and size that the model takes.
  virtual EvaluatorOutput getOutput(const std::vector<std::shared_ptr<ImageFrame>>& frames,
                                    const std::shared_ptr<const Calibration>& calibration) = 0;

  /// Takes effect with the next frames. A calibration that is too long for the model is logged and ignored.
  virtual void setCameraCalibration(const std::shared_ptr<const Calibration>& calibration) = 0;

  /// How sure the model has to be of a hand to report a new one, or to keep one. Takes effect within two
  /// frames. Throw when the model insists on its own thresholds.
  virtual void setInitThreshold(float threshold) = 0;
  virtual void setKillThreshold(float threshold) = 0;

  /// As the model has them now; 0 when it doesn't tell.
  virtual float getInitThreshold() const = 0;
  virtual float getKillThreshold() const = 0;

  virtual const ModelInfo& getModel() const = 0;
  virtual bool usesFrameSubtraction() const = 0;
};

}  // namespace vesk
