/*
 * Takes the waiting messages one by one and turns them into changes of the shared state, the
 * device, the models or the marker tracker. Starting and stopping only set flags during a round,
 * and their status reports follow at its end. A start that finds no model stays noted in
 * needs_model_ until a later message completes or cancels it. Code that needs both locks takes
 * evaluator_lock before mutex.
 */
#include "TrackingRunner/MessageApplier.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "HintResolver/Hints.h"
#include "log/Log.h"

namespace vesk::tracking_runner {
namespace {

using Reason = TrackingRunner::StatusReason;

/// Takes over what is wanted, if anything. False when that changes nothing.
template <typename T, typename U>
bool update(T& value, const std::optional<U>& wanted) {
  // No wish and a wish for the present value both count as no change, so that repeating a request
  // doesn't by itself load a model again.
  if (!wanted || value == *wanted) return false;
  value = *wanted;
  return true;
}

}  // namespace

void MessageApplier::applyAll() {
  const size_t waiting = state_.messages.size();
  // Warns at multiples of five only: 5 and 10 waiting messages are logged, 6 to 9 aren't.
  if (waiting > 0 && waiting % 5 == 0)
    VESK_LOG_WARN(console, "Queue Size is growing, current size: {}", waiting);

  // Set by startTracking and stopTracking. However often tracking changes in one round, each kind
  // is reported once at most.
  started_ = stopped_ = false;
  while (const auto message = state_.messages.take()) {
    try {
      apply(message);
    } catch (const std::exception& error) {
      VESK_LOG_ERROR(console, "A change of type {} failed: {}", static_cast<int>(message->type()),
                     error.what());
    }
  }
  // Comes after the loop, when the last request of the round has settled only_recorded_, and
  // before the reports, which include what it starts or stops.
  followRecording();
  if (stopped_) state_.reportStatus(Reason::TrackingStopped);
  if (started_) state_.reportStatus(Reason::TrackingStarted);
}

void MessageApplier::apply(const MessageQueue::Item& item) {
  const Message& message = *item;
  switch (message.type()) {
    case Message::Stop:
      state_.stop.give();
      // Closing drops whatever is left, so the next take returns nothing and the loop in applyAll
      // ends.
      return state_.messages.close();
    case Message::StopTracking:
      only_recorded_ = false;
      return stopTracking();
    case Message::StartTracking:
      only_recorded_ = false;
      return startTracking();
    case Message::TrackIfRecorded:
      // Only the rule is set here; followRecording acts on it at the end of the round.
      only_recorded_ = true;
      return;
    case Message::Wake:
      // Completes a start that had to wait for a model; without one, waking changes nothing here.
      if (needs_model_) startTracking();
      return;
    case Message::ImageMask:
      return setImageMask(valueOf<ImageMaskMessage>(message));
    case Message::ImagesOn:
      return switchImages(valueOf<ImagesOnMessage>(message));
    case Message::AutoexposureEnabled:
      return switchAutoExposure();
    case Message::ISPEnabled:
    case Message::Exposure:
    case Message::Gain:
    case Message::LedPulseWidth:
      return state_.settings.push(item);
    case Message::EnableMultiModelMode:
      return enableMultiModel(static_cast<const EnableMultiModelModeMessage&>(message));
    case Message::DisableMultiModelMode:
      return disableMultiModel();
    case Message::FiducialsDetected:
      return markers_.report(valueOf<FiducialsDetectedMessage>(message));
    case Message::ModelEvaluationPaused:
      return pauseEvaluation(valueOf<ModelEvaluationPausedMessage>(message));
    case Message::FiducialTrackerState:
      return valueOf<FiducialTrackerStateMessage>(message) ? markers_.enable() : markers_.disable();
    default:
      applyToSingleModel(message);
  }
}

void MessageApplier::applyToSingleModel(const Message& message) {
  const bool is_reload = message.type() == Message::Reload;
  if (state_.isMultiModel()) {
    // A setting of all cameras has changed, which the single model is to follow when it's back.
    if (is_reload && static_cast<const ReloadMessage&>(message).force)
      single_model_.reload = true;
    else
      VESK_LOG_ERROR(console, "Operation unsupported when in multi-model mode");
  } else if (is_reload) {
    reload(static_cast<const ReloadMessage&>(message));
  } else if (message.type() == Message::Orientation) {
    turnCamera(valueOf<CameraOrientationMessage>(message));
  }
}

bool MessageApplier::hasModel() const {
  const std::lock_guard lock(state_.evaluator_lock);
  return state_.hand_tracker->has_evaluator();
}

void MessageApplier::startTracking() {
  // Set before the checks and cleared only once there is a model. Both early returns leave it
  // true, so that Wake or enableMultiModel can try again.
  needs_model_ = true;
  if (!hasModel()) {
    // With a switch under way, nothing is selected here and the start stays noted.
    if (models_.isSwitching()) return;
    if (!models_.select(state_.currentStatus().tracking_mode)) return state_.setCanTrack(false);
  }
  needs_model_ = false;
  // exchange returns the former value, so starting twice neither sets the device status again nor
  // causes another report.
  if (state_.tracking.exchange(true)) return;
  started_ = true;
  state_.device->set_device_status(1);
  frames_.noteStart();  // not before: the model may have taken seconds to load
}

void MessageApplier::stopTracking() {
  // Calls off a start that still waits for its model, even if tracking isn't on yet.
  needs_model_ = false;
  if (!state_.tracking.exchange(false)) return;
  stopped_ = true;
  state_.device->set_device_status(0);
}

void MessageApplier::followRecording() {
  if (!only_recorded_) return;
  // A start that waits for its model counts as on. Otherwise it would be tried again in each
  // round, and a recording that ends meanwhile wouldn't cancel it.
  const bool is_on = state_.tracking || needs_model_;
  const bool is_recorded = state_.recording.state() == Recorder::State::Running;
  if (is_recorded && !is_on) startTracking();
  if (!is_recorded && is_on) stopTracking();
}

void MessageApplier::reload(const ReloadMessage& message) {
  TrackingMode mode;
  // Thresholds and an archive aren't compared with those in use: giving either is enough for a
  // switch.
  bool changed = message.force || message.thresholds || message.archive;
  {
    const std::lock_guard lock(state_.mutex);
    mode = state_.status.tracking_mode;
    // Only the local copy of the mode changes, while hints and preference are stored in the state
    // at once. The updates are joined with |= so that each one runs even when changed is already
    // true.
    changed |= update(mode, message.tracking_mode);
    changed |= update(state_.hints, message.hints);
    changed |= update(state_.model_preference, message.model_preference);
    // Told after a frame rate, the same hint about it counts again.
    const std::vector<std::string>& hints = state_.hints.valid;
    if (message.hints && std::any_of(hints.begin(), hints.end(), qm::Hints::setsFrameRate))
      changed |= std::exchange(state_.frame_rate_is_newer, false);
  }
  if (changed) return models_.startSwitch(mode, message);
  // Somebody else may have asked for another one and been overtaken.
  if (message.tracking_mode) state_.reportStatus(Reason::ModelSelected);
}

void MessageApplier::turnCamera(CameraOrientation orientation) {
  if (orientation == state_.currentStatus().camera_orientation) return;
  {
    // Held over all the steps, so that whoever takes it next finds hand tracker, calibration and
    // status in agreement.
    const std::lock_guard tracker_lock(state_.evaluator_lock);
    state_.hand_tracker->set_camera_orientation(orientation, state_.device);
    state_.setCalibration(state_.device->get_calibration());
    // Taken inside evaluator_lock, as in setImageMask. With the opposite order in one place, two
    // threads could block each other for good.
    const std::lock_guard lock(state_.mutex);
    state_.status.camera_orientation = orientation;
  }
  frames_.noteTurn();
  state_.reportStatus(Reason::OrientationChanged);
}

void MessageApplier::setImageMask(const MaskConfig& mask) {
  if (mask == state_.currentStatus().image_mask) return;
  {
    const std::lock_guard tracker_lock(state_.evaluator_lock);
    state_.hand_tracker->set_image_mask(mask, state_.currentCalibration());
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
  VESK_LOG_DEBUG(console, "ImageStreaming has been {}", on ? "Enabled" : "Disabled");
}

void MessageApplier::switchAutoExposure() {
  {
    const std::lock_guard lock(state_.evaluator_lock);
    state_.switchAutoExposure();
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
  std::vector<ModelInfo> models;
  // The models must be asked for before the evaluators are moved to the hand tracker, which
  // empties the message's list.
  for (const auto& evaluator : message.evaluators) {
    evaluator->setCameraCalibration(state_.currentCalibration());  // it may be newer than they are
    models.push_back(evaluator->getModel());
  }
  {
    const std::lock_guard lock(state_.evaluator_lock);
    state_.hand_tracker->set_multi_model_evaluators(std::move(message.evaluators));
  }
  {
    const std::lock_guard lock(state_.mutex);
    state_.device_ids = std::move(virtual_ids);
    // Puts the single model's models and hints aside for disableMultiModel and forgets any reload
    // noted earlier.
    single_model_ = {std::exchange(state_.active_models, std::move(models)),
                     std::exchange(state_.active_hints, {}), false};
    // The evaluators are in place, so an earlier failure to select a model no longer counts.
    state_.status.can_track = true;
  }
  state_.listener.onDevicesChanged();
  // A start noted for lack of a model can now go ahead.
  if (needs_model_) startTracking();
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
    // Clients see the camera's own id again instead of the virtual ones.
    state_.device_ids = {state_.device_id};
    state_.active_models = std::move(single_model_.models);
    state_.active_hints = std::move(single_model_.hints);
  }
  state_.listener.onDevicesChanged();
  if (!hasModel()) stopTracking();  // the next start finds one
  // Comes last, when the single model's lists are back and reload no longer meets multi-model
  // mode. Being forced, it switches although no value differs.
  if (single_model_.reload) reload(ReloadMessage(true));
}

void MessageApplier::pauseEvaluation(bool paused) {
  // One lock covers check and call, so the evaluator can't be taken away between them by another
  // holder. Without an evaluator the request is dropped, not kept for the next one.
  const std::lock_guard lock(state_.evaluator_lock);
  if (state_.hand_tracker->has_evaluator()) state_.hand_tracker->set_model_evaluation_paused(paused);
}

}  // namespace vesk::tracking_runner
