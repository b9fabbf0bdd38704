/*
 * Keeps what a runner's threads share and gives it out as copies, each made under the mutex and
 * used after it is free. Changes are worked out first, stored under the lock and reported when it
 * has been released. Where the hand tracker is involved, the evaluator lock comes before the
 * mutex. One thread can't lock the mutex twice, so a method that holds it mustn't call another
 * that takes it.
 */
#include "TrackingRunner/RunnerState.h"

#include <utility>

namespace vesk::tracking_runner {

RunnerState::RunnerState(const Config& config, const TrackingRunner& runner,
                         TrackingRunner::Listener& listener, uint32_t device_id,
                         CameraOrientation orientation, const MaskConfig& mask,
                         std::shared_ptr<TrackingRunner::ResourceCreator> resources)
    : config(config),
      runner(runner),
      listener(listener),
      device_id(device_id),
      device(runner.captureDevice()),
      resources(std::move(resources)),
      recording(device_id, device),
      device_ids{device_id} {
  status.tracking_mode = device->default_tracking_mode();
  status.camera_orientation = orientation;
  status.image_mask = mask;
  settings.frame_rate = device->get_fps();
}

std::vector<uint32_t> RunnerState::deviceIds() const {
  const std::lock_guard lock(mutex);
  return device_ids;
}

bool RunnerState::isMultiModel() const {
  const std::lock_guard lock(mutex);
  // The list starts with the device's own id, say {3}. In multi-model mode it has the ids of the
  // models instead, so {7, 8} gives true. It must not be empty, as `front` needs an element.
  return device_ids.front() != device_id;
}

TrackingRunner::Status RunnerState::currentStatus() const {
  const std::lock_guard lock(mutex);
  TrackingRunner::Status current = status;
  current.tracking = tracking;
  if (device->has_ended()) current.can_track = false;
  return current;
}

TrackingRunner::Source RunnerState::source() const {
  TrackingRunner::Source source;
  source.device_type = runner.device().type;
  {
    const std::lock_guard lock(mutex);
    source.calibration = calibration;
    source.transforms = transforms;
    source.tracking_mode = status.tracking_mode;
  }
  source.transforms.deviceTransform = device->get_device_transform();
  return source;
}

std::shared_ptr<const Calibration> RunnerState::currentCalibration() const {
  const std::lock_guard lock(mutex);
  return calibration;
}

ThresholdMap RunnerState::clientThresholds() const {
  const std::lock_guard lock(mutex);
  return thresholds;
}

bool RunnerState::setCalibration(const std::shared_ptr<const Calibration>& changed) {
  if (!changed || changed == currentCalibration()) return false;
  TransformSet converted;
  converted.toLegacyFrame =
      changed->get_transform_to(CoordinateFrame::VeskLegacy).value_or(Matrix4::Identity());
  converted.toCameraZeroFrame =
      changed->get_transform_to(CoordinateFrame::CamZero).value_or(Matrix4::Identity());

  // Calibration and transforms change under one lock, so `source` can't pair one with the
  // transforms of another.
  const std::lock_guard lock(mutex);
  calibration = changed;
  transforms = converted;
  return true;
}

void RunnerState::switchAutoExposure() {
  const TrackingMode mode = currentStatus().tracking_mode;
  const bool enabled = HandTracker::wants_auto_exposure(*device, mode, config);
  hand_tracker->set_auto_exposure_enabled(enabled, mode);
  const std::lock_guard lock(mutex);
  status.auto_exposure_enabled = enabled;
}

void RunnerState::setCanTrack(bool can_track) {
  {
    const std::lock_guard lock(mutex);
    // While `can_track` is unset it equals neither value, so the first call reports even a false.
    // The block ends the lock before the report, whose `deviceIds` takes the mutex itself.
    if (std::exchange(status.can_track, can_track) == can_track) return;
  }
  reportStatus(TrackingRunner::StatusReason::CanTrackChanged);
}

void RunnerState::applyThresholds() {
  const std::lock_guard tracker_lock(evaluator_lock);
  // Read with the evaluator lock held, so that of two callers the later one can't put older values
  // back.
  const ThresholdMap latest = clientThresholds();
  try {
    hand_tracker->set_classifier_thresholds(latest.at("init_threshold"), latest.at("kill_threshold"));
  } catch (const std::exception&) {
    const std::lock_guard lock(mutex);
    if (has_thresholds) throw;
    // Native models take them only when they were loaded with some.
    const std::optional<DeviceHints> same_hints;
    const std::optional<std::string> same_model;
    // Because the message carries thresholds, `ModelSelector::switchModel` loads the model anew
    // even though it is already running.
    messages.push(std::make_shared<ReloadMessage>(std::nullopt, same_hints, same_model, latest));
  }
}

void RunnerState::reportStatus(TrackingRunner::StatusReason reason) const {
  for (const uint32_t id : deviceIds()) listener.onStatusChanged(id, reason, runner);
}

}  // namespace vesk::tracking_runner
