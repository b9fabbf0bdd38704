/*
 * Finds a model that suits the device, the tracking mode and the hints, loads it and hands it to
 * the hand tracker. `select` runs the chain: `findCandidates` lists models, `choose` lets the
 * hints decide, and `use` loads the choice, sets up the device and installs the result. A
 * candidate that fails is struck out and the hints decide again among the rest. `startSwitch` does
 * this on a second thread; the evaluator lock is taken for the exchange and not for the loading,
 * so frames go on in the meantime.
 */
#include "TrackingRunner/ModelSelector.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>
#include <system_error>
#include <utility>

#include "HintResolver/HintResolver.h"
#include "log/Log.h"

namespace vesk::tracking_runner {
namespace {

/// However often clients change their minds, the hands get some time with each model.
constexpr std::chrono::milliseconds kPauseBetweenSwitches(200);

ModelQuery queryFor(CaptureDevice& device, TrackingMode mode) {
  ModelQuery query;
  query.deviceName = device.get_device_type();
  query.trackingMode = mode;
  query.calibration = device.get_calibration_type();
  query.cameraCount = device.get_camera_count();
  query.requireDeviceMatch = device.requires_device_specific_models();
  return query;
}

bool isSameModel(const ModelInfo& a, const ModelInfo& b) {
  return a.getName() == b.getName() && a.getId() == b.getId() && a.getTime() == b.getTime();
}

/// Multi-model mode gives each model the frames as they come.
bool takesFramesOf(const TrackingRunner::Device& device, const ModelInfo& model) {
  // Nothing is converted for the model. With two cameras at 640x480, a two-camera model passes if
  // it has that size or none set; 640x400 or a need for frame subtraction rules it out.
  const ModelInfo::ImageResolution& size = model.getImageResolution();
  return model.getCameraCount() == device.camera_count && !model.getFrameSubtraction() &&
         (size.unset || (size.width == device.image_size.width && size.height == device.image_size.height));
}

void logMissingModel(const std::vector<ModelInfo>& candidates) {
  if (candidates.empty()) {
    VESK_LOG_ERROR(console, "Failed to create evaluator: could not load any models");
    return;
  }
  VESK_LOG_ERROR(console, "No compatible models");
  for (const ModelInfo& candidate : candidates)
    VESK_LOG_INFO(console, "Model {} is for {}", candidate.getId(), fmt::join(candidate.getTags().tags, " "));
}

}  // namespace

bool ModelSelector::select(TrackingMode mode, bool renew) try {
  std::vector<ModelInfo> candidates = findCandidates(mode);
  // Each failed round removes one candidate, so the loop ends at the latest when the list is empty
  // and `choose` returns nothing. With A and B, a failure to load A leads to a new choice from B
  // alone. The stop signal is looked at between rounds.
  while (!state_.stop.given()) {
    const std::optional<Choice> choice = choose(candidates);
    if (!choice) {
      logMissingModel(candidates);
      return false;
    }
    if (use(*choice, mode, renew)) return true;
    candidates.erase(std::find_if(candidates.begin(), candidates.end(), [&](const ModelInfo& candidate) {
      return isSameModel(candidate, choice->model);
    }));
  }
  return false;
} catch (const std::exception& error) {
  VESK_LOG_ERROR(console, "Exception updating evaluator: {}", error.what());
  return false;
}

std::vector<ModelInfo> ModelSelector::findCandidates(TrackingMode mode) const {
  const ModelQuery query = queryFor(*state_.device, mode);
  const auto archive = openArchive();
  if (archive && (mode == archive_.mode || archive->serves(mode))) return archive->getPlatformModels(query);
  if (!archive_.name.empty())
    VESK_LOG_WARN(console, "Model {} was chosen, but isn't there for tracking mode {}: others run",
                  archive_.name, TrackingModeToString(mode));
  return state_.resources->createModelManager()->getPlatformModels(query);
}

std::unique_ptr<IModelManager> ModelSelector::openArchive() const try {
  return archive_.name.empty() ? nullptr : state_.resources->createSpecificModelManager(archive_.name);
} catch (const std::exception&) {
  return nullptr;  // it has been removed since
}

bool ModelSelector::canSelect() {
  try {
    // Goes as far as the choice and loads nothing, so a model that is found here may still fail in
    // `use`.
    return choose(findCandidates(state_.currentStatus().tracking_mode)).has_value();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Looking for models failed: {}", error.what());
    return false;
  }
}

std::optional<ModelSelector::Choice> ModelSelector::choose(const std::vector<ModelInfo>& candidates) {
  if (candidates.empty()) return {};
  std::vector<std::string> hints;
  {
    // The lock covers the copying alone. A preferred model goes first: preference `m1` with the
    // hints `a` and `b` gives `model_id:m1`, `a`, `b`.
    const std::lock_guard lock(state_.mutex);
    if (state_.model_preference) hints.push_back("model_id:" + *state_.model_preference);
    hints.insert(hints.end(), state_.hints.valid.begin(), state_.hints.valid.end());
  }
  VESK_LOG_DEBUG(console, "Requested hints:");
  for (const std::string& hint : hints) VESK_LOG_DEBUG(console, "- {}", hint);

  std::vector<ModelDescription> descriptions;
  for (const ModelInfo& candidate : candidates) descriptions.push_back(candidate.getTags());
  SelectionAttributes attributes = state_.device->get_selection_attributes();
  // Later, some devices propose what the last hint has left them with.
  if (!own_frame_rate_) own_frame_rate_ = attributes.framerate.value;
  // The rate from the first call is put back each time, so that the effect of an earlier hint
  // isn't taken for the device's own rate. If the device first proposed 90 and now proposes 60,
  // the resolver still starts from 90.
  attributes.framerate.value = own_frame_rate_;
  const auto chosen = qm::resolveHints(std::move(descriptions), hints, attributes);
  if (!chosen) return {};
  const auto model = std::find(candidates.begin(), candidates.end(), *chosen);
  if (model == candidates.end()) {
    VESK_LOG_ERROR(console, "Unable to find ModelInfo");
    return {};
  }
  return Choice{*model, std::move(hints), std::move(attributes)};
}

// Loads first and touches the device after that, so a model that can't be loaded leaves the device
// as it was. When the wanted model is already running, `evaluator` stays null and the old one is
// kept; attributes, orientation, mask and mode are applied all the same, since they may have
// changed without the model.
bool ModelSelector::use(const Choice& choice, TrackingMode mode, bool renew) {
  std::unique_ptr<IEvaluator> evaluator;
  const ThresholdMap thresholds = state_.clientThresholds();
  if (!renew && isRunning(choice.model)) {
    VESK_LOG_INFO(console, "Skipping model switch - the model we need is already running");
  } else {
    evaluator = state_.resources->createEvaluator(state_.device->get_calibration(), choice.model, thresholds,
                                                  std::nullopt);
    if (!evaluator) return false;
  }

  if (!applyAttributes(choice)) {
    VESK_LOG_ERROR(console, "Failed to apply selection attributes to capture device");
    return false;
  }
  install(std::move(evaluator), choice, mode, !thresholds.empty());
  if (state_.clientThresholds() != thresholds) state_.applyThresholds();  // they have changed meanwhile
  return true;
}

bool ModelSelector::isRunning(const ModelInfo& model) const {
  const std::vector<ModelInfo> active = state_.runner.getActiveModels();
  // With several models running, or none, there is no single one to keep, so the wanted model has
  // to be loaded.
  if (active.size() != 1) return false;
  const ModelInfo& previous = active.front();
  VESK_LOG_DEBUG(console, "new model id {} archive name: {}", model.getId(), model.getName());
  VESK_LOG_DEBUG(console, "previous model id {} archive name: {}", previous.getId(), previous.getName());
  return isSameModel(previous, model);
}

bool ModelSelector::applyAttributes(const Choice& choice) const {
  SelectionAttributes attributes = choice.attributes;
  // Also when a user has named the model: it finds nothing without dark frames.
  if (choice.model.getFrameSubtraction()) trySet(attributes.frameSubtraction, true);

  const std::lock_guard writing(state_.settings.writing);
  state_.settings.drop(Message::Framerate);
  {
    const std::lock_guard lock(state_.mutex);
    // A locked hint wins only while the user's request isn't newer. With 60 requested and 90
    // locked by a hint, the rate is 90 if `frame_rate_is_newer` is false and 60 if it is true.
    // Without a locked hint it is 60, and without a request the chosen value stays.
    const bool is_hinted = attributes.framerate.locked && !state_.frame_rate_is_newer;
    if (state_.requested_frame_rate && !is_hinted) attributes.framerate.value = state_.requested_frame_rate;
  }
  return state_.device->applySelectionAttributes(attributes);
}

void ModelSelector::install(std::unique_ptr<IEvaluator> evaluator, const Choice& choice, TrackingMode mode,
                            bool has_thresholds) {
  std::vector<ModelInfo> models;
  if (evaluator) models.push_back(evaluator->getModel());
  {
    HandTracker& hand_tracker = *state_.hand_tracker;
    // The tracking thread holds this lock for a whole frame, so the model changes between two
    // frames. The state's mutex is taken inside it by `currentStatus`, `currentCalibration` and
    // `useMode`, never the other way round.
    const std::lock_guard lock(state_.evaluator_lock);
    const TrackingRunner::Status status = state_.currentStatus();
    if (evaluator) hand_tracker.set_evaluator(std::move(evaluator));
    // The attributes may have changed the calibration, which a new model learns with the orientation.
    hand_tracker.set_camera_orientation(status.camera_orientation, state_.device);
    hand_tracker.set_image_mask(status.image_mask, state_.currentCalibration());
    useMode(mode);
  }

  const std::lock_guard lock(state_.mutex);
  state_.active_hints = choice.hints;
  state_.status.can_track = true;
  if (models.empty()) return;
  // The old list leaves with `models`, which was declared before the lock and is therefore
  // destroyed after the mutex is free.
  state_.active_models.swap(models);
  state_.has_thresholds = has_thresholds;
}

void ModelSelector::useMode(TrackingMode mode) {
  TrackingRunner::Status before;
  {
    const std::lock_guard lock(state_.mutex);
    before = state_.status;
    // The mode has to be stored first, because `switchAutoExposure` reads it from the status.
    state_.status.tracking_mode = mode;
  }
  state_.recording.setTrackingMode(mode);
  state_.switchAutoExposure();
  const bool is_off = before.auto_exposure_enabled && !state_.currentStatus().auto_exposure_enabled;
  if (is_off && before.tracking_mode != mode)
    state_.settings.push(std::make_shared<ControlMessage<Message::ExposureReset>>());
}

void ModelSelector::startSwitch(TrackingMode mode, const ReloadMessage& wishes) {
  // Waits for an earlier switch, so that two of them can't work on `archive_` and the device at
  // once.
  finishSwitch();
  state_.messages.holdModel();
  is_switching_ = true;
  const auto change = [=] {
    switchModel(mode, wishes);
    is_switching_ = false;
    state_.messages.push(std::make_shared<ControlMessage<Message::Wake>>());
  };
  try {
    thread_ = platform::Thread("model switch", [=] {
      // The result counts at once, as `change` ends the switch and wakes the tracking thread. The
      // queue is released only after the pause, which the stop signal cuts short.
      change();
      state_.stop.pause(kPauseBetweenSwitches);
      state_.messages.releaseModel();
    });
  } catch (const std::system_error&) {
    change();  // No thread could be had, so the frames wait for the model.
    state_.messages.releaseModel();
  }
}

void ModelSelector::switchModel(TrackingMode mode, const ReloadMessage& wishes) {
  // Thresholds go in with the loading, so a message that brings some needs a new evaluator even
  // when the same model is running.
  const bool renew = wishes.thresholds.has_value();
  const Archive previous = archive_;
  if (wishes.archive)
    archive_ = {*wishes.archive, wishes.archive_mode.value_or(state_.currentStatus().tracking_mode)};
  if (!select(mode, renew) && wishes.archive) {
    archive_ = previous;  // a choice that can't run mustn't keep others from running
    select(mode, renew);
  }
  // Also when the old model stays: whoever asked for another tracking mode hears which one holds.
  state_.reportStatus(TrackingRunner::StatusReason::ModelSelected);
}

// Takes the first model of the archive that fits the frames. Hints have no say and the device
// isn't adjusted, because the models share its frames.
std::unique_ptr<IEvaluator> loadForMultiModel(const RunnerState& state, const MultiModelEntry& entry) {
  TrackingRunner::ResourceCreator& resources = *state.resources;
  CaptureDevice& device = *state.device;
  const std::vector<ModelInfo> models =
      resources.createSpecificModelManager(entry.model_name)
          ->getPlatformModels(queryFor(device, state.currentStatus().tracking_mode));
  if (models.empty()) throw std::invalid_argument("Model " + entry.model_name + " does not exist");

  const auto model = std::find_if(models.begin(), models.end(), [&](const ModelInfo& candidate) {
    return takesFramesOf(state.runner.device(), candidate);
  });
  auto evaluator = model == models.end()
                       ? nullptr
                       : resources.createEvaluator(device.get_calibration(), *model, state.clientThresholds(),
                                                   entry.bone_length_correction);
  if (!evaluator) throw std::invalid_argument("Model " + entry.model_name + " incompatible");
  return evaluator;
}

}  // namespace vesk::tracking_runner
