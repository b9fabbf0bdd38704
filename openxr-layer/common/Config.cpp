/*
 * Builds the configuration from three sources of rising rank: the defaults of a new Config, a JSON
 * file and environment variables. One table of names and member pointers drives both readers, with
 * std::visit choosing the overload for the member's type. Reload fills an object that nobody else
 * sees, clamps it and then swaps it into a shared slot. Callers of Current thus hold an unchanging
 * snapshot, even while another thread reloads.
 */
#include "common/Config.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <limits>
#include <nlohmann/json.hpp>
#include <optional>
#include <variant>

#include "common/Logging.h"
#include "platform/Directories.h"
#include "platform/Environment.h"

namespace Zorvalith::OpenXR {
namespace {

using vesk::platform::EnvironmentVariable;
using Member =
    std::variant<bool Config::*, float Config::*, int Config::*, std::string Config::*, XrVector3f Config::*>;

// A setting of a new type needs an alternative in Member and an overload of both Read and
// ReadEnvironment, or the visits don't compile.
struct Setting {
  const char* name;
  Member member;
};

// Derives the key and the member from one word, so they can't drift apart: SETTING(pos) becomes
// {"pos", &Config::pos}.
#define SETTING(name) \
  Setting { #name, &Config::name }
const Setting kSettings[] = {
    SETTING(log_level),
    SETTING(pos),
    SETTING(tilt_angle),
    SETTING(test_framedrops_enable),
    SETTING(test_framedrops_frequency),
    SETTING(test_framedrops_consecutive_frames),
    SETTING(hinting_auto_hint_blend_mode),
    SETTING(hand_filter_1euro_enabled),
    SETTING(hand_filter_1euro_min_cut_off),
    SETTING(hand_filter_1euro_beta),
    SETTING(hand_filter_moving_average_enabled),
    SETTING(hand_filter_moving_average_window_size),
    SETTING(hand_filter_moving_average_passes),
    SETTING(head_filter_moving_average_force_enabled),
    SETTING(head_filter_moving_average_window_size),
    SETTING(head_filter_moving_average_passes),
    SETTING(right_hand_dominant),
    SETTING(feature_hand_interaction_controller_switching),
    SETTING(feature_hand_interaction),
};
#undef SETTING

// Each takes over what the file says and returns null, or returns what the setting should have been.

const char* Read(const nlohmann::json& json, bool& value) {
  if (!json.is_boolean()) return "a boolean";
  value = json.get<bool>();
  return nullptr;
}

const char* Read(const nlohmann::json& json, float& value) {
  if (!json.is_number()) return "a number";
  value = json.get<float>();
  return nullptr;
}

const char* Read(const nlohmann::json& json, int& value) {
  // A number written with a fraction, such as 20.0, is refused even though its value is whole.
  if (!json.is_number_integer()) return "an integer";
  using Limits = std::numeric_limits<int>;
  // Clamped as a double, which represents both limits of a 32-bit int exactly: 3000000000 becomes
  // 2147483647 instead of overflowing in the cast.
  value = static_cast<int>(std::clamp<double>(json.get<double>(), Limits::min(), Limits::max()));
  return nullptr;
}

const char* Read(const nlohmann::json& json, std::string& value) {
  if (!json.is_string()) return "a string";
  value = json.get<std::string>();
  return nullptr;
}

const char* Read(const nlohmann::json& json, XrVector3f& value) {
  const auto isNumber = [](const nlohmann::json& element) { return element.is_number(); };
  // All three elements are tested before the assignment, so a bad one can't leave the vector half
  // changed.
  if (!json.is_array() || json.size() != 3 || !std::all_of(json.begin(), json.end(), isNumber))
    return "a 3 element array";
  value = {json[0].get<float>(), json[1].get<float>(), json[2].get<float>()};
  return nullptr;
}

/// The number that a variable begins with, whatever the application's locale.
template <typename Number>
std::optional<Number> NumberFromEnvironment(const std::string& setting) {
  const std::string text = EnvironmentVariable(Config::EnvironmentName(setting).c_str()).value_or("");
  // from_chars takes neither leading blanks nor a plus sign, so both are skipped here. In " +12px"
  // the start moves from 1 to 2 and the result is 12, as the rest is ignored. For blank text the
  // search finds nothing, and std::min turns that into the end.
  size_t start = std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size());
  if (start < text.size() && text[start] == '+') ++start;
  Number number;
  const auto end = text.data() + text.size();
  // Covers a missing variable, text without a number and a number out of range: all yield no
  // value, and the caller falls back.
  if (std::from_chars(text.data() + start, end, number).ec != std::errc{}) return {};
  return number;
}

void ReadEnvironment(const std::string& setting, bool& value, bool) {
  const auto variable = EnvironmentVariable(Config::EnvironmentName(setting).c_str());
  if (!variable) return;
  const std::string text = InLowerCase(*variable);
  // Only these four words, in any case, mean false. Other text, even one like "2", switches the
  // setting on.
  value = text != "0" && text != "false" && text != "off" && text != "no";
}

// Serves float and int. The other types have overloads of their own, which win over a template
// when they match equally well. The unnamed last parameter gives all overloads the same call.
template <typename Number>
void ReadEnvironment(const std::string& setting, Number& value, Number) {
  value = NumberFromEnvironment<Number>(setting).value_or(value);
}

void ReadEnvironment(const std::string& setting, std::string& value, const std::string&) {
  value = EnvironmentVariable(Config::EnvironmentName(setting).c_str()).value_or(value);
}

void ReadEnvironment(const std::string& setting, XrVector3f& value, const XrVector3f& standard) {
  const auto x = NumberFromEnvironment<float>(setting + "_x");
  const auto y = NumberFromEnvironment<float>(setting + "_y");
  const auto z = NumberFromEnvironment<float>(setting + "_z");
  // One component is enough to replace the whole vector, and missing ones come from the defaults,
  // not from the file. If the file says 1, 2, 3 and only the x variable is set, y and z return to
  // their defaults.
  if (x || y || z) value = {x.value_or(standard.x), y.value_or(standard.y), z.value_or(standard.z)};
}

// Applied after both sources, so neither can get round the limits: a window of 0 becomes 1 and one
// of 5000 becomes 1000. Zero passes are allowed.
void Clamp(Config& config) {
  for (int* window :
       {&config.hand_filter_moving_average_window_size, &config.head_filter_moving_average_window_size})
    *window = std::clamp(*window, 1, 1000);
  for (int* passes : {&config.hand_filter_moving_average_passes, &config.head_filter_moving_average_passes})
    *passes = std::clamp(*passes, 0, 100);
}

/// Never destroyed: the application may still call the layer while the process ends.
std::shared_ptr<const Config>& Slot() {
  // Starts with the defaults, so Current never returns null, even before the first Reload.
  static auto& slot = *new std::shared_ptr<const Config>(std::make_shared<Config>());
  return slot;
}

}  // namespace

// The caller shares ownership: an older configuration lives on until its last holder lets go.
std::shared_ptr<const Config> Config::Current() { return std::atomic_load(&Slot()); }

// Changes ASCII letters only, so the result doesn't depend on the locale.
std::string InLowerCase(std::string text) {
  for (char& character : text)
    if (character >= 'A' && character <= 'Z') character += 'a' - 'A';
  return text;
}

void Config::Reload() {
  // Starts from the defaults and not from the current values, so a setting that was removed from
  // the file loses its effect.
  auto config = std::make_shared<Config>();
  config->LoadFromJsonFile(std::filesystem::path(vesk::platform::ProgramDataDirectory()) /
                           "Zorvalith/OpenXR/api_layer_config.json");
  config->LoadFromEnvironment();
  Clamp(*config);
  std::atomic_store(&Slot(), std::shared_ptr<const Config>(std::move(config)));
  LAYER_LOG_INFO("Loaded configuration variables.");
}

// Turns "tilt_angle" into "ZORVALITH_OPENXR_TILT_ANGLE". The parts of a vector add their suffix
// beforehand, as in "pos_x".
std::string Config::EnvironmentName(std::string setting) {
  for (char& character : setting)
    if (character >= 'a' && character <= 'z') character -= 'a' - 'A';
  return "ZORVALITH_OPENXR_" + setting;
}

void Config::LoadFromJsonFile(const std::filesystem::path& path) {
  nlohmann::json json;
  try {
    if (!std::filesystem::exists(path)) {
      LAYER_LOG_INFO("API layer configuration file does not exist, skipping");
      return;
    }
    std::ifstream file;
    // Makes a failed opening throw, so that it reaches the same handler as a syntax error. It is
    // switched off again before parsing, as the parser throws its own errors.
    file.exceptions(std::ios::failbit | std::ios::badbit);
    file.open(path);
    file.exceptions(std::ios::goodbit);
    json = nlohmann::json::parse(file);
  } catch (const std::exception& error) {
    LAYER_LOG_ERROR("Failed to read JSON configuration: {}", error.what());
    LAYER_LOG_WARN("JSON configuration will be skipped");
    return;
  }

  for (const Setting& setting : kSettings) {
    // If the file's top level isn't an object, every setting counts as absent and keeps its value.
    const auto found = json.is_object() ? json.find(setting.name) : json.end();
    if (found == json.end()) continue;
    const char* expected =
        std::visit([&](auto member) { return Read(*found, this->*member); }, setting.member);
    // A value of the wrong type costs only its own setting; the loop goes on with the next.
    if (expected) LAYER_LOG_WARN("Skipping config variable \"{}\" as it's not {}", setting.name, expected);
  }
}

void Config::LoadFromEnvironment() {
  const Config standard;
  for (const Setting& setting : kSettings)
    std::visit([&](auto member) { ReadEnvironment(setting.name, this->*member, standard.*member); },
               setting.member);
}

}  // namespace Zorvalith::OpenXR
