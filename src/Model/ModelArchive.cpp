#include "Model/ModelArchive.h"

#include <algorithm>
#include <utility>

#include "Model/IgnoreCase.h"
#include "Model/Manifest.h"
#include "Model/ModelResource.h"
#include "log/Log.h"

namespace vesk {

ModelArchive ModelArchive::create(std::shared_ptr<const VeskResourceLoader> loader, const std::string& name,
                                  bool allTrackingModes) {
  try {
    const auto manifest = parseManifest(readResourceBytes(*loader, kManifestFile));
    return {std::move(loader), manifest, name, allTrackingModes};
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "{} can't be used: {}", name, error.what());
    return {};
  }
}

ModelArchive::ModelArchive(std::shared_ptr<const VeskResourceLoader> loader, const rapidjson::Value& manifest,
                           std::string name, bool allTrackingModes)
    : version_(*readInteger(manifest, "version")),
      name_(std::move(name)),
      trackingModes_(TrackingModeSet::FromModes(allTrackingModes
                                                    ? std::vector<std::string>{"HMD", "Desktop", "Screentop"}
                                                    : readTexts(manifest, "tracking_modes"))),
      hardware_(readTexts(manifest, "hardware")) {
  for (const auto& model : manifest["models"].GetArray()) models_.emplace_back(loader, model, name_);
}

const ModelInfo& ModelArchive::getModel(const std::string& id) const {
  static const ModelInfo kNoModel("", 0, "", 0, {}, "", false, {}, false, {});
  const auto model = std::find_if(models_.begin(), models_.end(),
                                  [&](const ModelInfo& model) { return model.getId() == id; });
  return model == models_.end() ? kNoModel : *model;
}

bool ModelArchive::supportsHardware(const std::string& device) const {
  return std::any_of(hardware_.begin(), hardware_.end(), [&](const std::string& entry) {
    return containsIgnoreCase(entry, "all") || containsIgnoreCase(entry, device) ||
           containsIgnoreCase(entry, "unknown");
  });
}

}  // namespace vesk
