#include "handlers/DeviceMessageHandlers.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <chrono>
#include <stdexcept>
#include <thread>
#include <utility>

#include "log/Log.h"

namespace vesk {
namespace {

void rebootDevice(CoreLayer& core, JsonMessage& answer) {
  const int32_t device_id = DeviceIdOf(answer);
  if (!core.RebootDevice(device_id))
    return answer.setError(core.HasDevice(device_id) ? "Device does not support rebooting"
                                                     : fmt::format("No active device at ID: {}", device_id));
  answer.setPayload(Value::Hash{{"device_id", device_id}});
}

constexpr std::pair<const char*, ResourceLocation> kLocations[] = {
    {"user", ResourceLocation::User}, {"system", ResourceLocation::System}, {"root", ResourceLocation::Root}};

ResourceLocation ResourceLocationFromString(const std::string& text) {
  for (const auto& [name, location] : kLocations)
    if (text == name) return location;
  throw std::runtime_error("Unable to determine resource directory from: " + text);
}

std::string ResourceLocationToString(ResourceLocation location) {
  for (const auto& [name, known] : kLocations)
    if (location == known) return name;
  return "UNKNOWN";
}

CaptureDeviceCharacteristics characteristicsOf(const std::string& camera_type) {
  constexpr const char* kTypes[] = {"kvn", "tq880", "kvn2"};  // in the order of the built-in types
  std::string lower = camera_type;
  std::transform(lower.begin(), lower.end(), lower.begin(), [](unsigned char c) { return std::tolower(c); });
  const auto type = std::find(std::begin(kTypes), std::end(kTypes), lower);
  if (type == std::end(kTypes))
    throw std::runtime_error("Unable to construct characteristics from: " + camera_type);
  return CaptureDeviceCharacteristics::CreateDefault(static_cast<int>(type - std::begin(kTypes)));
}

/// Raw recordings don't tell what camera they come from.
void readCharacteristics(const Value& request, FakeDeviceSettings& settings) {
  const auto file = request.getOr<std::string>("characteristics", "");
  const auto camera_type = request.getOr<std::string>("camera_type", "");
  if (!file.empty()) {
    if (ResourceManager::Get().Exists(file, settings.location)) {
      settings.characteristics = CaptureDeviceCharacteristics::CreateFromFile(file, settings.location);
    } else {
      VESK_LOG_WARN(console, "There is no {}: playback takes the default camera type", file);
    }
  } else if (!camera_type.empty()) {
    settings.characteristics = characteristicsOf(camera_type);
  } else {
    throw std::runtime_error("Unable to construct characteristics from supplied arguments");
  }
}

TrackingMode readTrackingMode(const std::string& text) {
  const auto mode = TrackingModeFromString(text);
  if (!mode) throw std::runtime_error("Unable to construct tracking mode from: " + text);
  return *mode;
}

/// The default playback device with the changes of the request.
FakeDeviceSettings readSettings(const Value& request) {
  FakeDeviceSettings settings = makeDefaultFakeDeviceConfig();
  for (const Value& temperature : request.getArray("temperatures", {}))
    settings.temperatures.push_back(temperature.as<float>());
  if (request.get("video", settings.video)) settings.location = ResourceLocation::User;
  if (const auto location = request.getOptional<std::string>("location"))
    settings.location = ResourceLocationFromString(*location);
  const IResourceManager& resources = ResourceManager::Get();
  if (!resources.Exists(settings.video, settings.location))
    throw std::runtime_error(fmt::format("Unable to add fake device at: {}",
                                         resources.ResolvePath(settings.video, settings.location)));

  request.get("calibration", settings.calibration);
  settings.imu = request.getOptional<std::string>("imu");
  settings.imu_calibration = request.getOptional<std::string>("imu_calibration");
  request.get("load_video", settings.load_video);
  request.get("load_imu", settings.load_imu);
  request.get("looping", settings.looping);
  request.get("fast_playback", settings.fast_playback);
  request.get("device_transform_configurable", settings.device_transform_configurable);
  request.get("serial_override", settings.serial_override);
  if (const auto mode = request.getOptional<std::string>("default_tracking_mode"))
    settings.default_tracking_mode = readTrackingMode(*mode);
  if (!settings.is_mp4()) readCharacteristics(request, settings);
  settings.characteristics.setFps(request.getOr<double>("fps", 0));
  return settings;
}

Value describe(uint32_t device_id, const FakeDeviceSettings& settings, const Value& request) {
  Value description =
      Value::Hash{{"device_id", device_id},
                  {"video", settings.video},
                  {"calibration", settings.calibration},
                  {"characteristics", request.getOr<std::string>("characteristics", "")},
                  {"imu", settings.imu.value_or("")},
                  {"imu_calibration", settings.imu_calibration.value_or("")},
                  {"load_video", settings.load_video},
                  {"load_imu", settings.load_imu},
                  {"looping", settings.looping},
                  {"fast_playback", settings.fast_playback},
                  {"default_tracking_mode", TrackingModeToString(settings.default_tracking_mode)},
                  {"location", ResourceLocationToString(settings.location)},
                  {"device_transform_configurable", settings.device_transform_configurable},
                  {"serial_override", settings.serial_override},
                  {"camera", request.getOr<std::string>("camera_type", "")},
                  {"fps", settings.characteristics.fps}};
  if (!settings.temperatures.empty()) description.set("temperatures", request.get("temperatures"));
  return description;
}

void ensureAvailable(const std::shared_ptr<fake::DeviceManager>& devices) {
  constexpr char kUnavailable[] = "Fake devices not enabled, playback is unavailable";
  if (devices) return;
  VESK_LOG_INFO(console, "{}", kUnavailable);
  throw fake::DeviceException(kUnavailable);
}

/// Waits until clients know the new device: what they set before that wouldn't reach it. The device layer may
/// be busy with a camera's firmware, so this can take a minute.
void awaitDevice(uint32_t device_id, fake::DeviceManager& devices, const CoreLayer& core,
                 const IClientLayer& clients) {
  while (!clients.get_device_status(device_id)) {
    const std::string problem =
        devices.get_device(device_id) ? core.GetProblem(device_id) : "it has been removed";
    if (!problem.empty()) {
      devices.remove_device(device_id);
      throw fake::DeviceException("The recording can't be played: " + problem);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
}

void addFakeDevice(const std::shared_ptr<fake::DeviceManager>& devices, const CoreLayer& core,
                   const IClientLayer& clients, JsonMessage& answer) {
  ensureAvailable(devices);
  const auto& request = answer.getOptionalPayload();
  FakeDeviceSettings settings = request ? readSettings(*request) : makeDefaultFakeDeviceConfig();
  const uint32_t device_id = devices->create_capture_device(settings);
  awaitDevice(device_id, *devices, core, clients);
  if (const auto device = devices->get_device(device_id))
    settings.default_tracking_mode = device->default_tracking_mode();
  answer.setPayload(describe(device_id, settings, request.value_or(Value())));
}

void removeFakeDevice(const std::shared_ptr<fake::DeviceManager>& devices, const CoreLayer& core,
                      const JsonMessage& request) {
  ensureAvailable(devices);
  const auto asked = request.getPayload().getOptionalUnsigned("device_id");
  if (!asked) throw fake::DeviceException("Missing device_id");
  const uint32_t device_id = core.ResolveDeviceId(*asked);
  const auto video = request.getPayload().getOptional<std::string>("video");
  if (video && devices->plays_other(device_id, *video))
    throw fake::DeviceException(fmt::format("Device {} doesn't play {}", device_id, *video));
  devices->remove_device(device_id);
  VESK_LOG_INFO(console, "Fake device was removed");
}

}  // namespace

DeviceMessageHandler::DeviceMessageHandler(CoreLayer& core)
    : RequestHandler("Device handler", core, {{"RebootDevice", rebootDevice}}) {}

FakeDeviceMessageHandler::FakeDeviceMessageHandler(std::shared_ptr<fake::DeviceManager> devices,
                                                   const CoreLayer& core, const IClientLayer& clients)
    : RequestHandler(" handler", {{"AddFakeDevice",
                                   [devices, &core, &clients](JsonMessage& answer) {
                                     addFakeDevice(devices, core, clients, answer);
                                   }},
                                  {"RemoveFakeDevice", [devices, &core](JsonMessage& answer) {
                                     removeFakeDevice(devices, core, answer);
                                   }}}) {}

}  // namespace vesk
