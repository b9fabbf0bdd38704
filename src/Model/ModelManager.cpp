#include "Model/ModelManager.h"

#include <algorithm>
#include <utility>

#include "Model/Compatibility.h"
#include "Model/ModelResource.h"
#include "log/Log.h"

namespace vesk {
namespace {

std::vector<std::string> listBundles(const IResourceManager& resources) {
  try {
    return resources.ListFiles("", "qdat", ResourceLocation::DataBundle);
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "{}", error.what());
    return {};
  }
}

/// The archive isn't loaded when anything fails.
ModelArchive loadArchive(const IResourceManager& resources, const std::string& file, bool allTrackingModes) {
  try {
    const auto loader = createModelResourceLoader(resources);
    loader->AddFile(file);
    return ModelArchive::create(loader, file, allTrackingModes);
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "{}", error.what());
    return {};
  }
}

bool isDemonstration(const ModelArchive& archive) {
  const auto& models = archive.getModels();
  return std::any_of(models.begin(), models.end(), [](const ModelInfo& model) {
    const auto& features = model.getFeatures();
    return std::find(features.begin(), features.end(), "demonstration") != features.end();
  });
}

}  // namespace

ModelManager::ModelManager(const IResourceManager& resources, HostPlatform host) : host_(std::move(host)) {
  const auto files = listBundles(resources);
  const bool custom = resources.IsCustomBundleDirectory();
  VESK_LOG_INFO(console, "Found {} QDATS in {}", files.size(),
                resources.Directory(ResourceLocation::DataBundle));
  if (custom) VESK_LOG_INFO(console, "Custom QDAT directory, ignoring tracking mode");

  for (const std::string& file : files) {
    VESK_LOG_INFO(console, "QDAT name: {}", file);
    ModelArchive archive = loadArchive(resources, file, custom);
    if (!archive.isLoaded()) {
      VESK_LOG_DEBUG(console, "WARNING: failed to load model archive for {}", file);
      continue;
    }
    log_model_archive(archive);
    archives_.push_back(std::move(archive));
  }
  // It would else take the hints and tracking modes that a trained model doesn't serve.
  const auto own = std::stable_partition(archives_.begin(), archives_.end(), isDemonstration);
  if (own != archives_.end()) archives_.erase(archives_.begin(), own);
}

std::vector<ModelInfo> ModelManager::getPlatformModels(const ModelQuery& query) const {
  VESK_LOG_INFO(console, "Looking for cal: {} cams: {} tracking mode: {}", query.calibration.value_or("any"),
                query.cameraCount ? std::to_string(*query.cameraCount) : "any",
                TrackingModeToString(query.trackingMode));

  std::vector<ModelInfo> viable;
  std::vector<ModelInfo> ofOtherModes;
  for (const ModelArchive& archive : archives_) {
    for (const ModelInfo& model : archive.getModels()) {
      const auto compatibility = testCompatibility(query, archive, model, host_);
      if (compatibility == Compatibility::Viable) viable.push_back(model);
      if (compatibility == Compatibility::OtherTrackingMode) ofOtherModes.push_back(model);
    }
  }
  if (viable.empty() && ofOtherModes.size() == 1) return ofOtherModes;

  std::stable_sort(viable.begin(), viable.end(), [](const ModelInfo& a, const ModelInfo& b) {
    return a.getModelNumber() > b.getModelNumber();
  });
  return viable;
}

void log_model_archive(const ModelArchive& archive) {
  VESK_LOG_DEBUG(console, "archive \"{}\"", archive.getName());
  for (const ModelInfo& model : archive.getModels()) {
    const auto& stages = model.getStages();
    VESK_LOG_DEBUG(console, "  model \"{}\" ({} stage{})", model.getId(), stages.size(),
                   stages.size() == 1 ? "" : "s");
    for (const ModelStageInfo& stage : stages) {
      VESK_LOG_DEBUG(console, "    stage \"{}\": engine {}/{}, os {}, arch {}", stage.getId(),
                     stage.getEngineName(), stage.getEngineMinVersion(), stage.getOsName(),
                     stage.getArchName());
    }
  }
}

}  // namespace vesk
