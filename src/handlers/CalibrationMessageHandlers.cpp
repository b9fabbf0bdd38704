#include "handlers/CalibrationMessageHandlers.h"

#include <fmt/format.h>

#include "log/Log.h"
#include "utility/Json.h"

namespace vesk {
namespace {

void getCalibration(CoreLayer& core, JsonMessage& answer) {
  const int32_t device_id = DeviceIdOf(answer);
  const auto format = answer.getPayload().getOr<std::string>("format", "tensor");
  const auto calibration = core.GetCalibration(device_id);
  if (!calibration) return answer.setError("Failed to get device calibration");
  if (format != "tensor" && format != "json") return answer.setError("Invalid 'format' parameter");

  answer.setPayload(Value::Hash{
      {"device_id", device_id},
      {"format", format},
      {"type", calibration->get_type_name()},
      {"data", format == "json" ? calibration->to_json() : ArrayToValue(calibration->as_vector())}});
}

}  // namespace

CalibrationSettingsMessageHandler::CalibrationSettingsMessageHandler(CoreLayer& core)
    : RequestHandler("Settings handler", core, {{"GetCalibration", getCalibration}}) {}

std::optional<std::string> RawCalibrationSettingsMessageHandler::HandleMessage(const std::string& text) {
  VESK_LOG_DEBUG(console, "Settings handler received {}", text);
  if (text.rfind("GetCalibration", 0) != 0) return std::nullopt;

  const auto device_id = core_.GetDefaultDeviceId();
  if (!device_id) return "No devices available";
  const auto calibration = core_.GetCalibration(*device_id);
  if (!calibration) return fmt::format("Calibration not available for device ID {}", *device_id);

  JsonFormat format;
  format.escapeSlash = false;
  return fmt::format(R"({{"type":{},"data":{}}})", WriteJson(calibration->get_type_name(), format),
                     WriteJson(ArrayToValue(calibration->as_vector()), format));
}

}  // namespace vesk
