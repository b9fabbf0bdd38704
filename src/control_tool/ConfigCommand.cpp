/*
 * Shows or changes one setting of the service per call. Each setting has a function that goes by
 * the presence of its option: without one it asks the service and prints the answer, otherwise it
 * turns the option into a value and sends that. Orientation and mask belong to a device, so the
 * connected devices are fetched first, and are either asked in turn or narrowed down to the one to
 * change; image streaming and pausing belong to the whole service. Input is parsed before the
 * changing request goes out, so a text that is refused changes nothing.
 */
#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <exception>
#include <iostream>
#include <stdexcept>
#include <utility>

#include "DataStructures/CameraOrientation.h"
#include "control_tool/Commands.h"
#include "control_tool/Requests.h"

namespace vesk {
namespace {

/// The device whose setting shall change: the only one, or the one with the given serial number.
int32_t ChooseDevice(const ConnectedDevices& devices, const std::optional<std::string>& serial,
                     const char* setting) {
  if (devices.empty())
    throw std::runtime_error(fmt::format("Cannot set {}: no devices connected to the service", setting));
  // A lone device is taken whatever serial number was given. A caller that wants a mismatch
  // refused has to compare it first, as the mask command does.
  if (devices.size() == 1) return devices.begin()->first;

  std::string list = "Available devices:\n";
  for (const auto& [id, known] : devices) {
    // A device whose serial number is empty can't be picked here, not even with an empty argument.
    if (serial && known == *serial && !known.empty()) return id;
    list += fmt::format("Device: {}\n", known);
  }
  if (!serial) throw std::runtime_error("Please specify which device\n" + list);
  throw std::runtime_error(fmt::format(
      "Error: Cannot set {} for device \"{}\" which is not currently connected\n{}", setting, *serial, list));
}

/// Asks about each device and prints the answers, as `describe` makes a text of them. Whatever is wrong with
/// one answer, the others follow before it is thrown.
template <typename Describe>
void PrintForEach(const ConnectedDevices& devices, ControlClient& client, const char* request,
                  Describe describe) {
  std::exception_ptr failure;
  for (const auto& [id, serial] : devices) {
    try {
      const Value answer = Demand(client, request, Value::Hash{{"device_id", id}}).getPayload();
      const Value answered_id = answer.get("device_id");  // another one when that one's answer came late
      const auto device = devices.find(answered_id.as<int32_t>());
      // An answer for a device that isn't in the list prints nothing, since there is no serial
      // number to print it under.
      if (!answered_id.is<int32_t>() || device == devices.end()) continue;
      const std::string description = describe(answer);
      std::cout << "Device: " << device->second << " - " << description << '\n';
    } catch (const std::exception&) {
      // Each failure replaces the one before, so with several the last is thrown.
      failure = std::current_exception();
    }
  }
  if (failure) std::rethrow_exception(failure);
}

// The text goes through the enum and back, so the tool prints its own spelling. If the conversion
// throws, `PrintForEach` keeps the error and goes on with the next device.
std::string DescribeOrientation(const Value& answer) {
  const auto text = answer.getOr<std::string>("camera_orientation", "");
  return "Orientation: " + CameraOrientationToString(CameraOrientationFromString(text));
}

// Puts the user's own text and a hint at the help in place of the converter's error.
CameraOrientation ReadOrientation(const std::string& text) {
  try {
    return CameraOrientationFromString(text);
  } catch (const std::exception&) {
    throw std::runtime_error(fmt::format(
        "Could not construct a camera orientation from {}, pass --help for more information.", text));
  }
}

void RunOrientationCommand(const ConfigOptions& options) {
  ControlClient client;
  const ConnectedDevices devices = GetConnectedDevices(client);
  if (!options.orientation) return PrintForEach(devices, client, "GetCameraOrientation", DescribeOrientation);

  const CameraOrientation orientation = ReadOrientation(*options.orientation);
  const int32_t id = ChooseDevice(devices, options.device, "orientation");
  // The id goes out as a number when one device is connected and as text when there are several: 7
  // against "7".
  Demand(client, "SetCameraOrientation",
         Value::Hash{{"device_id", devices.size() == 1 ? Value(id) : Value(std::to_string(id))},
                     {"camera_orientation", CameraOrientationToString(orientation)}});
}

std::string DescribeMask(const Value& answer) {
  const auto fraction = [&](const char* side) { return answer.getOr<float>(side, 0); };
  return fmt::format("Mask Config: {}, {}, {}, {}, grey level: {}", fraction("lower"), fraction("upper"),
                     fraction("left"), fraction("right"), answer.getOr<int32_t>("grey_level", 0));
}

Value::Hash ReadMask(const std::vector<float>& values) {
  // Without a fifth value the grey level is 0. The four fractions are checked for being finite,
  // not for their range.
  if (values.size() != 4 && values.size() != 5)
    throw std::runtime_error(fmt::format(
        "Incorrect number of inputs. Expected: 4 or 5, actual: {}. Pass --help for more information",
        values.size()));
  if (!std::all_of(values.begin(), values.end(), [](float value) { return std::isfinite(value); }))
    throw std::runtime_error("The mask takes numbers only. Pass --help for more information");
  // Clamped while still a float, because converting one that doesn't fit an int32_t is undefined.
  // 300 becomes 255, -5 becomes 0, and 127.9 loses its fraction in the cast and becomes 127.
  const float grey_level = values.size() == 5 ? std::fmin(std::fmax(values[4], 0.F), 255.F) : 0;
  return {{"lower", values[0]},
          {"upper", values[1]},
          {"left", values[2]},
          {"right", values[3]},
          {"grey_level", static_cast<int32_t>(grey_level)}};
}

void RunImageMaskingCommand(const ConfigOptions& options) {
  ControlClient client;
  const ConnectedDevices devices = GetConnectedDevices(client);
  if (options.mask.empty()) return PrintForEach(devices, client, "GetImageMask", DescribeMask);

  Value::Hash request = ReadMask(options.mask);
  // `ChooseDevice` would take the only device without a look at the serial number, and the mask
  // would land on a camera that the user didn't name. With several devices it does the comparison
  // itself.
  if (devices.size() == 1 && options.device && *options.device != devices.begin()->second)
    throw std::runtime_error(
        fmt::format("Error: Cannot set image mask for device \"{}\" which is not currently connected\n"
                    "Available device: {}\n",
                    *options.device, devices.begin()->second));
  request["device_id"] = ChooseDevice(devices, options.device, "image mask");
  Demand(client, "SetImageMask", std::move(request));
}

// The comparison is exact, so "On" or " on" is refused like any unknown word.
bool ParseOnOff(const std::string& text) {
  if (text == "on" || text == "true" || text == "1") return true;
  if (text == "off" || text == "false" || text == "0") return false;
  throw std::runtime_error(fmt::format(
      "Cannot parse {}, please consult veskctl config images-streaming --help for more information.", text));
}

// True stands for paused, because the result is sent as it is as the payload of "SetPause".
bool ParsePauseResume(const std::string& text) {
  if (text == "pause") return true;
  if (text == "resume") return false;
  throw std::runtime_error(fmt::format(
      "Cannot parse {}, please consult veskctl config tracking --help for more information.", text));
}

/// Asks for a setting of the service that is true or false.
void PrintSetting(ControlClient& client, const char* request, const char* if_true, const char* if_false) {
  // The payload is the bare boolean here, not an object with a member. Anything else is reported
  // on the spot, and `ReportedFailure` keeps that from looking like a new error to the caller.
  const Value setting = Demand(client, request).getPayload();
  if (!setting.is<bool>()) {
    std::cout << "Diagnostic Message: `" << request << "` received but payload corrupt.";
    throw ReportedFailure();
  }
  std::cout << (setting.as<bool>() ? if_true : if_false) << '\n';
}

void RunImagesStreamingCommand(const ConfigOptions& options) {
  ControlClient client;
  if (options.images_streaming)
    Demand(client, "SetAllowImages", ParseOnOff(*options.images_streaming));
  else
    PrintSetting(client, "GetAllowImages", "Image streaming to clients is enabled",
                 "Image streaming to clients is disabled");
}

void RunTrackingCommand(const ConfigOptions& options) {
  ControlClient client;
  if (options.tracking)
    Demand(client, "SetPause", ParsePauseResume(*options.tracking));
  else
    PrintSetting(client, "GetPause", "Tracking service is paused", "Tracking service is running");
}

}  // namespace

void RunConfigCommand(const ConfigOptions& options) {
  // There is no default case, so compilers that check switches over enums can point out an action
  // that was added without a branch here.
  switch (options.action) {
    case ConfigAction::None:
      return;
    case ConfigAction::Orientation:
      return RunOrientationCommand(options);
    case ConfigAction::ImagesStreaming:
      return RunImagesStreamingCommand(options);
    case ConfigAction::Tracking:
      return RunTrackingCommand(options);
    case ConfigAction::ImageMasking:
      return RunImageMaskingCommand(options);
  }
}

}  // namespace vesk
