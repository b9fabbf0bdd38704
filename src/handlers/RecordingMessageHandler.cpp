#include "handlers/RecordingMessageHandler.h"

#include <fmt/format.h>

#include <filesystem>
#include <stdexcept>

#include "recording/Recordings.h"

namespace vesk {
namespace {

constexpr char kNoDevice[] = "No devices available to record with";

Value storedSettings(const Config& config) {
  return config.get<Value>(settings::kRecordingSettings.key, Value::Hash());
}

std::optional<uint32_t> requestedDevice(const JsonMessage& request) {
  return request.getOptionalPayload().value_or(Value()).getOptional<uint32_t>("device_id");
}

/// The camera of the request, else the stored one, else the first. Ids change with each start of the service,
/// so the stored one is known by its serial number: empty while that camera isn't connected.
std::optional<uint32_t> findDevice(const CoreLayer& core, const Config& config, const JsonMessage& request) {
  if (const auto asked = requestedDevice(request)) return core.ResolveDeviceId(*asked);
  const Value stored = storedSettings(config);
  if (const auto serial_number = stored.getOptional<std::string>("serial_number"))
    return core.FindDevice(*serial_number);
  const auto device_id = stored.getOptional<uint32_t>("device_id");  // all that earlier versions stored
  return device_id ? device_id : core.GetDefaultDeviceId();
}

/// The same. Sets an error when there is none.
std::optional<uint32_t> chooseDevice(const CoreLayer& core, const Config& config, JsonMessage& answer) {
  if (!core.GetDefaultDeviceId()) {
    answer.setError(kNoDevice);
    return std::nullopt;
  }
  const auto device_id = findDevice(core, config, answer);
  if (!device_id)
    answer.setError("The recording settings were saved for a camera that isn't connected: " +
                    storedSettings(config).get("serial_number").ToString());
  return device_id;
}

/// The answer to a request for the chosen device.
template <typename Function>
auto onDevice(CoreLayer& core, Config& config, Function function) {
  return [&core, &config, function](JsonMessage& answer) {
    if (const auto device_id = chooseDevice(core, config, answer)) function(core, config, *device_id, answer);
  };
}

void isRecording(CoreLayer& core, Config& /*config*/, uint32_t device_id, JsonMessage& answer) {
  Value payload = answer.getPayload();
  payload.set("recording", core.IsRecording(device_id));
  answer.setPayload(std::move(payload));
}

void setRecordingSettings(const CoreLayer& core, Config& config, JsonMessage& answer) {
  if (!core.GetDefaultDeviceId()) return answer.setError(kNoDevice);
  Value settings = answer.getPayload();
  if (const auto device_id = requestedDevice(answer))
    settings.set("serial_number", core.GetSerialNumber(*device_id));
  config.set(settings::kRecordingSettings.key, settings);
  config.commit();
}

void startRecording(CoreLayer& core, Config& config, uint32_t device_id, JsonMessage& answer) {
  Value merged = storedSettings(config);
  for (const auto& [key, value] : answer.getOptionalPayload().value_or(Value::Hash()).getHash())
    merged[key] = value;

  const auto format = merged.getOptional<std::string>("format");
  if (!format) return answer.setError("A format (bin|bin2) must be specified");

  RecordingSettings settings;
  settings.format = *format;
  settings.file_name = merged.getOptional<std::string>("recording_filename");
  settings.calibration_path = merged.getOptional<std::string>("calibration_filepath");
  settings.frame_count = merged.getOptionalUnsigned("num_frames");
  settings.repeat = merged.getOr("repeat_recording", false);
  core.StartRecording(device_id, settings, merged.getOr("pause_tracking", false));
}

void stopRecording(CoreLayer& core, const Config& config, JsonMessage& answer) {
  const auto file_name =
      answer.getOptionalPayload().value_or(Value()).getOptional<std::string>("recording_filename");
  auto outcome = Recordings::Get().stop(findDevice(core, config, answer), file_name);
  if (!outcome && !requestedDevice(answer)) outcome = Recordings::Get().stop({}, file_name);
  if (!outcome) {
    const auto device_id = chooseDevice(core, config, answer);
    if (!device_id) return;
    const bool is_other = core.IsRecording(*device_id) && file_name;
    throw std::runtime_error("TrackingRunner is not recording" + (is_other ? " " + *file_name : ""));
  }
  const auto& [results, error] = *outcome;
  if (results.empty())
    return answer.setError(
        "No recordings were made" +
        (error.empty() ? " - please ensure you have at least one client streaming from the device you wish "
                         "to record"
                       : ": " + error));

  Value::Array recordings;
  for (const RecordingResult& result : results)
    recordings.push_back(
        Value::Hash{{"recording_path", result.path.string()}, {"num_recorded_frames", result.frames}});

  Value payload = answer.getOptionalPayload().value_or(Value());
  if (!payload.is<Value::Hash>()) payload = Value::Hash();  // nobody may miss where the recording is
  payload.set("recording_path", std::filesystem::absolute(results.front().path).string());
  payload.set("num_recorded_frames", results.front().frames);
  payload.set("recordings", std::move(recordings));
  answer.setPayload(std::move(payload));
  if (!error.empty())
    answer.setError(fmt::format("The recording has ended early: {}. {} frames were saved to {}", error,
                                results.back().frames, results.back().path.string()));
}

}  // namespace

RecordingMessageHandler::RecordingMessageHandler(CoreLayer& core, Config& config)
    : RequestHandler(
          "Recording handler",
          {{"IsRecording", onDevice(core, config, isRecording)},
           {"SetRecordingSettings", [&](JsonMessage& answer) { setRecordingSettings(core, config, answer); }},
           {"StartRecording", onDevice(core, config, startRecording)},
           {"StopRecording", [&](JsonMessage& answer) { stopRecording(core, config, answer); }}}) {}

}  // namespace vesk
