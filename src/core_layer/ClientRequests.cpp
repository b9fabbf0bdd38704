/*
 * Carries out the client layer's requests on the input thread by turning them into messages for
 * the device's runner. Each handler looks up the runner through findRunner, which uses
 * ResolveDeviceId to get from a model's device to its camera. A request for a device without a
 * runner has no effect on tracking. The frame rate is the exception to the messages: it is set by
 * a direct call.
 */
#include <utility>

#include "core_layer/CoreLayer.h"
#include "log/Log.h"

namespace vesk {
namespace {

using namespace tracking_runner;

template <typename Content, typename... Args>
void push(TrackingRunner& runner, Args&&... args) {
  runner.pushMessage(std::make_shared<Content>(std::forward<Args>(args)...));
}

/// Asks the runner to change what is set.
template <typename Content, typename Value>
void pushIfSet(TrackingRunner& runner, const std::optional<Value>& value) {
  if (value) push<Content>(runner, *value);
}

}  // namespace

// An id that stands for no model comes back unchanged, even if no such device exists. If 7 is a
// model on camera 2, then 7 gives 2. Takes mutex_, so callers must not hold it.
uint32_t CoreLayer::ResolveDeviceId(uint32_t device_id) const {
  const std::lock_guard lock(mutex_);
  const auto model = model_cameras_.find(device_id);
  return model == model_cameras_.end() ? device_id : model->second;
}

void CoreLayer::process(const StartTracking& event) {
  if (const Runner runner = findRunner(event.device_id))
    push<ControlMessage<Message::StartTracking>>(*runner);
}

void CoreLayer::process(const TrackIfRecorded& event) {
  if (const Runner runner = findRunner(event.device_id))
    push<ControlMessage<Message::TrackIfRecorded>>(*runner);
}

void CoreLayer::process(const StopTracking& event) {
  if (const Runner runner = findRunner(event.device_id)) push<ControlMessage<Message::StopTracking>>(*runner);
}

void CoreLayer::process(const AggregateHintsUpdate& event) {
  for (const std::string& hint : event.hints.requested)
    VESK_LOG_INFO(console, "Hint received in core layer: {}", hint);
  if (const Runner runner = findRunner(event.device_id))
    push<ReloadMessage>(*runner, std::nullopt, event.hints, std::nullopt, std::nullopt);
}

void CoreLayer::process(const ClassifierThresholdsCoreEvent& event) {
  try {
    // Failures are caught here so that they don't count towards the limit at which handleEvents
    // gives up.
    SetClassifierThresholds(event.device_id, event.init_threshold, event.kill_threshold);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "SetClassifierThresholds Event Process Failure: {}", error.what());
  }
}

void CoreLayer::process(const ConfigureTracking& event) {
  // This shared pointer keeps the runner alive for the reference taken from it below.
  const Runner found = findRunner(event.device_id);
  if (!found) return;

  TrackingRunner& runner = *found;
  // Mode and model preference travel in one message, so a change of both asks for one reload, not
  // two.
  if (event.tracking_mode || event.model_preference)
    push<ReloadMessage>(runner, event.tracking_mode, std::nullopt, event.model_preference, std::nullopt);
  pushIfSet<CameraOrientationMessage>(runner, event.camera_orientation);
  pushIfSet<ImagesOnMessage>(runner, event.images_on);
  pushIfSet<ImageMaskMessage>(runner, event.image_mask);
  if (event.auto_exposure_enabled) push<AutoexposureEnabledMessage>(runner);
  // The model selection reads the setting itself.
  if (event.frame_subtraction) push<ReloadMessage>(runner, true);
  if (event.frame_rate) runner.setFrameRate(*event.frame_rate);
  pushIfSet<ISPEnabledMessage>(runner, event.isp_enabled);
  pushIfSet<ModelEvaluationPausedMessage>(runner, event.model_evaluation_paused);
  pushIfSet<FiducialTrackerStateMessage>(runner, event.fiducial_tracking);
}

}  // namespace vesk
