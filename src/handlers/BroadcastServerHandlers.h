#pragma once

#include "Streaming/BroadcastServerHost.h"
#include "handlers/RequestHandler.h"

namespace vesk {

/// Tells the control channel's version, and lets clients choose whether images are scaled down for them.
class BroadcastServerSettingsMessageHandler final : public RequestHandler {
 public:
  explicit BroadcastServerSettingsMessageHandler(BroadcastServerHost& host);
};

/// Tells the version to those who ask in plain text.
class RawBroadcastServerSettingsMessageHandler final : public IRawMessageHandler {
 public:
  std::optional<std::string> HandleMessage(const std::string& text) override;
};

}  // namespace vesk
