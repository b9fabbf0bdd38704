#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "Evaluator/BoneLengthCorrection.h"
#include "Evaluator/CalibrationInput.h"
#include "Evaluator/ClassifierThreshold.h"
#include "Evaluator/IEvaluator.h"
#include "Evaluator/ImageInput.h"
#include "Evaluator/ModelStageEvaluator.h"
#include "Evaluator/PhaseDuration.h"

namespace vesk {

class TensorDumper;

/// The evaluator of the tracking service. Its parts each bring one kind of input to the model; it runs the
/// stages in order and reads the last one's outputs.
class Evaluator : public IEvaluator {
 public:
  /// An evaluator that has run its model once. Null when the model can't be used; the log tells why. Without
  /// `boneLengthCorrection` the user's setting "bone_length_correction" counts.
  static std::unique_ptr<IEvaluator> create(const std::shared_ptr<const Calibration>& calibration,
                                            const ModelInfo& model, const ThresholdMap& thresholds,
                                            std::optional<bool> boneLengthCorrection);

  EvaluatorOutput getOutput(const std::vector<std::shared_ptr<ImageFrame>>& frames,
                            const std::shared_ptr<const Calibration>& calibration) override;
  void setCameraCalibration(const std::shared_ptr<const Calibration>& calibration) override;
  void setInitThreshold(float threshold) override;
  void setKillThreshold(float threshold) override;
  float getInitThreshold() const override { return stages_.front()->readInitThreshold(); }
  float getKillThreshold() const override;
  const ModelInfo& getModel() const override { return model_; }
  bool usesFrameSubtraction() const override { return model_.getFrameSubtraction(); }

  // For whoever examines a model; the service calls none of these.
  /// Switches between the device's calibration and that of "calibration.json" beside the program, from the
  /// next calibration on. From any thread.
  void toggleCalibration() { calibration_.toggleOverride(); }
  /// Sends what the last run cut out of the images to the control channel.
  void broadcastPatches() const;
  void dumpOutputTensors(TensorDumper& dumper) const;

 private:
  using Stages = std::vector<std::unique_ptr<ModelStageEvaluator>>;

  /// A tensor of the last stage that the first one gets back with the next frames.
  struct ManualUpdate {
    std::shared_ptr<OwningTensor> input;
    std::shared_ptr<OwningTensor> output;
  };

  Evaluator(const Calibration& calibration, const ModelInfo& model, const ThresholdMap& thresholds,
            bool boneLengthCorrection);

  void bindOutputs();
  void buildManualUpdates();
  void applyManualUpdates() const;
  bool evaluate();
  PoseData decodeHandData();
  std::vector<Tensor> collectRawPatches(const PoseData& pose) const;
  void reportTimings();

  const ModelInfo model_;
  const std::shared_ptr<qm::MetricProvider> metrics_;
  PhaseDuration setupDuration_;
  PhaseDuration cleanupDuration_;

  TensorMap tensors_;  ///< outlives the engines
  const Stages stages_;

  ImageInput images_;
  CalibrationInput calibration_;
  ClassifierThreshold initThreshold_;
  ClassifierThreshold killThreshold_;
  std::vector<ManualUpdate> manualUpdates_;

  std::shared_ptr<OwningTensor> handData_;
  // Left and right; null where the model has none.
  std::array<std::shared_ptr<OwningTensor>, 2> rawPatches_;
  std::array<std::shared_ptr<OwningTensor>, 2> gestures_;

  std::optional<BoneLengthCorrection> boneLengths_;
  PhaseDuration::Clock::time_point lastTimingReport_ = PhaseDuration::Clock::now();
};

}  // namespace vesk
