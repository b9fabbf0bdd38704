#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "AutoExposure/AutoExposureController.h"
#include "HandTracker/pipeline/HandTracker.h"
#include "HandTracker/pipeline/ModelHands.h"
#include "HandTracker/preprocessing/ImageMask.h"
#include "HandTracker/preprocessing/NoiseCorrection.h"
#include "HandTracker/preprocessing/Orientation.h"
#include "Metrics/EventRateMeter.h"
#include "Metrics/StatsCounterSet.h"

namespace vesk {

/// The tracker of the service.
///
/// It runs one model, or lets a second one take over from it, or runs several side by side: whichever there
/// are. The hands belong to the tracker, so that they go on when the model changes.
class HandTrackerImpl : public HandTracker {
 public:
  HandTrackerImpl(const std::shared_ptr<CaptureDevice>& device, TrackingMode mode,
                  std::function<void(float)> exposure_step, const Config& config);

  std::vector<TrackingResult> process(const FrameInfo& info, const Frames& frames,
                                      const std::shared_ptr<const Calibration>& calibration) override;
  void preprocess(ImageFrame& frame) override;

  void set_evaluator(std::unique_ptr<IEvaluator> evaluator) override;
  bool has_evaluator() const override { return primary_.evaluator || is_multi_model(); }
  void set_camera_orientation(CameraOrientation orientation,
                              const std::shared_ptr<CaptureDevice>& device) override;
  void set_image_mask(const MaskConfig& mask, const std::shared_ptr<const Calibration>& calibration) override;
  void set_classifier_thresholds(float init, float kill) override;
  ModelScores get_model_scores() const override { return scores_; }

  bool is_auto_exposure_enabled() const override { return auto_exposure_enabled_; }
  void set_auto_exposure_enabled(bool enabled, TrackingMode mode) override;
  FrameSubtractionState frame_subtraction_state() const override;

  void set_multi_model_evaluators(std::vector<std::unique_ptr<IEvaluator>> evaluators) override;
  void clear_multi_model_evaluators() override { set_multi_model_evaluators({}); }
  bool is_multi_model() const override { return !side_by_side_.empty(); }
  void set_model_evaluation_paused(bool paused) override;

 private:
  struct Model {
    std::unique_ptr<IEvaluator> evaluator;
    /// The camera's latest, until the model has got it.
    std::shared_ptr<const Calibration> calibration = nullptr;
    /// Since its last result. Only kept side by side with others.
    bool failing = false;
  };

  /// One frame set, as `process` gets it.
  struct Shot {
    const FrameInfo& info;
    const Frames& frames;
  };

  TrackingResult track(Model& model, ModelHands& hands, const Shot& shot);
  void adjustExposure(const Shot& shot, const std::vector<Tensor>& patches) const;

  bool isSecondarysTurn(const Shot& shot);
  std::optional<TrackingResult> trySecondary(const Shot& shot);

  std::vector<TrackingResult> trackSideBySide(const Shot& shot);
  TrackingResult trackOrReport(Model& model, ModelHands& hands, const Shot& shot);

  /// What all results have in common that leave the tracker.
  void finish(const Shot& shot, std::vector<TrackingResult>& results);

  void throwIfMultiModel() const;

  Model primary_;
  // Only while it is about to take over.
  Model secondary_;
  uint32_t switch_frames_ = 0;
  uint32_t switch_attempts_ = 0;
  // Only in multi-model mode, where the primary model rests.
  std::vector<Model> side_by_side_;

  HandContext hand_context_;
  /// One for each model that runs side by side; the first also serves the primary. Never empty.
  std::vector<ModelHands> hands_ = std::vector<ModelHands>(1);
  uint32_t last_hand_count_ = 0;  ///< of the primary model
  EventRateMeter<10> frame_rate_;
  std::atomic<ModelScores> scores_{};

  AutoExposureController auto_exposure_;
  bool auto_exposure_enabled_;

  Reorient reorient_{false};
  ImageSwap image_swap_{false};
  ImageMask mask_;
  NoiseCorrection noise_correction_;

  StatsCounterSet::Counter& evaluator_duration_ = StatsCounterSet::instance().counter("evaluator::duration");
  /// How many results had no hand, one or two.
  const std::array<StatsCounterSet::Counter*, TrackingResult::kMaxHands + 1> hand_counters_{
      &StatsCounterSet::instance().counter("device::hands-0"),
      &StatsCounterSet::instance().counter("device::hands-1"),
      &StatsCounterSet::instance().counter("device::hands-2")};
};

}  // namespace vesk
