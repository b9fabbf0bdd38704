#include "Evaluator/Evaluator.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "Evaluator/Checks.h"
#include "Evaluator/TensorDumper.h"
#include "Evaluator/ValidStages.h"
#include "Metrics/ScopeTimingRegistry.h"
#include "Streaming/BroadcastServerHost.h"
#include "config/Config.h"
#include "log/Log.h"
#include "resource_manager/ResourceManager.h"

namespace vesk {
namespace {

constexpr size_t kTimingWindow = 60;
constexpr std::chrono::seconds kTimingReportInterval(1);

/// Loads the engines in order, so that each stage finds the tensors of those before it.
std::vector<std::unique_ptr<ModelStageEvaluator>> createStages(const ModelInfo& model,
                                                               const ThresholdMap& thresholds,
                                                               TensorMap& tensors,
                                                               qm::MetricProvider& metrics) {
  std::vector<std::unique_ptr<ModelStageEvaluator>> stages;
  do {
    stages.push_back(
        std::make_unique<ModelStageEvaluator>(model, stages.size(), thresholds, tensors, metrics));
  } while (stages.size() < model.getStages().size());
  return stages;
}

/// The index of the largest value, the first of several.
int32_t tensorArgMax(const std::shared_ptr<OwningTensor>& tensor) {
  const float* values = floatsOf(tensor);
  return static_cast<int32_t>(std::max_element(values, values + tensor->tensor().count) - values);
}

void BroadcastPatchData(uint8_t id, const Tensor& patch) {
  const auto* host = BroadcastServerHost::Instance();
  if (!host) return;
  const auto streaming = host->GetPatchStreaming();
  if (!streaming->HasPatchSubscribers()) return;
  streaming->SendPatchImage(patch.dims[1], patch.dims[2], patch.dims[3],
                            static_cast<const float*>(patch.data), patch.count, id);
}

/// Whether these are floats in the shape 1, rows, columns, channels.
bool isPatch(const std::shared_ptr<OwningTensor>& tensor) {
  return floatsOf(tensor) && tensor->tensor().dims.size() == 4;
}

}  // namespace

std::unique_ptr<IEvaluator> Evaluator::create(const std::shared_ptr<const Calibration>& calibration,
                                              const ModelInfo& model, const ThresholdMap& thresholds,
                                              std::optional<bool> boneLengthCorrection) {
  try {
    if (!ValidStages(model)) return nullptr;
    VESK_LOG_INFO(console, "Setting model: {} from {}", model.getId(), model.getName());
    if (!calibration) throw std::runtime_error("The camera has no calibration");
    if (!boneLengthCorrection) boneLengthCorrection = Config::Reread().get(settings::kBoneLengthCorrection);
    std::unique_ptr<IEvaluator> evaluator(
        new Evaluator(*calibration, model, thresholds, *boneLengthCorrection));
    VESK_LOG_DEBUG(console, "Created evaluator");
    return evaluator;
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "An exception initialising Evaluator: {}", error.what());
    return nullptr;
  }
}

/// Every tensor is zero at first, also those that carry state from frame to frame.
Evaluator::Evaluator(const Calibration& calibration, const ModelInfo& model, const ThresholdMap& thresholds,
                     bool boneLengthCorrection)
    : model_(model),
      metrics_(qm::MetricProvider::Create("evaluator", "Evaluator")),
      setupDuration_(*metrics_, "setup"),
      cleanupDuration_(*metrics_, "cleanup"),
      stages_(createStages(model_, thresholds, tensors_, *metrics_)),
      images_(model_, *stages_.front()),
      calibration_(stages_.front()->getInputTensor("calibration"),
                   std::filesystem::path(ResourceManager::ExecutableDirectory()) / "calibration.json"),
      initThreshold_("init_threshold", *stages_.front(), thresholds),
      killThreshold_("kill_threshold", *stages_.front(), thresholds) {
  buildManualUpdates();
  bindOutputs();
  calibration_.setCameraCalibration(calibration);
  SetFilterTensors(*stages_.front());
  if (boneLengthCorrection)
    boneLengths_.emplace(ResourceManager::UserAccessiblePath() / "user_bone_lengths.json",
                         stages_.front()->getInputTensor("last_pose_l"),
                         stages_.front()->getInputTensor("last_pose_r"));
  VESK_LOG_DEBUG(console, "Invoking");
  if (!evaluate()) throw std::runtime_error("The model can't run on the images that it asks for");
}

void Evaluator::buildManualUpdates() {
  const ModelStageEvaluator& first = *stages_.front();
  const ModelStageEvaluator& last = *stages_.back();
  for (const auto& [input, output] : last.getMetadata().GetInputMapping("manual_update")) {
    const auto& to = first.getTensor(first.getMetadata().GetUniqueIdentifier(input));
    const auto& from = last.getTensor(last.getMetadata().GetUniqueIdentifier(output));
    if (to == from) continue;  // one tensor by two names
    if (to->tensor().byteSize() <= from->tensor().byteSize()) {
      manualUpdates_.push_back({to, from});
    } else {
      VESK_LOG_WARN(console, "The model's output {} doesn't fit its input {}", output, input);
    }
  }
}

void Evaluator::bindOutputs() {
  const auto find = [&](const char* identifier) {
    const auto found = tensors_.find(identifier);
    return found == tensors_.end() ? nullptr : found->second;
  };
  handData_ = stages_.back()->getTensor("hand_data|hands184");
  const TensorType type = handData_->tensor().type;
  if (type != TensorType::Float32 && type != TensorType::None)
    throw std::runtime_error(std::string("The model must give its hands as Float32, not as ") +
                             to_string(type));
  if (type == TensorType::Float32 && !floatsOf(handData_, PoseData::kSize))
    throw std::runtime_error(fmt::format("The model must give {} numbers for its hands, not {}",
                                         PoseData::kSize, handData_->tensor().count));
  gestures_ = {find("gesture_l|opaque"), find("gesture_r|opaque")};
  rawPatches_ = {stages_.back()->getOutputTensorByClass("patch_l_raw"),
                 stages_.back()->getOutputTensorByClass("patch_r_raw")};
}

EvaluatorOutput Evaluator::getOutput(const std::vector<std::shared_ptr<ImageFrame>>& frames,
                                     const std::shared_ptr<const Calibration>& calibration) {
  const ScopedTiming timing("getOutput", kTimingWindow);
  const auto setupStart = PhaseDuration::Clock::now();
  applyManualUpdates();
  initThreshold_.write();
  killThreshold_.write();
  if (calibration) calibration_.updateFromDevice(*calibration);
  images_.write(frames);
  setupDuration_.reportSince(setupStart);

  // Without a result of its own, a run must not show the hands of the one before.
  if (!evaluate()) return {};

  const ScopedTiming postProcess("postProcess", kTimingWindow);
  const auto cleanupStart = PhaseDuration::Clock::now();
  EvaluatorOutput output{decodeHandData(), {}, {}};
  output.patches = collectRawPatches(output.pose);
  if (floatsOf(gestures_[0]) && floatsOf(gestures_[1]))
    output.gestures = {tensorArgMax(gestures_[0]), tensorArgMax(gestures_[1])};
  reportTimings();
  cleanupDuration_.reportSince(cleanupStart);
  return output;
}

/// Lets the model go on from where its last run ended.
void Evaluator::applyManualUpdates() const {
  for (const auto& [input, output] : manualUpdates_)
    std::memcpy(input->tensor().data, output->tensor().data, input->tensor().byteSize());
}

/// Runs the stages in order. False when one has failed: the later ones would take its old outputs for new.
bool Evaluator::evaluate() {
  const ScopedTiming timing("evaluate", kTimingWindow);
  initThreshold_.takePending();
  killThreshold_.takePending();
  return std::all_of(stages_.begin(), stages_.end(), [](const auto& stage) { return stage->run(); });
}

PoseData Evaluator::decodeHandData() {
  const float* values = floatsOf(handData_, PoseData::kSize);
  if (!values) {
    VESK_LOG_ERROR(console, "Could not find pose data. Returning empty default");
    throwForDevelopers();
    return {};
  }
  PoseData pose(values);
  if (boneLengths_) {
    if (boneLengths_->isLearning())
      boneLengths_->learn(pose, getKillThreshold(), PhaseDuration::Clock::now());
    boneLengths_->correct(pose);
  }
  if (const auto* host = BroadcastServerHost::Instance())
    host->GetHandPoseStreaming()->SendHandPoseData(values, static_cast<size_t>(handData_->tensor().count));
  return pose;
}

std::vector<Tensor> Evaluator::collectRawPatches(const PoseData& pose) const {
  const float presences[] = {pose.leftPresence(), pose.rightPresence()};
  std::vector<Tensor> patches;
  for (size_t hand = 0; hand < rawPatches_.size(); ++hand)
    if (presences[hand] != 0 && isPatch(rawPatches_[hand]))
      patches.push_back(rawPatches_[hand]->copyTensor());
  return patches;
}

void Evaluator::reportTimings() {
  const auto now = PhaseDuration::Clock::now();
  if (now - lastTimingReport_ < kTimingReportInterval) return;
  ScopeTimingRegistry::instance().report();
  lastTimingReport_ = now;
}

void Evaluator::setCameraCalibration(const std::shared_ptr<const Calibration>& calibration) {
  if (!calibration) throw std::runtime_error("The camera has no calibration");
  calibration_.setCameraCalibration(*calibration);
}

void Evaluator::setInitThreshold(float threshold) {
  if (!initThreshold_.isSettable())
    throw std::runtime_error(
        "The model's init threshold cannot be overridden because the model is configured to use default "
        "values.");
  VESK_LOG_INFO(console, "Set init_threshold_override to {}", threshold);
  initThreshold_.set(threshold);
}

void Evaluator::setKillThreshold(float threshold) {
  if (!killThreshold_.isSettable()) throw std::runtime_error("model default value is using");
  VESK_LOG_INFO(console, "Set kill_threshold_override to {}", threshold);
  killThreshold_.set(threshold);
}

float Evaluator::getKillThreshold() const {
  const float threshold = stages_.front()->readKillThreshold();
  return threshold != 0 ? threshold : stages_.back()->readKillThreshold();
}

void Evaluator::broadcastPatches() const {
  const std::pair<uint8_t, const char*> patches[] = {{1, "patch_l"}, {2, "patch_r"}, {3, "stereographic_wi"}};
  for (const auto& [id, class_] : patches) {
    const auto tensor = stages_.back()->getOutputTensorByClass(class_);
    if (isPatch(tensor)) {
      BroadcastPatchData(id, tensor->tensor());
    } else {
      VESK_LOG_WARN(console, "Could not get output patch tensor");
    }
  }
}

void Evaluator::dumpOutputTensors(TensorDumper& dumper) const {
  for (const TensorInfo& output :
       stages_.back()->getMetadata().GetTensorsByDirection(TensorDirection::Output)) {
    const auto found = tensors_.find(make_unique_identifier(output.class_, output.format));
    if (found != tensors_.end()) dumper.dump_tensor(found->second->tensor(), output);
  }
}

}  // namespace vesk
