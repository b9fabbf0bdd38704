/*
 * Runs the hand models on the camera's frames and decides whose result leaves the tracker.
 * `process` stores a new calibration, then gives the shot to the models side by side, to a second
 * model on trial, or to the primary. Each way leads to `track`, where the evaluator's output
 * updates a `ModelHands`; `finish` then adds the frame rate and the counts. `set_evaluator` starts
 * a trial if the last result had hands, and `trySecondary` ends it. All of them share the models,
 * hands and counters without a lock, so calls must not overlap.
 */
#include "HandTracker/pipeline/HandTrackerImpl.h"

#include <chrono>
#include <future>
#include <stdexcept>
#include <utility>

#include "config/AutoExposureSetting.h"
#include "log/Log.h"

namespace vesk {
namespace {

cv::Size imageSize(const CaptureDevice& device) {
  const ImageResolution size = device.get_image_size();
  return {static_cast<int>(size.width), static_cast<int>(size.height)};
}

}  // namespace

std::shared_ptr<HandTracker> HandTracker::create(const std::shared_ptr<CaptureDevice>& device,
                                                 TrackingMode mode, std::function<void(float)> exposure_step,
                                                 const Config& config) {
  return std::make_shared<HandTrackerImpl>(device, mode, std::move(exposure_step), config);
}

bool HandTracker::wants_auto_exposure(const CaptureDevice& device, TrackingMode mode, const Config& config) {
  return device.supports_auto_exposure() && config.get(settings::AutoExposureIn(mode));
}

HandTrackerImpl::HandTrackerImpl(const std::shared_ptr<CaptureDevice>& device, TrackingMode mode,
                                 std::function<void(float)> exposure_step, const Config& config)
    : hand_context_{config.get(settings::kUseSquishyHands)},
      auto_exposure_(device, std::move(exposure_step),
                     config.get(settings::kAutoExposureConfig).value_or(Value::Hash()),
                     mode == TrackingMode::Hmd),
      auto_exposure_enabled_(wants_auto_exposure(*device, mode, config)),
      mask_(imageSize(*device), device->get_camera_count()),
      noise_correction_(config.get(settings::kUseNoiseCorrection)) {
  VESK_LOG_INFO(console, "Constructing HandTrackerImpl");
  if (auto_exposure_enabled_) {
    VESK_LOG_INFO(console, "Enabling Auto-Exposure");
  } else {
    device->reset_exposure();
  }
}

std::vector<TrackingResult> HandTrackerImpl::process(const FrameInfo& info, const Frames& frames,
                                                     const std::shared_ptr<const Calibration>& calibration) {
  if (calibration) {  // for all models: not every one sees this frame
    primary_.calibration = secondary_.calibration = calibration;
    for (Model& model : side_by_side_) model.calibration = calibration;
  }
  // The calibration is stored before this return, so one that comes with a lone dark frame isn't
  // lost.
  const bool only_dark = frames.size() == 1 && frames.front()->dark;
  if (frames.empty() || only_dark || !has_evaluator()) return {};

  const Shot shot{info, frames};
  std::vector<TrackingResult> results;
  if (is_multi_model()) {
    results = trackSideBySide(shot);
  } else if (secondary_.evaluator && isSecondarysTurn(shot)) {
    // A trial without a takeover leaves the results empty: the primary doesn't see this shot
    // either, and `finish` doesn't count it.
    if (auto result = trySecondary(shot)) results.push_back(*std::move(result));
  } else {
    results.push_back(track(primary_, hands_.front(), shot));
  }
  if (!results.empty()) finish(shot, results);
  return results;
}

TrackingResult HandTrackerImpl::track(Model& model, ModelHands& hands, const Shot& shot) {
  const auto start = std::chrono::steady_clock::now();
  const EvaluatorOutput output = model.evaluator->getOutput(shot.frames, model.calibration);
  evaluator_duration_ = std::chrono::nanoseconds(std::chrono::steady_clock::now() - start).count();
  // Only reached when the evaluator has returned. After an exception the calibration stays for the
  // model's next shot.
  model.calibration.reset();

  TrackingResult result = hands.update(output, model.evaluator->getKillThreshold(), shot.info, hand_context_);
  // Side by side, several threads get here with the same shot, and the one controller would take
  // it from each. A model on trial does adjust the exposure, even if its result is dropped.
  if (auto_exposure_enabled_ && !is_multi_model()) adjustExposure(shot, output.patches);
  return result;
}

void HandTrackerImpl::adjustExposure(const Shot& shot, const std::vector<Tensor>& patches) const {
  if (frame_subtraction_state() != FrameSubtractionState::Off) return;
  if (shot.frames.size() > 1)
    throw std::runtime_error(
        "Multiple frames provided to auto exposure controller despite frame subtraction being off");
  auto_exposure_.update(*shot.frames.front(), mask_.mask(), patches, shot.info.frame_index);
}

/// A frame set that suits only one of the models is that one's. Otherwise every third is the secondary's.
bool HandTrackerImpl::isSecondarysTurn(const Shot& shot) {
  // Counts from 0 after `set_evaluator`, so with two models of one kind the shots 0, 3, 6 and so
  // on are the secondary's.
  const uint32_t frame = switch_frames_++;
  if (frame_subtraction_state() != FrameSubtractionState::Disagree) return frame % 3 == 0;
  // A primary that subtracts takes three frames: a single one gives 1 != 3 and goes to the
  // secondary, a set of three stays with the primary.
  return shot.frames.size() != (primary_.evaluator->usesFrameSubtraction() ? 3 : 1);
}

/// The secondary model takes over once it sees as many hands as the primary, or has had enough chances. Until
/// then it works on a copy, and what it misses isn't lost. One that fails at its last chance goes.
std::optional<TrackingResult> HandTrackerImpl::trySecondary(const Shot& shot) {
  constexpr uint32_t kAttempts = 11;
  // Counted before the model runs, so an exception uses up a chance too. When every third shot is
  // a chance, the eleventh is shot 30, counted from 0.
  const bool is_last = ++switch_attempts_ >= kAttempts;
  ModelHands hands = hands_.front();
  TrackingResult result;
  try {
    result = track(secondary_, hands, shot);
  } catch (const std::exception&) {
    if (is_last) secondary_ = {};
    throw;
  }
  // With 2 hands in the primary's last result and 1 here, the primary stays, but at the eleventh
  // chance 1 is enough.
  if (result.event().hand_count < last_hand_count_ && !is_last) return std::nullopt;

  // The exchange empties the secondary, which ends the trial. The hands have to follow before
  // `finish` reads the scores from them.
  primary_ = std::exchange(secondary_, {});
  hands_.front() = std::move(hands);
  return result;
}

std::vector<TrackingResult> HandTrackerImpl::trackSideBySide(const Shot& shot) {
  // Sized before the threads start, so that each writes an element of its own and none moves.
  // Model, hands and result share an index; the hand context is common to all, hence its atomic
  // id.
  std::vector<TrackingResult> results(side_by_side_.size());
  // A future waits for its thread before it goes. Without a thread to be had, it does its work in `get`.
  std::vector<std::future<void>> threads;
  for (size_t i = 0; i < results.size(); ++i)
    threads.push_back(std::async(std::launch::async | std::launch::deferred,
                                 [&, i] { results[i] = trackOrReport(side_by_side_[i], hands_[i], shot); }));
  for (std::future<void>& thread : threads) thread.get();
  return results;
}

/// A model that fails has no hands, and the others keep theirs.
TrackingResult HandTrackerImpl::trackOrReport(Model& model, ModelHands& hands, const Shot& shot) {
  try {
    // If the evaluator throws, `hands` stays untouched and goes on from there at the next shot
    // that works.
    TrackingResult result = track(model, hands, shot);
    model.failing = false;
    return result;
  } catch (const std::exception& error) {
    // `exchange` returns the former value: failures in a row are logged once, and again only after
    // a success in between.
    if (!std::exchange(model.failing, true)) {
      VESK_LOG_ERROR(console, "Model {} fails and sees no hands: {}", model.evaluator->getModel().getName(),
                     error.what());
    }
    return makeResult(shot.info, {});
  }
}

void HandTrackerImpl::finish(const Shot& shot, std::vector<TrackingResult>& results) {
  // From microseconds to nanoseconds. Added once for each shot, so several models side by side
  // don't raise the rate.
  frame_rate_.add(shot.info.timestamp * 1000);
  scores_ = hands_.front().scores();
  // In multi-model mode the resting primary's count stays, and `set_evaluator` goes by it
  // afterwards.
  if (!is_multi_model()) last_hand_count_ = results.front().event().hand_count;
  for (TrackingResult& result : results) {
    result.event().frame_rate = frame_rate_.rate();
    ++*hand_counters_[result.event().hand_count];
  }
}

void HandTrackerImpl::preprocess(ImageFrame& frame) {
  // The turn comes first because the mask is laid over the images as they are after it. Noise
  // correction comes last and so remembers masked pixels.
  if (reorient_.enabled) reorient_.apply(frame);
  if (image_swap_.enabled) image_swap_.apply(frame);
  mask_.apply(frame);
  if (noise_correction_.enabled) noise_correction_.apply(frame);
}

void HandTrackerImpl::set_evaluator(std::unique_ptr<IEvaluator> evaluator) {
  side_by_side_.clear();
  secondary_ = {};
  if (last_hand_count_ == 0) {
    primary_ = {std::move(evaluator)};
    return;
  }
  secondary_ = {std::move(evaluator)};
  switch_frames_ = switch_attempts_ = 0;
}

void HandTrackerImpl::set_camera_orientation(CameraOrientation orientation,
                                             const std::shared_ptr<CaptureDevice>& device) {
  throwIfMultiModel();
  // The device needs the new orientation first, as the turn and the calibration are read back from
  // it below.
  device->set_camera_orientation(orientation);
  reorient_.enabled = device->image_turn() == ImageTurn::Half;
  image_swap_.enabled = device->image_turn() == ImageTurn::Exchange;

  const std::shared_ptr<const Calibration> calibration = device->get_calibration();
  if (!calibration) return;
  for (Model* model : {&primary_, &secondary_}) {
    if (!model->evaluator) continue;
    model->evaluator->setCameraCalibration(calibration);
    model->calibration.reset();  // what it has missed is older
  }
}

void HandTrackerImpl::set_image_mask(const MaskConfig& mask,
                                     const std::shared_ptr<const Calibration>& calibration) {
  mask_.setMask(mask, calibration);
}

void HandTrackerImpl::set_classifier_thresholds(float init, float kill) {
  throwIfMultiModel();
  for (const Model* model : {&primary_, &secondary_}) {
    if (!model->evaluator) continue;
    model->evaluator->setInitThreshold(init);
    model->evaluator->setKillThreshold(kill);
  }
}

void HandTrackerImpl::set_auto_exposure_enabled(bool enabled, TrackingMode mode) {
  auto_exposure_enabled_ = enabled;
  auto_exposure_.setHmd(mode == TrackingMode::Hmd);
}

FrameSubtractionState HandTrackerImpl::frame_subtraction_state() const {
  if (is_multi_model() || !primary_.evaluator) return FrameSubtractionState::Off;
  const bool primary = primary_.evaluator->usesFrameSubtraction();
  if (secondary_.evaluator && secondary_.evaluator->usesFrameSubtraction() != primary)
    return FrameSubtractionState::Disagree;
  return primary ? FrameSubtractionState::On : FrameSubtractionState::Off;
}

void HandTrackerImpl::set_multi_model_evaluators(std::vector<std::unique_ptr<IEvaluator>> evaluators) {
  if (secondary_.evaluator) primary_ = std::exchange(secondary_, {});  // the camera is set up for it
  side_by_side_.clear();
  for (auto& evaluator : evaluators) side_by_side_.push_back({std::move(evaluator)});
  // `resize` keeps the first hands, so the first model goes on with the primary's. An empty list
  // skips it, because `hands_` must keep the one that the primary uses.
  if (is_multi_model()) hands_.resize(side_by_side_.size());
}

void HandTrackerImpl::set_model_evaluation_paused(bool) {
  VESK_LOG_WARN(console, "Model evaluation cannot be paused on production builds.");
}

void HandTrackerImpl::throwIfMultiModel() const {
  if (is_multi_model()) throw std::runtime_error("Operation not supported in multi-model mode");
}

}  // namespace vesk
