#include "recording/RecordingSettings.h"

#include <fmt/chrono.h>

#include <ctime>
#include <set>
#include <stdexcept>
#include <system_error>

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

std::unique_ptr<ClientFile> create_with_time(const path& file) {
  const std::string time = fmt::format("{:%Y%m%d%H%M%S}", fmt::localtime(std::time(nullptr)));
  for (int number = 1;; ++number) {
    const std::string prefix = number == 1 ? time : time + "_" + std::to_string(number);
    const path candidate = file.parent_path() / (prefix + "_" + file.filename().string());
    const auto is_taken = [&] { return exists(std::filesystem::symlink_status(candidate)); };
    if (is_taken()) continue;
    try {
      auto created = std::make_unique<ClientFile>(candidate);
      if (!is_taken()) return created;  // asked again, now that no other recording can take the name
    } catch (const ClientFile::InUse&) {
    }
  }
}

}  // namespace

std::unique_ptr<ClientFile> CreateRecordingFile(const vesk::RecordingSettings& settings) {
  if (settings.format.find('/') != std::string::npos)
    throw std::invalid_argument("No recording format: " + settings.format);
  const path file =
      resolve(settings.file_name.value_or("recording." + settings.format), {".bin", ".bin2", ".mp4"});
  try {
    if (settings.file_name && !settings.repeat) return std::make_unique<ClientFile>(file);
    return create_with_time(file);
  } catch (const std::system_error& error) {
    const char* refusal =
        settings.format == "bin" ? "Cannot write frame to: " : "Cannot open recording file: ";
    throw std::runtime_error(refusal + file.string() + ": " + error.code().message());
  }
}

std::unique_ptr<ClientFile> CreateCalibrationFile(const vesk::RecordingSettings& settings,
                                                  const path& recording, const std::string& calibration) {
  const path file = settings.calibration_path ? resolve(*settings.calibration_path, {".json"})
                                              : path(recording.string() + "_calibration.json");
  try {
    return std::make_unique<ClientFile>(file, calibration);
  } catch (const std::system_error& error) {
    throw std::runtime_error("Cannot write calibration to: \"" + file.string() +
                             "\": " + error.code().message());
  }
}

}  // namespace qm
