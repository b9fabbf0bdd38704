/*
 * Builds the settings of a category from the defaults, then the config file, then the environment,
 * where a later source overwrites an earlier one. Both sources settle the level first and then
 * choose between daily files, for which the size limits are skipped, and files rotated by size.
 * `read_settings` catches what is thrown on the way and returns the values set up to then.
 */
#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "log/Log.h"
#include "log/Setup.h"
#include "platform/Environment.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace zorvalith::log {
namespace {

using vesk::platform::EnvironmentVariable;

constexpr char kLogLevel[] = "OSTREL_LOG_LEVEL";
constexpr uint64_t kMostLogDays = 30;

/// Any name that is not in the list turns the category off. Said once, for every category reads the settings.
Level level_from_name(std::string_view name) {
  constexpr std::pair<std::string_view, Level> kNames[] = {
      {"trace", Level::trace},     {"debug", Level::debug},       {"info", Level::info},
      {"warning", Level::warning}, {"warn", Level::warning},      {"error", Level::error},
      {"err", Level::error},       {"critical", Level::critical}, {"off", Level::off},
  };
  for (const auto& [known, level] : kNames) {
    if (name == known) return level;
  }
  // The initialiser of a static runs once, even with several threads, so later unknown names are
  // passed over silently.
  [[maybe_unused]] static const int told = std::fprintf(
      stderr,
      "Nothing is logged: there is no log level \"%.*s\", only trace, debug, info, warning, error, "
      "critical and off\n",
      static_cast<int>(name.size()), name.data());
  return Level::off;
}

void read_config_settings(Settings& settings) {
  const vesk::Value config = vesk::ReadJsonFile(vesk::ResourceManager::OpenConfigFile());
  const auto level = config.getOptional<std::string>("log_level");
  // The environment's level would win anyway; skipping this one keeps an unknown name in the
  // config from using up the single message of `level_from_name`.
  if (level && !EnvironmentVariable(kLogLevel)) settings.level = level_from_name(*level);
  // The smaller value is taken while both are unsigned, so a huge number can't turn negative: 90
  // becomes 30.
  settings.log_days = std::min(config.getOr<uint64_t>("log_days", 0), kMostLogDays);
  if (settings.log_days != 0) {
    const auto hour = config.getOptional<uint64_t>("log_days_rotation_hour");
    if (hour && *hour <= 23) settings.log_days_rotation_hour = *hour;
    return;
  }
  config.get("max_log_size", settings.max_log_size);
  config.get("max_log_files", settings.max_log_files);
  config.get("rotate_on_open", settings.rotate_on_open);
}

void read_env_settings(Settings& settings) {
  if (const auto level = EnvironmentVariable(kLogLevel)) settings.level = level_from_name(*level);

  if (const auto days = EnvironmentVariable("OSTREL_LOG_DAYS")) {
    settings.log_days = std::stoi(*days);
    if (settings.log_days != 0) {
      const auto text = EnvironmentVariable("OSTREL_LOG_DAYS_ROTATION_HOUR");
      // Without the variable, -1 fails the range test below and the hour from before stays.
      const int hour = text ? std::stoi(*text) : -1;
      if (hour >= 0 && hour <= 23) settings.log_days_rotation_hour = hour;
      return;
    }
  }
  if (const auto size = EnvironmentVariable("OSTREL_MAX_LOG_SIZE")) settings.max_log_size = std::stoi(*size);
  if (const auto files = EnvironmentVariable("OSTREL_MAX_LOG_FILES")) {
    settings.max_log_files = std::stoi(*files);
    // Asking for a number of rotated files also ends a daily log that the config asked for.
    if (settings.max_log_files != 0) settings.log_days = 0;
  }
  const auto rotate = EnvironmentVariable("OSTREL_ROTATE_LOGS_ON_OPEN");
  // Other text, or none, leaves the value as it is.
  if (rotate == "true") settings.rotate_on_open = true;
  if (rotate == "false") settings.rotate_on_open = false;
}

}  // namespace

Settings read_settings() {
  Settings settings;
  try {
    read_config_settings(settings);
    read_env_settings(settings);
  } catch (const std::exception&) {  // a number that can't be read ends the reading; what was read stays
  }
  return settings;
}

}  // namespace zorvalith::log
