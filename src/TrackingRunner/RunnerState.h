#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "TrackingRunner/CameraRecording.h"
#include "TrackingRunner/DeviceSettings.h"
#include "TrackingRunner/FairMutex.h"
#include "TrackingRunner/MessageQueue.h"
#include "TrackingRunner/StopSignal.h"
#include "TrackingRunner/TrackingRunner.h"

namespace vesk::tracking_runner {

/// What the threads of a runner share with one another and with its callers. Lives as long as the runner.
///
/// None of the locks is held while the listener is called. Who needs both takes the evaluator lock first.
struct RunnerState {
  RunnerState(const Config& config, const TrackingRunner& runner, TrackingRunner::Listener& listener,
              uint32_t device_id, CameraOrientation orientation, const MaskConfig& mask,
              std::shared_ptr<TrackingRunner::ResourceCreator> resources);

  // Each for the moment
  std::vector<uint32_t> deviceIds() const;
  bool isMultiModel() const;
  TrackingRunner::Status currentStatus() const;
  TrackingRunner::Source source() const;
  std::shared_ptr<const Calibration> currentCalibration() const;
  /// None until somebody sets some. Every model is loaded with them.
  ThresholdMap clientThresholds() const;

  /// False when it is the present one, or none: then nothing changes.
  bool setCalibration(const std::shared_ptr<const Calibration>& calibration);
  /// As the settings have it for the present tracking mode. Call it with the evaluator lock held.
  void switchAutoExposure();
  /// Reports what is news.
  void setCanTrack(bool can_track);
  /// Brings the thresholds of clients to the running model, if there is one. Throws when it has its own.
  void applyThresholds();
  void reportStatus(TrackingRunner::StatusReason reason) const;
  /// Happens once, whatever stays away.
  bool claimBrokenDeviceReport() { return !broken_device_reported_.exchange(true); }

  const Config& config;
  const TrackingRunner& runner;
  TrackingRunner::Listener& listener;
  const uint32_t device_id;  ///< the real one, also in multi-model mode
  const std::shared_ptr<CaptureDevice> device;
  const std::shared_ptr<TrackingRunner::ResourceCreator> resources;

  MessageQueue messages;
  DeviceSettings settings;
  CameraRecording recording;
  StopSignal stop;
  std::atomic<bool> tracking = false;

  /// Held by whoever calls the hand tracker: by the tracking thread for a whole frame, but not while it waits
  /// for one.
  FairMutex evaluator_lock;
  std::shared_ptr<HandTracker> hand_tracker;

  /// Guards all below. Held for copies only.
  mutable std::mutex mutex;
  /// What results are reported for: the device or, in multi-model mode, each model in its order.
  std::vector<uint32_t> device_ids;
  TrackingRunner::Status status;  ///< but for `tracking`
  std::shared_ptr<const Calibration> calibration;
  TransformSet transforms;  ///< those of the calibration
  DeviceHints hints;
  std::vector<std::string> active_hints;
  std::vector<ModelInfo> active_models;
  std::optional<std::string> model_preference;
  ThresholdMap thresholds;                     ///< of clients
  bool has_thresholds = false;                 ///< The running model was loaded with some.
  std::optional<double> requested_frame_rate;  ///< by the user
  bool frame_rate_is_newer = false;            ///< than hints about it, which else weigh more

 private:
  std::atomic<bool> broken_device_reported_ = false;
};

}  // namespace vesk::tracking_runner
