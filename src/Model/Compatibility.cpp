/*
 * Decides whether a model can serve a query on a given host, and logs the reason when it can't.
 * The query's demands on the model come first, then the needs of each stage, and the tracking mode
 * last. The first misfit ends the test, so the log names one obstacle and not all of them.
 */
#include "Model/Compatibility.h"

#include <fmt/ranges.h>

#include <algorithm>

#include "log/Log.h"

namespace vesk {
namespace {

bool fitsDevice(const ModelQuery& query, const ModelInfo& model) {
  const std::string& id = model.getId();
  // The device name may stand anywhere in the id, so an empty one fits every model.
  if (query.requireDeviceMatch && id.find(query.deviceName) == std::string::npos) {
    VESK_LOG_INFO(console, "Model {} is not compatible with {} device", id, query.deviceName);
    return false;
  }
  // Calibration and camera count are demands only when the query sets them.
  if (query.calibration && model.getCalibrationFormat() != *query.calibration) {
    VESK_LOG_INFO(console, "Model {} does not support calibration {}", id, *query.calibration);
    return false;
  }
  if (query.cameraCount && model.getCameraCount() != static_cast<int64_t>(*query.cameraCount)) {
    VESK_LOG_INFO(console, "Model {} does not support camera_count {} (it expects {})", id,
                  *query.cameraCount, model.getCameraCount());
    return false;
  }
  return true;
}

/// The tflite engine runs its models anywhere, also those that were packed for the other system.
bool fitsSystem(const ModelStageInfo& stage, const HostPlatform& host) {
  // A tflite stage that lists Windows therefore passes on any host, while one that lists neither
  // Windows nor the host's system is refused.
  return stage.supportsOs(host.os) || (stage.getEngineName() == "tflite" && stage.supportsOs("Windows"));
}

bool fitsHost(const ModelStageInfo& stage, const std::string& archive, const HostPlatform& host) {
  if (!fitsSystem(stage, host)) {
    VESK_LOG_INFO(console, "Archive {} does not support os {} or os_api_ver {}", archive, host.os,
                  host.osApiVersion);
    return false;
  }
  std::vector<std::string> missing;
  if (!stage.supportsArch(host.arch, host.cpuExtensions, &missing)) {
    // The doubled braces print as single ones and the `n` drops the list's own brackets, so the
    // missing extensions appear inside one pair of braces.
    VESK_LOG_INFO(console,
                  "Archive {} does not support arch {} - you are missing hardware support for the following "
                  "extensions: {{{:n}}}",
                  archive, host.arch, missing);
    return false;
  }
  const auto& engine = stage.getEngineName();
  // The host must offer the very engine that the stage names; there is no fallback to another.
  if (std::find(host.engines.begin(), host.engines.end(), engine) == host.engines.end()) {
    VESK_LOG_INFO(console, "Engine stage {} in archive {}", engine, archive);
    return false;
  }
  return true;
}

}  // namespace

Compatibility testCompatibility(const ModelQuery& query, const ModelArchive& archive, const ModelInfo& model,
                                const HostPlatform& host) {
  if (!fitsDevice(query, model)) return Compatibility::Incompatible;
  // Features are logged for information and don't affect the result.
  for (const std::string& feature : model.getFeatures())
    VESK_LOG_INFO(console, "Model {} contains feature: {}", model.getId(), feature);
  // One unfit stage rules out the whole model; a model without stages passes this step.
  for (const ModelStageInfo& stage : model.getStages())
    if (!fitsHost(stage, archive.getName(), host)) return Compatibility::Incompatible;

  // Tested last, so that OtherTrackingMode tells the caller that everything else fits. A query
  // without a tracking mode accepts any archive here.
  if (query.trackingMode && !archive.getTrackingModes().Contains(*query.trackingMode)) {
    VESK_LOG_DEBUG(console, "Archive {} does not support tracking mode {}", archive.getName(),
                   TrackingModeToString(*query.trackingMode));
    return Compatibility::OtherTrackingMode;
  }
  VESK_LOG_INFO(console, "model {} in {} is viable", model.getId(), archive.getName());
  return Compatibility::Viable;
}

}  // namespace vesk
