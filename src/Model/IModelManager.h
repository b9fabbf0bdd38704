#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "DataStructures/TrackingMode.h"
#include "Model/ModelInfo.h"

namespace vesk {

/// What a device needs of its models. An absent field matches every model.
struct ModelQuery {
  std::string deviceName;
  std::optional<TrackingMode> trackingMode;
  std::optional<std::string> calibration;  ///< the name of its type
  std::optional<uint32_t> cameraCount;
  /// Only models whose id contains the device's name.
  bool requireDeviceMatch = false;
};

/// A catalogue of models, as it was when the manager was made: make a new one for every question. Used by one
/// thread at a time.
class IModelManager {
 public:
  virtual ~IModelManager() = default;

  /// The models that can run on this host for that device, the best first.
  virtual std::vector<ModelInfo> getPlatformModels(const ModelQuery& query) const = 0;

  /// Whether there may be models for that mode. Those of one archive run in any mode, but are made for some.
  virtual bool serves(TrackingMode /*mode*/) const { return true; }
};

}  // namespace vesk
