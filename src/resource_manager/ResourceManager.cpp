#include "resource_manager/ResourceManager.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <set>
#include <stdexcept>

#include "platform/Directories.h"
#include "platform/Environment.h"
#include "platform/Module.h"
#include "platform/RegularFile.h"
#include "platform/ReplaceFile.h"
#include "streams/DecompressionStream.h"
#include "streams/StreamAdapter.h"

namespace vesk {
namespace {

constexpr const char* kHandTrackerConfig = "/hand_tracker_config.json";

struct UserDirectory {
  std::mutex mutex;
  std::filesystem::path path;  ///< empty until it has been asked for or chosen
};

UserDirectory& TheUserDirectory() {
  static auto& directory = *new UserDirectory;  // never destroyed: threads may ask while the process ends
  return directory;
}

/// That somebody has chosen, if it isn't empty.
std::string ChosenDirectory() { return platform::EnvironmentVariable("OSTREL_CONFIG_DIR").value_or(""); }

/// Where the service in the background keeps its settings.
std::string ServiceDirectory() {
  const std::string chosen = ChosenDirectory();
  return chosen.empty() ? ResourceManager::MakerDataDirectory() + "/HandTracker" : chosen;
}

std::string FindUserDirectory() {
  const bool is_chosen = !ChosenDirectory().empty();
  return is_chosen || platform::IsService() ? ServiceDirectory() : ResourceManager::ExecutableDirectory();
}

template <typename Codec>
std::unique_ptr<std::istream> Decompress(std::unique_ptr<std::istream> file) {
  return MakeStandardStream(
      std::make_unique<DecompressionStream<Codec>>(std::make_unique<InputStreamAdapter>(std::move(file))));
}

bool EnsureDirectory(const std::filesystem::path& path) {
  std::error_code ignored;
  std::filesystem::create_directories(path, ignored);
  return std::filesystem::is_directory(path, ignored);
}

}  // namespace

std::unique_ptr<std::istream> ResourceManager::OpenStream(const std::string& name,
                                                          ResourceLocation location) const {
  const std::filesystem::path path =
      location == ResourceLocation::Root ? name : Directory(location) + "/" + name;
  auto file = std::make_unique<std::ifstream>(platform::OpenRegularFile(path));
  const bool isZstd = path.extension() == ".zst";
  if (!file->good() || (isZstd && file->peek() == EOF))
    throw std::runtime_error("Failed to load file: " + path.string());
  if (isZstd) return Decompress<Zstd>(std::move(file));
  if (path.extension() == ".bz2") return Decompress<BZip2>(std::move(file));
  return file;
}

bool ResourceManager::Exists(const std::string& name, ResourceLocation location) const {
  std::error_code closed;  // a file in a folder that can't be entered counts as missing
  return std::filesystem::exists(ResolvePath(name, location), closed);
}

std::vector<std::string> ResourceManager::ListFiles(const std::string& subdirectory,
                                                    const std::string& extension,
                                                    ResourceLocation location) const {
  const std::filesystem::path directory = Directory(location);
  if (directory.empty()) throw std::invalid_argument("Only the files of a known directory can be listed");
  if (std::filesystem::path(subdirectory).is_absolute()) {
    throw std::invalid_argument("Not a subdirectory: " + subdirectory);
  }

  std::vector<std::string> names;
  std::error_code error;
  std::filesystem::directory_iterator entry(directory / subdirectory, error);
  for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
    const std::string name = entry->path().filename();
    if (extension.empty() || HasExtension(name, extension)) names.push_back(name);
  }
  std::sort(names.begin(), names.end());
  return names;
}

std::string ResourceManager::Directory(ResourceLocation location) const {
  switch (location) {
    case ResourceLocation::System:
      return resourceDirectory_;
    case ResourceLocation::User:
      return UserAccessibleDirectory();
    case ResourceLocation::DataBundle:
      return DataBundleDirectory();
    case ResourceLocation::Firmware:
      return DataBundleDirectory() + "/firmware";
    case ResourceLocation::Root:
      return "";
  }
  throw std::invalid_argument("Unknown resource location");
}

std::string ResourceManager::ResolvePath(const std::string& name, ResourceLocation location) const {
  return std::filesystem::path(Directory(location)) / name;  // the root has no directory
}

std::string ResourceManager::TempDirectory() const { return platform::TempDirectory(); }

const IResourceManager& ResourceManager::Get() {
  static const auto& manager = *new ResourceManager(ExecutableDirectory());
  return manager;
}

std::string ResourceManager::UserAccessibleDirectory() {
  auto& [mutex, path] = TheUserDirectory();
  const std::lock_guard lock(mutex);
  if (path.empty()) path = FindUserDirectory();
  return path;
}

void ResourceManager::SetUserAccessibleDirectory(const std::filesystem::path& directory) {
  auto& [mutex, path] = TheUserDirectory();
  const std::lock_guard lock(mutex);
  if (!path.empty()) throw std::runtime_error("Attempt to set the user accessible dir after it's been read");
  path = directory;
}

std::string ResourceManager::ExecutableDirectory() {
  const std::string& file = platform::ModuleFilePath();
  return file.substr(0, file.find_last_of('/'));
}

std::string ResourceManager::DataBundleDirectory() {
  const auto directory = platform::EnvironmentVariable("OSTREL_QDAT_DIR");
  return directory ? *directory : ExecutableDirectory();
}

std::string ResourceManager::MakerDataDirectory() { return platform::ProgramDataDirectory() + "/Zorvalith"; }
std::string ResourceManager::CrashDumpDirectory() { return UserAccessibleDirectory() + "/crashes"; }

bool ResourceManager::HasExtension(std::string_view name, std::string_view extension) {
  if (name.size() <= extension.size() + 1) return false;
  name.remove_prefix(name.size() - extension.size() - 1);
  return name.front() == '.' && name.substr(1) == extension;
}

bool ResourceManager::CreateUserAccessibleDirectory() { return EnsureDirectory(UserAccessibleDirectory()); }
bool ResourceManager::CreateCrashDumpDirectory() { return EnsureDirectory(CrashDumpDirectory()); }

std::string ResourceManager::ConfigFilePath() { return UserAccessibleDirectory() + "/config.json"; }
std::string ResourceManager::HandTrackerConfigPath() {
  return UserAccessibleDirectory() + kHandTrackerConfig;
}
std::string ResourceManager::OverrideConfigPath() { return MakerDataDirectory() + "/override_config.json"; }
std::string ResourceManager::ControlPanelConfigPath() {
  return ExecutableDirectory() + "/control_panel_config.json";
}
std::string ResourceManager::InstallInfoPath() { return ExecutableDirectory() + "/install_info.json"; }
std::string ResourceManager::CaCertPath() { return ExecutableDirectory() + "/cacert.pem"; }

bool ResourceManager::IsServiceFile(const std::filesystem::path& path) {
  static const std::set<std::string> kNames{"CaptureDeviceConfig.json",  "ServerConfig.json",
                                            "calibration.json",          "cameras.json",
                                            "client_config.json",        "config.json",
                                            "control_panel_config.json", "custom_device_transforms.json",
                                            "default_device.json",       "hand_tracker_config.json",
                                            "install_info.json",         "override_config.json",
                                            "simulated_cameras.json",    "user_bone_lengths.json"};
  const std::string name = path.filename();
  if (HasExtension(name, "qdat") || HasExtension(name, "unfinished")) return true;
  const bool is_temporary = name.rfind(".tmp-", 0) == 0;  // which the next start removes
  if (kNames.count(name) == 0 && name.rfind("dravik-fdg-cal-", 0) != 0 && !is_temporary) return false;
  const std::string folders[] = {UserAccessibleDirectory(), ExecutableDirectory(), MakerDataDirectory()};
  return std::any_of(std::begin(folders), std::end(folders), [&](const std::string& folder) {
    std::error_code ignored;  // of folders that don't exist
    return std::filesystem::equivalent(folder, path.parent_path(), ignored);
  });
}

std::ifstream ResourceManager::OpenConfigFile() { return std::ifstream(ConfigFilePath()); }
std::ifstream ResourceManager::OpenHandTrackerConfig() { return std::ifstream(HandTrackerConfigPath()); }
std::ifstream ResourceManager::OpenOverrideConfig() { return std::ifstream(OverrideConfigPath()); }
std::ifstream ResourceManager::OpenControlPanelConfig() { return std::ifstream(ControlPanelConfigPath()); }
std::ifstream ResourceManager::OpenInstallInfo() { return std::ifstream(InstallInfoPath()); }
std::ifstream ResourceManager::OpenServiceHandTrackerConfig() {
  return std::ifstream(ServiceDirectory() + kHandTrackerConfig);
}

void ResourceManager::WriteConfigFile(std::string_view text) {
  platform::ReplaceFile(ConfigFilePath(), text);
}
void ResourceManager::WriteHandTrackerConfig(std::string_view text) {
  platform::ReplaceFile(HandTrackerConfigPath(), text);
}

}  // namespace vesk
