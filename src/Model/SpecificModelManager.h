#pragma once

#include <string>
#include <vector>

#include "Model/IModelManager.h"
#include "Model/ModelArchive.h"
#include "resource_manager/ResourceManager.h"

namespace vesk {

/// The models of the one archive that a user has chosen, for every device.
class SpecificModelManager : public IModelManager {
 public:
  /// `path` names a bundle inside the data-bundle directory. Throws when it leads elsewhere or to no models.
  SpecificModelManager(const std::string& path, const IResourceManager& resources);

  std::vector<ModelInfo> getPlatformModels(const ModelQuery&) const override { return archive_.getModels(); }
  bool serves(TrackingMode mode) const override { return archive_.getTrackingModes().Contains(mode); }

 private:
  ModelArchive archive_;
};

}  // namespace vesk
