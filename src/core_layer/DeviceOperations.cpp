#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <future>
#include <limits>
#include <stdexcept>
#include <utility>

#include "Model/ModelManager.h"
#include "core_layer/CoreLayer.h"
#include "log/Log.h"
#include "resource_manager/ResourceManager.h"

namespace vesk {
namespace {

using namespace tracking_runner;
using Runner = std::shared_ptr<TrackingRunner>;

/// The runner's answer; false or nothing when there is no runner.
template <typename Answer, typename Request, typename... Args>
Answer ask(const Runner& runner, Request request, const Args&... args) {
  return runner ? Answer(std::invoke(request, *runner, args...)) : Answer();
}

Runner valid(Runner runner) {
  if (!runner) throw std::runtime_error("Device ID is invalid");
  return runner;
}

Runner found(Runner runner, uint32_t device_id) {
  if (!runner) throw std::runtime_error(fmt::format("Could not find tracking runner with id: {}", device_id));
  return runner;
}

/// A message that must not overtake what the client layer has asked for before.
class Forwarded final : public CoreEventIn {
 public:
  Forwarded(uint32_t device_id, Runner runner, std::shared_ptr<const Message> message)
      : CoreEventIn(device_id), runner_(std::move(runner)), message_(std::move(message)) {}
  void accept(ICoreEventInHandler&) const override { runner_->pushMessage(message_); }

 private:
  const Runner runner_;
  const std::shared_ptr<const Message> message_;
};

/// Queues one more message and waits until it has been dealt with, or dropped.
template <typename Message, typename Queue>
void waitFor(Queue queue) {
  struct Last : Message {
    std::promise<void> end;  ///< broken when nobody has the message any more
  };
  auto last = std::make_shared<Last>();
  const std::future<void> end = last->end.get_future();
  queue(std::move(last));
  end.wait_for(std::chrono::seconds(5));
}

[[noreturn]] void throwNoSuchDevice(uint32_t device_id) {
  throw std::invalid_argument(fmt::format("No such device: {}", device_id));
}

}  // namespace

std::string ModelCandidate::serial_number() const {
  return bone_length_correction.value_or(false) ? model_name + "|bone_length_correction" : model_name;
}

std::shared_ptr<CaptureDevice> CoreLayer::findDevice(uint32_t device_id) const {
  const uint32_t camera = ResolveDeviceId(device_id);
  const std::lock_guard lock(mutex_);
  if (!known_devices_) return nullptr;
  const auto device = known_devices_->devices.find(camera);
  return device == known_devices_->devices.end() ? nullptr : device->second;
}

bool CoreLayer::HasDevice(uint32_t device_id) const { return findDevice(device_id) != nullptr; }

std::optional<uint32_t> CoreLayer::GetDefaultDeviceId() const {
  const std::lock_guard lock(mutex_);
  if (!known_devices_ || known_devices_->ids.empty()) return std::nullopt;
  return known_devices_->ids.front();
}

std::string CoreLayer::GetSerialNumber(uint32_t device_id) const {
  return found(findRunner(device_id), device_id)->device().serial_number;
}

std::optional<uint32_t> CoreLayer::FindDevice(const std::string& serial_number) const {
  const std::lock_guard lock(mutex_);
  for (const auto& [id, runner] : runners_)
    if (runner->device().serial_number == serial_number) return id;
  return std::nullopt;
}

std::string CoreLayer::GetProblem(uint32_t device_id) const {
  const std::lock_guard lock(mutex_);
  const auto problem = problems_.find(device_id);
  return problem == problems_.end() ? "" : problem->second;
}

bool CoreLayer::RebootDevice(uint32_t device_id) {
  return device_layer_.RebootDevice(ResolveDeviceId(device_id));
}

std::shared_ptr<const Calibration> CoreLayer::GetCalibration(uint32_t device_id) const {
  return ask<std::shared_ptr<const Calibration>>(findRunner(device_id), &TrackingRunner::getCalibration);
}

// ---- Models and hints ----

std::vector<std::string> CoreLayer::GetActiveHints(uint32_t device_id) const {
  return ask<std::vector<std::string>>(findRunner(device_id), &TrackingRunner::getActiveHints);
}

std::vector<std::string> CoreLayer::GetRequestedHints(uint32_t device_id) const {
  return ask<std::vector<std::string>>(findRunner(device_id), &TrackingRunner::getRequestedHints);
}

std::vector<ModelInfo> CoreLayer::GetActiveModels(uint32_t device_id) const {
  auto models = ask<std::vector<ModelInfo>>(findRunner(device_id), &TrackingRunner::getActiveModels);
  const std::lock_guard lock(mutex_);
  if (models.size() != multi_model_entries_.size()) return models;
  for (size_t i = 0; i < models.size(); ++i)
    if (multi_model_entries_[i].virtual_device_id == device_id) return {models[i]};
  return models;
}

std::vector<ModelInfo> CoreLayer::GetCandidateModels(uint32_t device_id,
                                                     std::optional<TrackingMode> mode) const {
  ModelQuery query;
  {
    const std::shared_ptr<CaptureDevice> device = findDevice(device_id);
    if (!device) throwNoSuchDevice(device_id);
    query = {device->get_device_type(), mode, device->get_calibration_type(), device->get_camera_count(),
             device->requires_device_specific_models()};
  }
  return ModelManager(ResourceManager::Get()).getPlatformModels(query);
}

std::optional<ModelScores> CoreLayer::GetModelScores(uint32_t device_id) const {
  return ask<std::optional<ModelScores>>(findRunner(device_id), &TrackingRunner::getModelScores);
}

bool CoreLayer::SetModel(uint32_t device_id, const std::string& model_name) {
  if (model_name.empty()) throw std::runtime_error("Model name is empty");
  requireSingleModel(device_id);
  finishChanges(device_id);  // a tracking mode that was asked for before chooses its own model
  return found(findRunner(device_id), device_id)->setModel(model_name);
}

void CoreLayer::SetClassifierThresholds(uint32_t device_id, double init, double kill) {
  const Runner runner = valid(findRunner(device_id));
  try {
    requireSingleModel(device_id);
    runner->setClassifierThresholds(init, kill);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "SetClassifierThresholds Failure: {}", error.what());
    throw;
  }
}

// ---- Camera settings ----

bool CoreLayer::forward(uint32_t device_id, std::shared_ptr<const Message> message) {
  Runner runner = findRunner(device_id);
  if (!runner) return false;
  core_in_.push(std::make_shared<Forwarded>(device_id, std::move(runner), std::move(message)));
  return true;
}

std::optional<uint64_t> CoreLayer::GetExposure(uint32_t device_id) const {
  return ask<std::optional<uint64_t>>(findRunner(device_id), &TrackingRunner::getExposure);
}

bool CoreLayer::SetExposure(uint32_t device_id, uint64_t exposure, bool force) {
  return forward(device_id, std::make_shared<ExposureMessage>(Exposure{exposure, force}));
}

std::optional<double> CoreLayer::GetGain(uint32_t device_id) const {
  return ask<std::optional<double>>(findRunner(device_id), &TrackingRunner::getGain);
}

bool CoreLayer::SetGain(uint32_t device_id, double gain) {
  using Gain = std::numeric_limits<int32_t>;
  if (std::isnan(gain)) return false;
  const double possible = std::clamp<double>(gain, Gain::min(), Gain::max());
  return forward(device_id, std::make_shared<GainMessage>(static_cast<int32_t>(possible)));
}

std::optional<uint64_t> CoreLayer::GetLedPulseWidth(uint32_t device_id) const {
  return ask<std::optional<uint64_t>>(findRunner(device_id), &TrackingRunner::getLedPulseWidth);
}

bool CoreLayer::SetLedPulseWidth(uint32_t device_id, uint64_t width) {
  return forward(device_id, std::make_shared<LedPulseWidthMessage>(width));
}

std::optional<double> CoreLayer::GetFramerate(uint32_t device_id) const {
  return ask<std::optional<double>>(findRunner(device_id), &TrackingRunner::getFramerate);
}

bool CoreLayer::IsValidFramerate(uint32_t device_id, double fps) const {
  const Runner runner = findRunner(device_id);
  return runner && runner->captureDevice()->is_valid_fps(fps);
}

// ---- Where devices are mounted ----

void CoreLayer::finishChanges(uint32_t device_id) {
  waitFor<ControlMessage<Message::Wake>>([&](auto last) { forward(device_id, std::move(last)); });
}

void CoreLayer::finishReports() {
  waitFor<CoreWake>([this](auto last) { core_out_.push(std::move(last)); });
}

bool CoreLayer::SetImmersed(uint32_t device_id, bool immersed) {
  return valid(findRunner(device_id))->setImmersed(immersed);
}

bool CoreLayer::SetDeviceTransform(uint32_t device_id, const Eigen::Matrix4f& transform,
                                   CoordinateFrame origin) {
  finishChanges(device_id);  // the origin turns with the camera
  return valid(findRunner(device_id))->setDeviceTransform(transform, origin);
}

bool CoreLayer::UnsetDeviceTransform(uint32_t device_id) {
  return valid(findRunner(device_id))->unsetDeviceTransform();
}

MountCorrection CoreLayer::GetMountCorrection() const {
  const std::lock_guard lock(mutex_);
  return mount_correction_;
}

void CoreLayer::SetMountCorrection(const MountCorrection& correction) {
  const std::lock_guard request(requests_);
  MountCorrection merged = GetMountCorrection();
  merged.Merge(correction);
  {
    const std::lock_guard lock(mutex_);
    mount_correction_ = merged;
  }
  devices_changed_ = true;  // the list of devices tells it too
  config_.set(settings::kMountCorrection.key, merged.ToValue());
  config_.commit();
}

Matrix4 CoreLayer::GetMountCorrectionTransform(const std::shared_ptr<const Calibration>& calibration,
                                               const std::string& device_type, TrackingMode mode) const {
  if (!calibration || mode != TrackingMode::Hmd || device_type != "Vesk Sensor 2") return Matrix4::Identity();
  return GetMountCorrection().ToMatrix(*calibration);
}

// ---- Recordings ----

bool CoreLayer::IsRecording(uint32_t device_id) const {
  return found(findRunner(device_id), device_id)->isRecording();
}

void CoreLayer::StartRecording(uint32_t device_id, const RecordingSettings& settings, bool pause_tracking) {
  finishChanges(device_id);  // the recording tells how the camera is used
  found(findRunner(device_id), device_id)->startRecording(settings, pause_tracking);
}

// ---- Several models side by side ----

void CoreLayer::requireSingleModel(uint32_t device_id) const {
  if (multiModelDevice() == ResolveDeviceId(device_id))
    throw std::runtime_error("Operation unsupported when in multi-model mode");
}

void CoreLayer::EnableMultiModel(uint32_t device_id, const std::vector<ModelCandidate>& models) {
  const std::lock_guard request(requests_);
  if (multiModelDevice()) throw std::runtime_error("Multi-model mode already active");
  if (models.size() < 2) throw std::runtime_error("More than one model required for multi-model mode");
  const Runner runner = findRunner(device_id);
  if (!runner) throwNoSuchDevice(device_id);

  std::vector<MultiModelEntry> entries;
  for (const ModelCandidate& model : models)
    entries.push_back(
        {device_layer_.NextDeviceId(), device_id, model.model_name, model.bone_length_correction});
  auto switch_over = runner->loadMultiModel(entries);
  {
    // The device may have left while the models were loaded.
    const std::lock_guard lock(mutex_);
    const auto present = runners_.find(device_id);
    if (present == runners_.end() || present->second != runner) throwNoSuchDevice(device_id);
    for (const MultiModelEntry& entry : entries) model_cameras_[entry.virtual_device_id] = device_id;
    multi_model_entries_ = std::move(entries);
  }
  publishDevices();  // before they report anything
  runner->pushMessage(std::move(switch_over));
  finishReports();
}

void CoreLayer::DisableMultiModel() {
  const std::lock_guard request(requests_);
  const std::optional<uint32_t> device_id = multiModelDevice();
  const Runner runner = device_id ? findRunner(*device_id) : nullptr;
  if (!runner) throw std::runtime_error("Multi-model model is not active");
  runner->disableMultiModel();
  finishChanges(*device_id);
  {
    const std::lock_guard lock(mutex_);
    multi_model_entries_.clear();
  }
  publishDevices();
  finishReports();
}

}  // namespace vesk
