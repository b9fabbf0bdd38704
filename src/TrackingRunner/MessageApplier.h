#pragma once

#include "TrackingRunner/FrameTracker.h"
#include "TrackingRunner/MarkerTracking.h"
#include "TrackingRunner/ModelSelector.h"
#include "TrackingRunner/RunnerState.h"

namespace vesk::tracking_runner {

/// Applies what a runner has been asked to change. Belongs to the tracking thread, which calls it between two
/// frames.
class MessageApplier {
 public:
  MessageApplier(RunnerState& state, ModelSelector& models, FrameTracker& frames, MarkerTracking& markers)
      : state_(state), models_(models), frames_(frames), markers_(markers) {}

  /// Applies what is in the queue, but for what waits for another model. A message that fails is logged.
  void applyAll();

 private:
  void apply(const MessageQueue::Item& item);
  /// Those that would have to reach every model at once.
  void applyToSingleModel(const Message& message);

  bool hasModel() const;
  void startTracking();
  void stopTracking();
  /// Tracks exactly while the camera is recorded, when that is all it's needed for.
  void followRecording();
  void reload(const ReloadMessage& message);
  void turnCamera(CameraOrientation orientation);
  void setImageMask(const MaskConfig& mask);
  void switchImages(bool on);
  void switchAutoExposure();
  void enableMultiModel(const EnableMultiModelModeMessage& message);
  void disableMultiModel();
  void pauseEvaluation(bool paused);

  RunnerState& state_;
  ModelSelector& models_;
  FrameTracker& frames_;
  MarkerTracking& markers_;

  bool needs_model_ = false;    ///< for the tracking that has been asked for
  bool only_recorded_ = false;  ///< nobody else needs the camera

  /// What the single model's place is taken by in multi-model mode.
  struct {
    std::vector<ModelInfo> models;
    std::vector<std::string> hints;
    bool reload = false;  ///< has been asked for meanwhile
  } single_model_;

  // What the present round has done.
  bool started_ = false;
  bool stopped_ = false;
};

}  // namespace vesk::tracking_runner
