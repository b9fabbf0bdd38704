#include "Model/ModelInfo.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "Model/Manifest.h"
#include "Model/ModelResource.h"

namespace vesk {
namespace {

const ModelStageInfo kNoStage;

/// The number between the first "-" of an archive's name and the "." behind it.
int32_t numberOf(const std::string& name) {
  const size_t dash = name.find('-');
  if (dash == std::string::npos || name.find('.', dash) == std::string::npos) return -1;
  try {
    return std::stoi(name.substr(dash + 1));
  } catch (const std::logic_error&) {  // no number, or too large a one
    return -1;
  }
}

std::filesystem::file_time_type timeOf(const VeskResourceLoader& archive) {
  const auto manifest = archive.FindResource(kManifestFile);
  std::error_code error;  // an archive may also lie in memory
  return manifest ? std::filesystem::last_write_time(manifest->container_path, error)
                  : std::filesystem::file_time_type();
}

ModelInfo::ImageResolution readResolution(const rapidjson::Value& model) {
  const auto member = model.FindMember("image_resolution");
  if (member == model.MemberEnd() || !member->value.IsArray() || member->value.Size() < 2) return {};
  const auto& width = member->value[0];
  const auto& height = member->value[1];
  if (!width.IsUint() || !height.IsUint()) return {};
  return {width.GetUint(), height.GetUint(), false};
}

}  // namespace

ModelInfo::ModelInfo(std::shared_ptr<const VeskResourceLoader> loader, const rapidjson::Value& model,
                     std::string name)
    : name_(std::move(name)),
      time_(timeOf(*loader)),
      modelNumber_(numberOf(name_)),
      id_(*readText(model, "id")),
      cameraCount_(readInteger(model, "camera_count").value_or(2)),
      imageResolution_(readResolution(model)),
      calibrationFormat_(*readText(model, "calibration_format")),
      features_(readTexts(model, "features")),
      threadCount_(readInteger(model, "thread_count")) {
  const auto subtraction = model.FindMember("frame_subtraction");
  frameSubtraction_ = subtraction != model.MemberEnd() && subtraction->value.IsTrue();

  for (const auto& stage : model["stages"].GetArray()) stages_.emplace_back(loader, stage);
  usesDsp_ = std::any_of(stages_.begin(), stages_.end(),
                         [](const ModelStageInfo& stage) { return stage.getEngineName() == "snpe"; });
}

ModelInfo::ModelInfo(std::string name, int32_t modelNumber, std::string id, int32_t cameraCount,
                     ImageResolution imageResolution, std::string calibrationFormat, bool frameSubtraction,
                     std::vector<std::string> features, bool usesDsp, std::optional<int32_t> threadCount,
                     std::filesystem::file_time_type time)
    : name_(std::move(name)),
      time_(time),
      modelNumber_(modelNumber),
      id_(std::move(id)),
      cameraCount_(cameraCount),
      imageResolution_(imageResolution),
      calibrationFormat_(std::move(calibrationFormat)),
      frameSubtraction_(frameSubtraction),
      features_(std::move(features)),
      usesDsp_(usesDsp),
      threadCount_(threadCount) {}

const ModelStageInfo& ModelInfo::getStage(const std::string& id) const {
  const auto stage = std::find_if(stages_.begin(), stages_.end(),
                                  [&](const ModelStageInfo& stage) { return stage.getId() == id; });
  return stage == stages_.end() ? kNoStage : *stage;
}

const ModelStageInfo& ModelInfo::getStage(size_t index) const {
  return index < stages_.size() ? stages_[index] : kNoStage;
}

ModelDescription ModelInfo::getTags() const {
  ModelDescription description{name_, id_, modelNumber_, {}, features_};
  auto& tags = description.tags;
  tags.push_back(fmt::format("{}x{}", imageResolution_.width, imageResolution_.height));
  tags.push_back(fmt::format("camera_count:{}", cameraCount_));
  if (frameSubtraction_) tags.push_back("framesub");
  tags.push_back(usesDsp_ ? "dsp" : "cpu");
  tags.push_back("calibration:" + calibrationFormat_);
  tags.push_back(fmt::format("model_id:{}", modelNumber_));
  tags.push_back("model_name:" + id_);
  return description;
}

bool ModelInfo::operator==(const ModelDescription& description) const {
  return name_ == description.name && id_ == description.id;
}

}  // namespace vesk
