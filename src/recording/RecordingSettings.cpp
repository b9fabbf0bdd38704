#include "recording/RecordingSettings.h"

#include <fmt/chrono.h>

#include <cerrno>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <iterator>
#include <set>
#include <stdexcept>

#include "platform/ReplaceFile.h"
#include "resource_manager/ResourceManager.h"

namespace qm {
namespace {

using std::filesystem::path;

/// The file that a client means. `extensions` are those that an absolute name may have.
path resolve(const path& name, const std::set<std::string>& extensions) {
  if (name.native().find('\0') != std::string::npos)  // the system would take what stands before it
    throw std::invalid_argument("No file can have this name: " + name.string());
  if (name.is_absolute() && extensions.count(name.extension()) == 0)
    throw std::invalid_argument("Recordings can't be written to " + name.string());
  if (name.is_relative() && *name.lexically_normal().begin() == "..")
    throw std::invalid_argument(name.string() + " is outside the user accessible directory");
  return vesk::ResourceManager::UserAccessiblePath() / name;
}

/// False when the file exists. Any other obstacle will show when the file is opened.
bool reserve(const path& file) {
  std::FILE* created = std::fopen(file.c_str(), "wbx");
  if (created) std::fclose(created);
  return created || errno != EEXIST;
}

bool ends_with(const std::string& text, const std::string& end) {
  return text.size() >= end.size() && text.compare(text.size() - end.size(), end.size(), end) == 0;
}

bool holds(const path& file, const std::string& text) {
  std::ifstream stream(file, std::ios::binary);
  return stream && std::string(std::istreambuf_iterator<char>(stream), {}) == text;
}

}  // namespace

path ReserveRecordingFile(const vesk::RecordingSettings& settings) {
  if (settings.format.find('/') != std::string::npos)
    throw std::invalid_argument("No recording format: " + settings.format);

  const path file = resolve(settings.file_name.value_or("recording." + settings.format), {".bin", ".bin2"});
  if (settings.file_name && !settings.repeat) {
    if (reserve(file)) return file;
    if (std::set<path>{".bin", ".bin2", ".mp4"}.count(file.extension()) == 0)
      throw std::runtime_error(file.string() + " exists and is no recording");
    // Another recorder may still be writing it: it keeps its own file, without the name.
    std::filesystem::remove(file);
    reserve(file);
    return file;
  }

  const std::string time = fmt::format("{:%Y%m%d%H%M%S}", fmt::localtime(std::time(nullptr)));
  const auto named = [&](const std::string& prefix) {
    return file.parent_path() / (prefix + "_" + file.filename().string());
  };
  path candidate = named(time);
  for (int number = 2; !reserve(candidate); ++number) candidate = named(time + "_" + std::to_string(number));
  return candidate;
}

void WriteCalibrationFile(const vesk::RecordingSettings& settings, const path& recording,
                          const std::string& calibration) {
  const path file = settings.calibration_path ? resolve(*settings.calibration_path, {".json"})
                                              : path(recording.string() + "_calibration.json");
  if (holds(file, calibration)) return;
  if (std::filesystem::exists(file) && !ends_with(file.string(), "_calibration.json"))
    throw std::runtime_error(file.string() + " exists and is no calibration of a recording");
  try {
    vesk::platform::ReplaceFile(file, calibration);
  } catch (const std::exception&) {
    throw std::runtime_error("Cannot write calibration to: \"" + file.string() + "\"");
  }
}

}  // namespace qm
