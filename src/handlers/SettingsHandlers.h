#pragma once

#include "client_layer/events/IClientLayer.h"
#include "handlers/RequestHandler.h"

namespace vesk {

/// Lists the devices, and reads and changes the settings that hold for all clients.
class SettingsHandler final : public RequestHandler {
 public:
  explicit SettingsHandler(IClientLayer& clients);
};

/// Image masks and the device list as plain-text commands: "GetImageMask:2",
/// "SetImageMask:{"device_id":2,…}", "GetDevices".
class RawSettingsHandler final : public IRawMessageHandler {
 public:
  /// The layer must outlive the handler.
  explicit RawSettingsHandler(IClientLayer& clients) : clients_(clients) {}
  std::optional<std::string> HandleMessage(const std::string& text) override;

 private:
  IClientLayer& clients_;
};

}  // namespace vesk
