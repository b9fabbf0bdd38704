/*
 * Turns what an application says about itself into a JSON text for the tracking service. An engine
 * is recognised by how its name begins, and its packed version number is then unpacked by that
 * engine's own scheme. The raw name and number are reported beside the readable ones, so an
 * unknown engine still shows up, only without the readable pair.
 */
#include "hand-tracking/ConnectionMetadata.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <nlohmann/json.hpp>
#include <string_view>

namespace Zorvalith::OpenXR {
namespace {

constexpr const char* kLayerVersion = "1.7.1+eabe9d3c.CI1374926";

struct Engine {
  std::string name;
  std::string version;
};

bool StartsWith(std::string_view text, std::string_view start) {
  return text.substr(0, start.size()) == start;
}

/// Year (8 bits), minor (4), patch (8), kind of release (4) and its number (8).
std::string UnityVersion(uint32_t version) {
  const uint32_t top = version >> 24;
  // A top byte of 0 to 4 means 2019 to 2023 and 141 means 6000. Others count in thousands, so that
  // 5 gives 6000 and 6 gives 7000.
  const uint32_t year = top <= 4 ? 2019 + top : top == 141 ? 6000 : (top + 1) * 1000;
  const uint32_t kind = (version >> 8) & 0xF;
  static constexpr const char* kKinds[] = {"x", "a", "b", "rc", "f"};
  // 0x0330A405 gives "2022.3.10f5": year byte 3, minor 3, patch 0x0A, kind 4 and number 5. A kind
  // beyond the table is written as "x".
  return fmt::format("{}.{}.{}{}{}", year, (version >> 20) & 0xF, (version >> 12) & 0xFF,
                     kind < std::size(kKinds) ? kKinds[kind] : "x", version & 0xFF);
}

/// The major version stands in the name, "UnrealEngine5.3", and only there.
std::string UnrealVersion(std::string_view numbers, uint32_t version) {
  const auto isDigit = [](char character) { return character >= '0' && character <= '9'; };
  const size_t dot = numbers.find('.');
  // Without a dot, min picks the last index and the part after it is empty. For empty text, size()
  // - 1 wraps round to npos and the + 1 brings it back to 0, so substr stays in range.
  const auto minor = numbers.substr(std::min(dot, numbers.size() - 1) + 1);
  int major = 0;
  if (dot != std::string_view::npos && !minor.empty() && std::all_of(minor.begin(), minor.end(), isDigit) &&
      std::all_of(numbers.begin(), numbers.begin() + dot, isDigit))
    std::from_chars(numbers.data(), numbers.data() + dot, major);
  // "5.3" with 0x00030002 gives "5.3.2". A name without digits on both sides of its first dot
  // leaves the major version at 0.
  return fmt::format("{}.{}.{}", major, version >> 16, version & 0xFFFF);
}

Engine DetectEngine(std::string_view name, uint32_t version) {
  constexpr std::string_view kUnreal = "UnrealEngine";
  if (StartsWith(name, "Unity")) return {"Unity", UnityVersion(version)};
  if (StartsWith(name, kUnreal)) return {"Unreal", UnrealVersion(name.substr(kUnreal.size()), version)};
  // Godot packs in decimal: 40201 gives "4.2.1".
  if (StartsWith(name, "Godot Game Engine"))
    return {"Godot", fmt::format("{}.{}.{}", version / 10000, version % 10000 / 100, version % 100)};
  return {};
}

template <size_t size>
std::string Text(const char (&characters)[size]) {
  // Stops at the end of the array when there is no null, so a field filled to the brim is read
  // whole and not beyond.
  return {characters, std::find(characters, characters + size, '\0')};
}

}  // namespace

std::string BuildConnectionMetadata(const XrApplicationInfo& application) {
  const std::string engineName = Text(application.engineName);
  const XrVersion api = application.apiVersion;

  nlohmann::json telemetry = {
      {"app_title", Text(application.applicationName)},
      {"oxr_app_version", application.applicationVersion},
      {"oxr_api_layer_version", kLayerVersion},
      {"oxr_api_version",
       fmt::format("{}.{}.{}", XR_VERSION_MAJOR(api), XR_VERSION_MINOR(api), XR_VERSION_PATCH(api))},
  };
  if (!engineName.empty()) telemetry["oxr_engine_name"] = engineName;
  if (application.engineVersion != 0) telemetry["oxr_engine_version"] = application.engineVersion;
  const Engine engine = DetectEngine(engineName, application.engineVersion);
  if (!engine.name.empty()) {
    telemetry["engine_name"] = engine.name;
    telemetry["engine_version"] = engine.version;
  }

  // Names that aren't UTF-8 get replacement characters.
  using Json = nlohmann::json;
  // The default handler would throw on such a name. An indent of -1 keeps the text on one line.
  return Json{{"telemetry", telemetry}}.dump(-1, ' ', false, Json::error_handler_t::replace);
}

}  // namespace Zorvalith::OpenXR
