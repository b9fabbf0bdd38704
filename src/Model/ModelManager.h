#pragma once

#include <vector>

#include "Model/HostPlatform.h"
#include "Model/IModelManager.h"
#include "Model/ModelArchive.h"
#include "resource_manager/ResourceManager.h"

namespace vesk {

/// All models that are installed with the service.
class ModelManager : public IModelManager {
 public:
  /// Reads every archive in the data-bundle directory and passes over those that are damaged.
  /// Those of the demonstration count only while there is no other.
  explicit ModelManager(const IResourceManager& resources, HostPlatform host = HostPlatform::Current());

  /// When only the tracking mode stands against a single model and no other fits, that one is the answer.
  std::vector<ModelInfo> getPlatformModels(const ModelQuery& query) const override;

 private:
  const HostPlatform host_;
  std::vector<ModelArchive> archives_;
};

/// Writes what an archive holds to the log.
void log_model_archive(const ModelArchive& archive);

}  // namespace vesk
