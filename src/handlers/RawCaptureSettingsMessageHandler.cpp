#include "handlers/RawCaptureSettingsMessageHandler.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <sstream>

#include "handlers/NumberFromText.h"
#include "log/Log.h"
#include "utility/Json.h"

namespace vesk {
namespace {

using DeviceId = std::optional<uint32_t>;

std::string getGain(const CoreLayer& core, DeviceId device_id) {
  const auto gain = device_id ? core.GetGain(*device_id) : std::nullopt;
  return gain ? fmt::format("Gain={}", *gain) : "Could not get gain.";
}

std::string setGain(CoreLayer& core, uint32_t device_id, double gain) {
  return core.SetGain(device_id, gain) ? fmt::format("Gain set to {}", gain) : "Failed to set gain";
}

std::string getExposure(const CoreLayer& core, DeviceId device_id) {
  const auto exposure = device_id ? core.GetExposure(*device_id) : std::nullopt;
  return exposure ? fmt::format("Exposure={}", *exposure) : "Could not get exposure";
}

std::string setExposure(CoreLayer& core, uint32_t device_id, const std::function<uint64_t()>& read) {
  try {
    const uint64_t exposure = read();
    return core.SetExposure(device_id, exposure, false) ? fmt::format("Exposure set to {} ns", exposure)
                                                        : "Failed to set exposure.";
  } catch (const std::exception& error) {
    return fmt::format("Failed to set exposure: {}", error.what());
  }
}

std::string getPulseWidth(const CoreLayer& core, DeviceId device_id) {
  if (!device_id) return "Failed to get Pulse Width.";
  const auto width = core.GetLedPulseWidth(*device_id);
  return width ? fmt::format("LedPulseWidth={}", *width)
               : "Could not get LED pulse width - - may have failed / may not be available for this device.";
}

constexpr char kPulseWidthNotSet[] =
    "Could not set LED pulse width - may have failed / may not be available for this device.";

std::string setPulseWidth(CoreLayer& core, uint32_t device_id, uint64_t width) {
  return core.SetLedPulseWidth(device_id, width) ? fmt::format("LED Pulse width set to {} ns", width)
                                                 : kPulseWidthNotSet;
}

Value readJson(std::string_view text) {
  std::istringstream stream{std::string(text)};
  return ReadValue(stream);
}

/// One form of a command: a keyword, one character, usually a colon, and an argument.
struct Form {
  std::string_view prefix;
  bool once;  ///< the prefix must not come again in the text
  std::string (*answer)(CoreLayer& core, std::string_view argument);
};

/// The first form that fits counts.
constexpr Form kForms[] = {
    {"GetGain:", false,
     [](CoreLayer& core, std::string_view device_id) { return getGain(core, UnsignedFromText(device_id)); }},
    {"GetGain", false,
     [](CoreLayer& core, std::string_view) { return getGain(core, core.GetDefaultDeviceId()); }},
    {"SetGain:{", false,
     [](CoreLayer& core, std::string_view json) {
       const Value request = readJson(json);
       return setGain(core, request.getOr<uint32_t>("device_id", 0), request.getOr<double>("gain", 0));
     }},
    {"SetGain", false,
     [](CoreLayer& core, std::string_view gain) {
       const DeviceId device_id = core.GetDefaultDeviceId();
       return device_id ? setGain(core, *device_id, DoubleFromText(gain)) : "Failed to set gain";
     }},
    {"GetExposure:", false,
     [](CoreLayer& core, std::string_view device_id) {
       return getExposure(core, UnsignedFromText(device_id));
     }},
    {"GetExposure", false,
     [](CoreLayer& core, std::string_view) { return getExposure(core, core.GetDefaultDeviceId()); }},
    {"SetExposure:{", true,
     [](CoreLayer& core, std::string_view json) {
       const Value request = readJson(json);
       return setExposure(core, request.getOr<uint32_t>("device_id", 0),
                          [&] { return request.getOr<uint64_t>("exposure", 0); });
     }},
    {"SetExposure", true,
     [](CoreLayer& core, std::string_view exposure) {
       const DeviceId device_id = core.GetDefaultDeviceId();
       return device_id ? setExposure(core, *device_id, [&] { return LongUnsignedFromText(exposure); })
                        : "Failed to set exposure";
     }},
    {"SetPulseWidth:{", true,
     [](CoreLayer& core, std::string_view json) {
       const Value request = readJson(json);
       return setPulseWidth(core, request.getOr<uint32_t>("device_id", 0),
                            request.getOr<uint64_t>("width", 0));
     }},
    {"SetPulseWidth:", false,
     [](CoreLayer& core, std::string_view width) {
       const DeviceId device_id = core.GetDefaultDeviceId();
       return device_id ? setPulseWidth(core, *device_id, LongUnsignedFromText(width)) : kPulseWidthNotSet;
     }},
    {"GetPulseWidth:", false,
     [](CoreLayer& core, std::string_view device_id) {
       return getPulseWidth(core, UnsignedFromText(device_id));
     }},
    {"GetPulseWidth", false,
     [](CoreLayer& core, std::string_view) { return getPulseWidth(core, core.GetDefaultDeviceId()); }},
};

}  // namespace

std::optional<std::string> RawCaptureSettingsMessageHandler::HandleMessage(const std::string& text) {
  VESK_LOG_DEBUG(console, "Settings handler received {}", text);
  const auto form = std::find_if(std::begin(kForms), std::end(kForms), [&](const Form& form) {
    return (form.once ? text.rfind(form.prefix) : text.rfind(form.prefix, 0)) == 0;
  });
  if (form == std::end(kForms)) return std::nullopt;

  const size_t keyword = std::min(form->prefix.find(':'), form->prefix.size());
  return form->answer(core_, std::string_view(text).substr(std::min(keyword + 1, text.size())));
}

}  // namespace vesk
