#pragma once

#include "core_layer/CoreLayer.h"
#include "handlers/RequestHandler.h"

namespace vesk {

/// Gives out the calibration of a camera, as the numbers that the networks get or in full.
class CalibrationSettingsMessageHandler final : public RequestHandler {
 public:
  explicit CalibrationSettingsMessageHandler(CoreLayer& core);
};

/// The same as a plain-text command, for the first device and as numbers only.
class RawCalibrationSettingsMessageHandler final : public IRawMessageHandler {
 public:
  /// The layer must outlive the handler.
  explicit RawCalibrationSettingsMessageHandler(const CoreLayer& core) : core_(core) {}
  std::optional<std::string> HandleMessage(const std::string& text) override;

 private:
  const CoreLayer& core_;
};

}  // namespace vesk
