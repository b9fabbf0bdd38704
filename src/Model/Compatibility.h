#pragma once

#include "Model/HostPlatform.h"
#include "Model/IModelManager.h"
#include "Model/ModelArchive.h"

namespace vesk {

enum class Compatibility {
  Incompatible,
  OtherTrackingMode,  ///< compatible but for the tracking mode
  Viable,
};

/// Whether a model of an archive can run on a host for a device. The log says why not.
Compatibility testCompatibility(const ModelQuery& query, const ModelArchive& archive, const ModelInfo& model,
                                const HostPlatform& host);

}  // namespace vesk
