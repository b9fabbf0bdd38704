#pragma once

#include "Streaming/MessageHandler.h"
#include "core_layer/CoreLayer.h"

namespace vesk {

/// Gain, exposure and pulse width as plain-text commands: "GetGain", "GetGain:2", "SetGain:5",
/// "SetGain:{"device_id":2,"gain":5}". Without a number they mean the first device.
class RawCaptureSettingsMessageHandler final : public IRawMessageHandler {
 public:
  /// The layer must outlive the handler.
  explicit RawCaptureSettingsMessageHandler(CoreLayer& core) : core_(core) {}
  std::optional<std::string> HandleMessage(const std::string& text) override;

 private:
  CoreLayer& core_;
};

}  // namespace vesk
