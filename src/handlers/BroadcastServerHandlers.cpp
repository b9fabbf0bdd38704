#include "handlers/BroadcastServerHandlers.h"

#include "log/Log.h"

namespace vesk {
namespace {

constexpr char kVersion[] = "3.0.0";

void getImageScaleFactor(BroadcastServerHost& host, JsonMessage& answer) {
  answer.setPayload(host.GetImageScaleFactor());
}

void setImageScalingEnabled(BroadcastServerHost& host, JsonMessage& answer) {
  host.SetImageScalingEnabled(answer.getPayload().as<bool>());
}

void getVersion(BroadcastServerHost&, JsonMessage& answer) { answer.setPayload(kVersion); }

}  // namespace

BroadcastServerSettingsMessageHandler::BroadcastServerSettingsMessageHandler(BroadcastServerHost& host)
    : RequestHandler("Settings handler", host,
                     {{"GetImageScaleFactor", getImageScaleFactor},
                      {"SetImageScalingEnabled", setImageScalingEnabled},
                      {"GetVersion", getVersion}}) {}

std::optional<std::string> RawBroadcastServerSettingsMessageHandler::HandleMessage(const std::string& text) {
  VESK_LOG_DEBUG(console, "Raw settings handler received {}", text);
  if (text.rfind("GetVersion", 0) != 0) return std::nullopt;
  return std::string("Version=") + kVersion;
}

}  // namespace vesk
