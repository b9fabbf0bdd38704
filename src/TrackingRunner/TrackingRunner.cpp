/*
 * Gives callers on other threads one object for a device: it builds the shared state and the
 * tracking loop, and starts and stops them. Requests are mostly stored in the state or pushed as
 * messages, which the loop applies between frames, so a call that returns doesn't mean that the
 * change is in effect. Getters read copies or current values. Reports pass through a gate that
 * `leave` shuts. The `ResourceCreator` methods supply trackers, evaluators and model managers, and
 * being looked up through the state they can be replaced as a set.
 */
#include "TrackingRunner/TrackingRunner.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <utility>

#include "Evaluator/Evaluator.h"
#include "Model/ModelManager.h"
#include "Model/SpecificModelManager.h"
#include "TrackingRunner/ModelSelector.h"
#include "TrackingRunner/ReportGate.h"
#include "TrackingRunner/RunnerState.h"
#include "TrackingRunner/TrackingLoop.h"
#include "log/Log.h"
#include "platform/RegularFile.h"
#include "resource_manager/ResourceManager.h"

namespace vesk {
namespace {

TrackingRunner::Device describe(CaptureDevice& device) {
  TrackingRunner::Device description;
  description.serial_number = device.get_serial_number();
  description.type = device.get_device_type();
  description.firmware_version = device.get_firmware_version();
  description.image_size = device.get_image_size();
  description.camera_count = device.get_camera_count();
  description.usb_speed = device.get_usb_speed();
  return description;
}

}  // namespace

std::shared_ptr<HandTracker> TrackingRunner::ResourceCreator::createHandTracker(
    const std::shared_ptr<CaptureDevice>& device, std::function<void(float)> exposure_step, TrackingMode mode,
    const Config& config) {
  return HandTracker::create(device, mode, std::move(exposure_step), config);
}

std::unique_ptr<IEvaluator> TrackingRunner::ResourceCreator::createEvaluator(
    const std::shared_ptr<const Calibration>& calibration, const ModelInfo& model,
    const ThresholdMap& thresholds, std::optional<bool> bone_length_correction) {
  return Evaluator::create(calibration, model, thresholds, bone_length_correction);
}

std::unique_ptr<IModelManager> TrackingRunner::ResourceCreator::createModelManager() {
  return std::make_unique<ModelManager>(ResourceManager::Get());
}

TrackingRunner::BundleTimes TrackingRunner::ResourceCreator::listBundles() {
  const IResourceManager& resources = ResourceManager::Get();
  BundleTimes bundles;
  for (const std::string& name : resources.ListFiles("", "qdat", ResourceLocation::DataBundle)) {
    std::error_code error;
    const std::filesystem::path path = resources.ResolvePath(name, ResourceLocation::DataBundle);
    // What isn't a regular file is left out. The error code keeps a file that vanishes meanwhile
    // from throwing: it then gets the smallest time, which `lookForModel` sees as a change.
    if (platform::OpenRegularFile(path)) bundles[name] = std::filesystem::last_write_time(path, error);
  }
  return bundles;
}

std::unique_ptr<IModelManager> TrackingRunner::ResourceCreator::createSpecificModelManager(
    const std::string& path) {
  return std::make_unique<SpecificModelManager>(path, ResourceManager::Get());
}

// The order matters: the state reads the capture device from this runner, and the loop works on
// the state. The hand tracker follows, as it is made by the state's resources. Status is written
// here without the mutex, because the tracking thread doesn't exist before `start`.
TrackingRunner::TrackingRunner(const Config& config, Listener& listener, uint32_t device_id,
                               std::shared_ptr<CaptureDevice> device, CameraOrientation orientation,
                               const MaskConfig& mask, std::shared_ptr<ResourceCreator> resources)
    : device_(std::move(device)),
      description_(describe(*device_)),
      reports_(std::make_unique<tracking_runner::ReportGate>(listener)),
      state_(std::make_unique<tracking_runner::RunnerState>(config, *this, *reports_, device_id, orientation,
                                                            mask, std::move(resources))),
      loop_(std::make_unique<tracking_runner::TrackingLoop>(*state_, config)) {
  const TrackingMode mode = state_->status.tracking_mode;
  VESK_LOG_INFO(console, "Created TrackingRunner, default mode {}", TrackingModeToString(mode));
  state_->hand_tracker = state_->resources->createHandTracker(
      device_,
      [&settings = state_->settings](float step) {
        // The step is queued and not written to the camera here. The reference to the settings
        // holds because the state lives as long as the runner.
        settings.push(std::make_shared<tracking_runner::BrightnessMessage>(step));
      },
      mode, config);
  state_->hand_tracker->set_camera_orientation(orientation, device_);
  state_->status.auto_exposure_enabled = state_->hand_tracker->is_auto_exposure_enabled();
  state_->setCalibration(device_->get_calibration());  // which has followed the orientation
}

TrackingRunner::~TrackingRunner() {
  VESK_LOG_INFO(console, "Destruct TrackingRunner.");
  // The tracking thread uses the state and this runner, so it has to be joined before any member
  // goes.
  stop();
  VESK_LOG_INFO(console, "Device tracker destructed.");
}

void TrackingRunner::start() {
  if (started_) throw std::runtime_error("Tried to start a runner that was already started");
  // Reported before the thread exists, so that it comes ahead of whatever the loop reports.
  // `started_` is set last: if a thread can't start, the exception leaves it false and the caller
  // may try again.
  state_->reportStatus(StatusReason::TrackingStopped);
  loop_->start();
  started_ = true;
}

// Tells the threads to end but doesn't wait for them; `stop` does that. The gate closes first, so
// the listener no longer hears of the end of tracking or of a closed device. It mustn't be called
// from within a report, since `close` waits for reports that are being made and would wait for its
// own caller.
void TrackingRunner::leave() {
  reports_->close();
  state_->recording.end();
  state_->stop.give();
  state_->messages.close();
}

void TrackingRunner::stop() {
  state_->stop.give();
  state_->messages.close();
  loop_->join();
}

void TrackingRunner::pushMessage(std::shared_ptr<const tracking_runner::Message> message) {
  state_->messages.push(std::move(message));
}

TrackingRunner::Status TrackingRunner::status() const { return state_->currentStatus(); }

TrackingRunner::Source TrackingRunner::source() const { return state_->source(); }

uint64_t TrackingRunner::getExposure() const { return state_->settings.exposure; }

double TrackingRunner::getGain() const { return state_->settings.gain; }

uint64_t TrackingRunner::getLedPulseWidth() const { return state_->settings.led_pulse_width; }

double TrackingRunner::getFramerate() const { return state_->settings.frame_rate; }

bool TrackingRunner::setImmersed(bool immersed) { return device_->set_immersed(immersed); }

bool TrackingRunner::setDeviceTransform(const Eigen::Matrix4f& transform, CoordinateFrame origin) {
  if (!device_->is_device_transform_configurable())
    throw std::runtime_error("Cannot set device tranform for this type of device.");
  const std::shared_ptr<const Calibration> calibration = state_->currentCalibration();
  if (!calibration) throw std::runtime_error("Cannot set device transform: device calibration not found");
  if (origin == calibration->get_native_frame()) return device_->set_device_transform(transform);

  const std::optional<Matrix4> to_origin = calibration->get_transform_to(origin);
  if (!to_origin)
    throw std::runtime_error("Cannot set device transform: no conversion from specified origin");
  // The right factor acts first: a point goes from the native frame to `origin`, and from there
  // through the caller's transform. If the first shifts x by 10 and the second by 5, the device
  // gets a shift of 15. For the native frame itself the first step falls away, hence the early
  // return above.
  return device_->set_device_transform(transform * Eigen::Matrix4f(*to_origin));
}

bool TrackingRunner::unsetDeviceTransform() {
  if (!device_->is_device_transform_configurable())
    throw std::runtime_error("Cannot unset device tranform for this type of device.");
  return device_->unset_device_transform();
}

void TrackingRunner::setFrameRate(double fps) {
  if (!device_->is_valid_fps(fps)) {
    VESK_LOG_ERROR(console, "Could not set device framerate to {}", fps);
    return;
  }
  {
    // Stored before the push, because `ModelSelector::applyAttributes` drops a queued frame rate
    // and takes this value in its place. The other way round, a switch between the two steps could
    // lose the request. The flag lets it outweigh a hint that has locked the rate.
    const std::lock_guard lock(state_->mutex);
    state_->requested_frame_rate = fps;
    state_->frame_rate_is_newer = true;
  }
  state_->settings.push(std::make_shared<tracking_runner::FramerateMessage>(fps));
}

void TrackingRunner::setClassifierThresholds(double init, double kill) {
  if (state_->isMultiModel()) throw std::runtime_error("Operation unsupported when in multi-model mode");
  {
    // Both values are replaced together. The block frees the mutex before `applyThresholds`, which
    // takes the evaluator lock first. The values stay stored even if that throws, so the next
    // model is loaded with them.
    const std::lock_guard lock(state_->mutex);
    state_->thresholds = {{"init_threshold", static_cast<float>(init)},
                          {"kill_threshold", static_cast<float>(kill)}};
  }
  state_->applyThresholds();
}

ModelScores TrackingRunner::getModelScores() const { return state_->hand_tracker->get_model_scores(); }

bool TrackingRunner::setModel(const std::string& name) {
  if (state_->isMultiModel()) return false;
  VESK_LOG_INFO(console, "Setting capture device {} model preference to {}", state_->deviceIds().front(),
                name);
  try {
    // The manager is made just to learn whether the archive can be opened, and is dropped at once.
    // An empty name skips this, as it takes an earlier choice back. True means that the request is
    // queued; if the model then can't run, `ModelSelector::switchModel` returns to the previous
    // choice.
    if (!name.empty()) state_->resources->createSpecificModelManager(name);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "{}", error.what());
    return false;
  }
  const std::optional<DeviceHints> same_hints;
  pushMessage(std::make_shared<tracking_runner::ReloadMessage>(std::nullopt, same_hints, std::nullopt,
                                                               std::nullopt, name));
  return true;
}

std::vector<std::string> TrackingRunner::getRequestedHints() const {
  const std::lock_guard lock(state_->mutex);
  return state_->hints.requested;
}

std::vector<std::string> TrackingRunner::getActiveHints() const {
  const std::lock_guard lock(state_->mutex);
  return state_->active_hints;
}

std::vector<ModelInfo> TrackingRunner::getActiveModels() const {
  const std::lock_guard lock(state_->mutex);
  return state_->active_models;
}

std::shared_ptr<const Calibration> TrackingRunner::getCalibration() const {
  return device_->get_calibration();
}

void TrackingRunner::startRecording(RecordingSettings settings, bool pause_tracking) {
  // Whatever mode the caller has filled in is replaced by the present one.
  settings.tracking_mode = state_->currentStatus().tracking_mode;
  state_->recording.start(settings, pause_tracking);
  using namespace tracking_runner;
  // While tracking is off the loop may be waiting for up to a second, and this makes it turn at
  // once.
  pushMessage(std::make_shared<ControlMessage<Message::Wake>>());
}

bool TrackingRunner::isRecording() const { return state_->recording.state() != Recorder::State::Complete; }

std::shared_ptr<const tracking_runner::Message> TrackingRunner::loadMultiModel(
    const std::vector<MultiModelEntry>& entries) {
  std::vector<std::unique_ptr<IEvaluator>> evaluators;
  // All or nothing: if the second of three entries fails, the evaluator of the first is destroyed
  // and the caller gets an exception with the reason. Loading runs on the caller's thread and
  // leaves the runner as it is; the change begins when the returned message is pushed. Evaluators
  // keep the order of the entries.
  try {
    if (entries.empty()) throw std::invalid_argument("No models");
    for (const MultiModelEntry& entry : entries)
      evaluators.push_back(tracking_runner::loadForMultiModel(*state_, entry));
  } catch (const std::exception& error) {
    throw std::runtime_error("Couldn't enable multi-model: " + std::string(error.what()));
  }
  return std::make_shared<tracking_runner::EnableMultiModelModeMessage>(std::move(evaluators), entries);
}

void TrackingRunner::disableMultiModel() {
  pushMessage(
      std::make_shared<tracking_runner::ControlMessage<tracking_runner::Message::DisableMultiModelMode>>());
}

// The runner comes with the standard resources and isn't started yet.
std::unique_ptr<TrackingRunner> makeTrackingRunner(const Config& config, TrackingRunner::Listener& listener,
                                                   uint32_t device_id,
                                                   const std::shared_ptr<CaptureDevice>& device,
                                                   CameraOrientation orientation, const MaskConfig& mask) {
  return std::make_unique<TrackingRunner>(config, listener, device_id, device, orientation, mask,
                                          std::make_shared<TrackingRunner::ResourceCreator>());
}

}  // namespace vesk
