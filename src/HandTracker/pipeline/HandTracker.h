#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "Calibration/Calibration.h"
#include "Capture/CaptureDevice.h"
#include "Capture/ImageFrame.h"
#include "DataStructures/FrameInfo.h"
#include "DataStructures/MaskConfig.h"
#include "DataStructures/TrackingResult.h"
#include "Evaluator/IEvaluator.h"
#include "config/Config.h"

namespace vesk {

/// How sure the model is that each hand is there, 0 to 1.
struct ModelScores {
  float left = 0;
  float right = 0;
};

/// Whether a model looks at a lit frame between two dark ones.
enum class FrameSubtractionState {
  Off = 0,
  On = 1,
  Disagree = 2,  ///< while one model takes over from another of the other kind
};

/// Turns the frames of one camera into hands.
///
/// A tracking runner has one from its start to its end. The tracker has no lock: whoever calls it holds the
/// runner's evaluator lock, also to apply messages on the tracking thread. Only `get_model_scores` may be
/// called from any thread at any time.
class HandTracker {
 public:
  using Frames = std::vector<std::shared_ptr<ImageFrame>>;

  /// `exposure_step` is asked to make the images brighter by that share of their brightness, or darker; it is
  /// called within `process` and must not wait for the camera.
  static std::shared_ptr<HandTracker> create(const std::shared_ptr<CaptureDevice>& device, TrackingMode mode,
                                             std::function<void(float)> exposure_step, const Config& config);
  virtual ~HandTracker() = default;

  /// Whether the settings want auto exposure in that mode, and the camera knows it.
  static bool wants_auto_exposure(const CaptureDevice& device, TrackingMode mode, const Config& config);

  /// The hands of a frame, or of a dark, a lit and a dark one; in multi-model mode one result for each model.
  /// A calibration comes only with the frame at which the camera has changed it.
  virtual std::vector<TrackingResult> process(const FrameInfo& info, const Frames& frames,
                                              const std::shared_ptr<const Calibration>& calibration) = 0;
  /// Puts the images upright, masks them and takes out noise, all in the frame's own pixels: whoever needs
  /// the raw ones copies them before.
  virtual void preprocess(ImageFrame& frame) = 0;

  /// Without hands the model takes over at once. Else it has to see as many as the present one first, but
  /// waits no longer than some thirty frames. If it fails until then, the present one stays.
  virtual void set_evaluator(std::unique_ptr<IEvaluator> evaluator) = 0;
  virtual bool has_evaluator() const = 0;
  virtual void set_camera_orientation(CameraOrientation orientation,
                                      const std::shared_ptr<CaptureDevice>& device) = 0;
  virtual void set_image_mask(const MaskConfig& mask,
                              const std::shared_ptr<const Calibration>& calibration) = 0;
  /// How sure the model has to be to report a new hand, or to keep one. Throws when it can't be told.
  virtual void set_classifier_thresholds(float init, float kill) = 0;
  virtual ModelScores get_model_scores() const = 0;

  virtual bool is_auto_exposure_enabled() const = 0;
  /// Measures as suits the tracking mode.
  virtual void set_auto_exposure_enabled(bool enabled, TrackingMode mode) = 0;
  virtual FrameSubtractionState frame_subtraction_state() const = 0;

  /// Runs several models side by side, each with hands of its own. One that was about to take over rests
  /// meanwhile in the present one's place. None at all acts like the next operation.
  virtual void set_multi_model_evaluators(std::vector<std::unique_ptr<IEvaluator>> evaluators) = 0;
  /// Goes on with the model that rests.
  virtual void clear_multi_model_evaluators() = 0;
  virtual bool is_multi_model() const = 0;
  /// Models can't be paused: logs a warning and goes on.
  virtual void set_model_evaluation_paused(bool paused) = 0;
};

}  // namespace vesk
