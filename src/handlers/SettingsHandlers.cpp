#include "handlers/SettingsHandlers.h"

#include <fmt/format.h>

#include <stdexcept>

#include "DataStructures/Version.h"
#include "handlers/NumberFromText.h"
#include "log/Log.h"
#include "utility/Json.h"

namespace vesk {
namespace {

constexpr char kUnknownDevice[] = "device_id was not found";

// ---- What requests hold ----

/// Sets an error when the request names no number.
std::optional<uint32_t> readDeviceId(JsonMessage& answer) {
  const auto text = answer.getPayload().getOr<std::string>("device_id", "None");
  try {
    return UnsignedFromText(text);
  } catch (const std::invalid_argument&) {
    answer.setError(fmt::format("Could not convert {} to numeric value.", text));
  } catch (const std::out_of_range&) {
    answer.setError(fmt::format("Could not convert {} to numeric value, request ID is too high.", text));
  }
  return std::nullopt;
}

/// Sets an error when the payload is neither true nor false.
std::optional<bool> readBoolean(JsonMessage& answer) {
  const std::string text = answer.getPayload().ToString();
  if (text == "true") return true;
  if (text == "false") return false;
  answer.setError(fmt::format("Could not convert {} to boolean value.", text));
  return std::nullopt;
}

/// The member of that name. Sets an error when there is none.
template <typename T>
std::optional<T> readField(JsonMessage& answer, const char* name) {
  const auto value = answer.getPayload().getOptional<T>(name);
  if (!value) answer.setError(fmt::format("Expected \"{}\" field.", name));
  return value;
}

/// False for an unknown device.
bool setImageMask(IClientLayer& clients, const Value& request) {
  const auto device_id = static_cast<uint32_t>(request.getOr<int32_t>("device_id", -1));
  if (!clients.get_device_status(device_id)) return false;
  const auto fraction = [&request](const char* name) { return request.getOr<float>(name, 0); };
  clients.set_image_mask(device_id, {fraction("lower"), fraction("upper"), fraction("left"),
                                     fraction("right"), request.getOr<int32_t>("grey_level", 0)});
  return true;
}

/// `device_id` is answered in the form it was read in.
Value getImageMask(const IClientLayer& clients, uint32_t device_id, const Value& answered_id) {
  const MaskConfig mask = clients.get_image_mask(device_id);
  return Value::Hash{{"lower", mask.lower_fraction},  {"upper", mask.upper_fraction},
                     {"left", mask.left_fraction},    {"right", mask.right_fraction},
                     {"grey_level", mask.grey_level}, {"device_id", answered_id}};
}

// ---- Requests ----

void getDevices(IClientLayer& clients, JsonMessage& answer) {
  Value::Array devices;
  for (const DeviceSummary& device : clients.get_devices())
    devices.push_back(Value::Hash{{"device_id", device.id},
                                  {"type", device.type},
                                  {"clients", device.clients},
                                  {"streaming", device.streaming},
                                  {"serial_number", device.serial_number},
                                  {"device_firmware", device.device_firmware}});
  answer.setPayload(std::move(devices));
}

void getDeviceInfo(IClientLayer& clients, JsonMessage& answer) {
  const auto device_id = readDeviceId(answer);
  if (!device_id) return;
  const std::optional<DeviceDetails> device = clients.get_device_info(*device_id);
  if (!device)
    return answer.setError("No active device at ID: " + answer.getPayload().get("device_id").ToString());

  answer.setExact();  // or the transform couldn't be set again
  answer.setPayload(Value::Hash{{"device_hardware", device->device_hardware},
                                {"device_serial", device->device_serial},
                                {"device_firmware", device->device_firmware},
                                {"device_id", device->device_id},
                                {"device_transform_is_available", device->device_transform_is_available},
                                {"device_transform_is_set", device->device_transform_is_set},
                                {"device_transform_configurable", device->device_transform_configurable},
                                {"device_transform", ArrayToValue(device->device_transform.reshaped())},
                                {"device_usb_speed", device->device_usb_speed}});
}

void getServerInfo(IClientLayer&, JsonMessage& answer) {
  answer.setPayload(Value::Hash{{"server_version", fmt::format("v{}-{}", kLibraryVersion, BuildRevision())}});
}

void getAllowImages(IClientLayer& clients, JsonMessage& answer) {
  answer.setPayload(clients.images_allowed());
}

void setAllowImages(IClientLayer& clients, JsonMessage& answer) {
  if (const auto allowed = readBoolean(answer)) clients.set_images_allowed(*allowed);
}

void getCameraOrientation(IClientLayer& clients, JsonMessage& answer) {
  const auto device_id = readDeviceId(answer);
  if (!device_id) return;
  const auto orientation = clients.get_device_status(*device_id);
  if (!orientation) return answer.setError(fmt::format("No active device at ID: {}", *device_id));
  Value payload = answer.getPayload();
  payload.set("camera_orientation", CameraOrientationToString(*orientation));
  answer.setPayload(std::move(payload));
}

void setCameraOrientation(IClientLayer& clients, JsonMessage& answer) {
  const auto text = answer.getPayload().getOr<std::string>("camera_orientation", "None");
  if (text == "None") return answer.setError("No orientation specified");
  CameraOrientation orientation;
  try {
    orientation = CameraOrientationFromString(text);
  } catch (const std::runtime_error& error) {
    return answer.setError(
        fmt::format("Failed to deserialise {} into a CameraOrientation enumeration:", error.what()));
  }
  const auto device_id = readDeviceId(answer);
  if (!device_id) return;
  try {
    if (!clients.set_camera_orientation(*device_id, orientation))
      answer.setError("Failed to set device orientation");
  } catch (const std::exception& error) {
    answer.setError(error.what());
  }
}

void getHandScaleFactor(IClientLayer& clients, JsonMessage& answer) {
  answer.setPayload(Value::Hash{{"scale_factor", clients.hand_scale_factor()}});
}

void setHandScaleFactor(IClientLayer& clients, JsonMessage& answer) {
  const auto factor = readField<float>(answer, "scale_factor");
  if (factor && !clients.set_hand_scale_factor(*factor))
    answer.setError("The scale factor must be a number above 0.");
}

void getPause(IClientLayer& clients, JsonMessage& answer) { answer.setPayload(clients.is_paused()); }

void setPause(IClientLayer& clients, JsonMessage& answer) {
  if (const auto paused = readBoolean(answer)) clients.set_paused(*paused);
}

void getImageMask(IClientLayer& clients, JsonMessage& answer) {
  const auto device_id = answer.getPayload().getOr<int32_t>("device_id", -1);
  answer.setPayload(getImageMask(clients, static_cast<uint32_t>(device_id), device_id));
}

void setImageMask(IClientLayer& clients, JsonMessage& answer) {
  if (!setImageMask(clients, answer.getPayload())) answer.setError(kUnknownDevice);
}

void refuseAnalytics(IClientLayer&, JsonMessage& answer) {
  answer.setError("analytics is no longer supported");
}

void getFrameSubtraction(IClientLayer& clients, JsonMessage& answer) {
  const auto enabled = clients.frame_subtraction();
  if (!enabled)
    return answer.setError(
        "Could not get Frame Subtration setting - may not exist in hand_tracker_config file");
  answer.setPayload(Value::Hash{{"frame_subtraction", *enabled}});
}

void setFrameSubtraction(IClientLayer& clients, JsonMessage& answer) {
  if (const auto enabled = readField<bool>(answer, "frame_subtraction"))
    clients.set_frame_subtraction(*enabled);
}

void getIspEnabled(IClientLayer& clients, JsonMessage& answer) { answer.setPayload(clients.isp_enabled()); }

void setIspEnabled(IClientLayer& clients, JsonMessage& answer) {
  if (const auto enabled = readField<bool>(answer, "isp_enabled")) clients.set_isp_enabled(*enabled);
}

// ---- Plain-text commands ----

std::string answerImageMask(IClientLayer& clients, const std::string& text) {
  const uint32_t device_id = UnsignedFromText(TextBehind(text, sizeof "GetImageMask:" - 1));
  return WriteJson(getImageMask(clients, device_id, device_id));
}

std::string changeImageMask(IClientLayer& clients, const std::string& text) {
  const Value request = Value::parse(TextBehind(text, text.find('{')));
  return setImageMask(clients, request) ? WriteJson(request) : kUnknownDevice;
}

std::string listDevices(const IClientLayer& clients, const std::string& text) {
  std::string devices;
  for (const DeviceSummary& device : clients.get_devices())
    devices += (devices.empty() ? "" : ",") + device.to_json();
  return fmt::format(R"({{"status":0,"value":[{}],"request":{}}})", devices,
                     WriteJson(text, {/*escapeSlash=*/false}));
}

}  // namespace

SettingsHandler::SettingsHandler(IClientLayer& clients)
    : RequestHandler("Settings handler", clients,
                     {{"GetDevices", getDevices},
                      {"GetDeviceInfo", getDeviceInfo},
                      {"GetServerInfo", getServerInfo},
                      {"GetAllowImages", getAllowImages},
                      {"SetAllowImages", setAllowImages},
                      {"GetCameraOrientation", getCameraOrientation},
                      {"SetCameraOrientation", setCameraOrientation},
                      {"GetHandScaleFactor", getHandScaleFactor},
                      {"SetHandScaleFactor", setHandScaleFactor},
                      {"GetPause", getPause},
                      {"SetPause", setPause},
                      {"GetImageMask", getImageMask},
                      {"SetImageMask", setImageMask},
                      {"GetAnalyticsEnabled", refuseAnalytics},
                      {"SetAnalyticsEnabled", refuseAnalytics},
                      {"GetAnalyticsUUID", refuseAnalytics},
                      {"GetFrameSubtraction", getFrameSubtraction},
                      {"SetFrameSubtraction", setFrameSubtraction},
                      {"GetISPEnabled", getIspEnabled},
                      {"SetISPEnabled", setIspEnabled}}) {}

std::optional<std::string> RawSettingsHandler::HandleMessage(const std::string& text) {
  VESK_LOG_DEBUG(console, "Raw settings handler received {}", text);
  const std::string command = text.substr(0, text.find(':'));
  if (command == "GetImageMask") return answerImageMask(clients_, text);
  if (command == "SetImageMask") return changeImageMask(clients_, text);
  if (command == "GetDevices") return listDevices(clients_, text);
  return std::nullopt;
}

}  // namespace vesk
