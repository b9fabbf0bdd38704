#pragma once

#include <rapidjson/fwd.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "DataStructures/TrackingMode.h"
#include "Model/ModelInfo.h"

namespace vesk {

/// One bundle of models, as its manifest describes it. Made when a model manager is, then only read.
class ModelArchive {
 public:
  /// Reads the archive whose bundle the loader has. With `allTrackingModes` its models serve every mode,
  /// whatever the manifest says. When that fails, the archive is not loaded and the log says why.
  static ModelArchive create(std::shared_ptr<const VeskResourceLoader> loader, const std::string& name,
                             bool allTrackingModes);

  /// An archive that isn't loaded.
  ModelArchive() = default;
  /// Reads an accepted manifest. Throws when it names a tracking mode that doesn't exist.
  ModelArchive(std::shared_ptr<const VeskResourceLoader> loader, const rapidjson::Value& manifest,
               std::string name, bool allTrackingModes);

  bool isLoaded() const { return version_ >= 0; }
  /// -1 when not loaded.
  int32_t getVersion() const { return version_; }
  const std::string& getName() const { return name_; }
  TrackingModeSet getTrackingModes() const { return trackingModes_; }

  const std::vector<ModelInfo>& getModels() const { return models_; }
  /// An empty model when there is none of this id.
  const ModelInfo& getModel(const std::string& id) const;

  /// Names of the devices that the models are made for; "all" and "unknown" stand for any.
  const std::vector<std::string>& getHardware() const { return hardware_; }
  bool supportsHardware(const std::string& device) const;

 private:
  int32_t version_ = -1;
  std::string name_;
  TrackingModeSet trackingModes_{static_cast<uint32_t>(TrackingMode::Hmd)};
  std::vector<std::string> hardware_;
  std::vector<ModelInfo> models_;
};

}  // namespace vesk
