#include "TrackingRunner/MessageApplier.h"

#include <mutex>
#include <utility>

#include "log/Log.h"

namespace vesk::tracking_runner {
namespace {

using Reason = TrackingRunner::StatusReason;

template <typename M>
const auto& valueOf(const Message& message) {
  return static_cast<const M&>(message).value;
}

/// Takes over what is wanted, if anything. False when that changes nothing.
template <typename T, typename U>
bool update(T& value, const std::optional<U>& wanted) {
  if (!wanted || value == *wanted) return false;
  value = *wanted;
  return true;
}

}  // namespace

void MessageApplier::applyAll() {
  const size_t waiting = state_.messages.size();
  if (waiting > 0 && waiting % 5 == 0)
    VESK_LOG_WARN(console, "Queue Size is growing, current size: {}", waiting);

  started_ = stopped_ = false;
  if (needs_model_ && hasModel()) startTracking();  // a switch has found one since
  while (const auto message = state_.messages.take()) {
    try {
      apply(*message);
    } catch (const std::exception& error) {
      VESK_LOG_ERROR(console, "A change of type {} failed: {}", message->type(), error.what());
    }
  }
  if (stopped_) state_.reportStatus(Reason::TrackingStopped);
  if (started_) state_.reportStatus(Reason::TrackingStarted);
}

void MessageApplier::apply(const Message& message) {
  switch (message.type()) {
    case Message::Stop:
      state_.stop.give();
      return state_.messages.close();
    case Message::StopTracking:
      return stopTracking();
    case Message::StartTracking:
      return startTracking();
    case Message::EnableMultiModelMode:
      return enableMultiModel(static_cast<const EnableMultiModelModeMessage&>(message));
    case Message::DisableMultiModelMode:
      return disableMultiModel();
    case Message::Framerate:
      return setFrameRate(valueOf<FramerateMessage>(message));
    case Message::FiducialsDetected:
      return markers_.report(valueOf<FiducialsDetectedMessage>(message));
    case Message::ModelEvaluationPaused:
      return pauseEvaluation(valueOf<ModelEvaluationPausedMessage>(message));
    case Message::FiducialTrackerState:
      return valueOf<FiducialTrackerStateMessage>(message) ? markers_.enable() : markers_.disable();
    default:
      if (!state_.isMultiModel()) return applyToSingleModel(message);
      VESK_LOG_ERROR(console, "Operation unsupported when in multi-model mode");
  }
}

void MessageApplier::applyToSingleModel(const Message& message) {
  switch (message.type()) {
    case Message::Reload:
      return reload(static_cast<const ReloadMessage&>(message));
    case Message::Orientation:
      return turnCamera(valueOf<CameraOrientationMessage>(message));
    case Message::ImageMask:
      return setImageMask(valueOf<ImageMaskMessage>(message));
    case Message::ImagesOn:
      return switchImages(valueOf<ImagesOnMessage>(message));
    case Message::AutoexposureEnabled:
      return switchAutoExposure(valueOf<AutoexposureEnabledMessage>(message));
    case Message::ISPEnabled:
      return state_.device->set_isp_enabled(valueOf<ISPEnabledMessage>(message));
    default:
      return;
  }
}

bool MessageApplier::hasModel() const {
  const std::lock_guard lock(state_.evaluator_lock);
  return state_.hand_tracker->has_evaluator();
}

void MessageApplier::startTracking() {
  needs_model_ = true;
  if (!hasModel() && !models_.select(state_.currentStatus().tracking_mode)) return;
  needs_model_ = false;
  if (state_.tracking.exchange(true)) return;
  started_ = true;
  state_.device->set_device_status(1);
  frames_.noteStart();  // not before: the model may have taken seconds to load
}

void MessageApplier::stopTracking() {
  needs_model_ = false;
  if (!state_.tracking.exchange(false)) return;
  stopped_ = true;
  state_.device->set_device_status(0);
}

void MessageApplier::reload(const ReloadMessage& message) {
  TrackingMode mode;
  bool changed = message.force || message.thresholds;
  {
    const std::lock_guard lock(state_.mutex);
    mode = state_.status.tracking_mode;
    changed |= update(mode, message.tracking_mode);
    changed |= update(state_.requested_hints, message.hints);
    changed |= update(state_.model_preference, message.model_preference);
  }
  if (changed) models_.startSwitch(mode, message.thresholds.has_value());
}

void MessageApplier::turnCamera(CameraOrientation orientation) {
  if (orientation == state_.currentStatus().camera_orientation) return;
  {
    const std::lock_guard lock(state_.evaluator_lock);
    state_.hand_tracker->set_camera_orientation(orientation, state_.device);
  }
  state_.setCalibration(state_.device->get_calibration());
  {
    const std::lock_guard lock(state_.mutex);
    state_.status.camera_orientation = orientation;
  }
  frames_.forgetUndistortion();
  state_.reportStatus(Reason::OrientationChanged);
}

void MessageApplier::setImageMask(const MaskConfig& mask) {
  if (mask == state_.currentStatus().image_mask) return;
  {
    const std::lock_guard lock(state_.evaluator_lock);
    state_.hand_tracker->set_image_mask(mask, state_.currentCalibration());
  }
  {
    const std::lock_guard lock(state_.mutex);
    state_.status.image_mask = mask;
  }
  state_.reportStatus(Reason::ImageMaskChanged);
}

void MessageApplier::switchImages(bool on) {
  {
    const std::lock_guard lock(state_.mutex);
    state_.status.images_on = on;
  }
  state_.reportStatus(Reason::ImagesSwitched);
  VESK_LOG_INFO(console, "ImageStreaming has been {}", on ? "Enabled" : "Disabled");
}

void MessageApplier::switchAutoExposure(bool enabled) {
  {
    const std::lock_guard lock(state_.evaluator_lock);
    state_.hand_tracker->set_auto_exposure_enabled(enabled);
  }
  {
    const std::lock_guard lock(state_.mutex);
    state_.status.auto_exposure_enabled = enabled;
  }
  state_.reportStatus(Reason::AutoExposureSwitched);
}

void MessageApplier::enableMultiModel(const EnableMultiModelModeMessage& message) {
  if (state_.isMultiModel()) {
    VESK_LOG_ERROR(console, "Already in multi-model mode");
    return;
  }
  std::vector<uint32_t> virtual_ids;
  for (const MultiModelEntry& entry : message.entries) virtual_ids.push_back(entry.virtual_device_id);
  {
    const std::lock_guard lock(state_.evaluator_lock);
    state_.hand_tracker->set_multi_model_evaluators(std::move(message.evaluators));
  }
  {
    const std::lock_guard lock(state_.mutex);
    state_.device_ids = std::move(virtual_ids);
  }
  state_.listener.onDevicesChanged();
}

void MessageApplier::disableMultiModel() {
  if (!state_.isMultiModel()) {
    VESK_LOG_ERROR(console, "Can't exit multi-model mode if not already in it");
    return;
  }
  {
    const std::lock_guard lock(state_.evaluator_lock);
    state_.hand_tracker->clear_multi_model_evaluators();
  }
  {
    const std::lock_guard lock(state_.mutex);
    state_.device_ids = {state_.device_id};
  }
  state_.listener.onDevicesChanged();
}

void MessageApplier::setFrameRate(double fps) {
  if (!state_.setFrameRate(fps)) VESK_LOG_ERROR(console, "Could not set device framerate to {}", fps);
}

void MessageApplier::pauseEvaluation(bool paused) {
  const std::lock_guard lock(state_.evaluator_lock);
  if (state_.hand_tracker->has_evaluator()) state_.hand_tracker->set_model_evaluation_paused(paused);
}

}  // namespace vesk::tracking_runner
