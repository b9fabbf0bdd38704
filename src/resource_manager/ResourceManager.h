#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <istream>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vesk {

enum class ResourceLocation : int32_t {
  System,      ///< the folder of the program or library that holds this code
  User,        ///< settings, client data and crash dumps
  DataBundle,  ///< model archives and firmware bundles
  Firmware,
  Root,  ///< no folder: names are paths and are used as given
};

/// Finds and opens resources by location and name. Any thread may ask.
class IResourceManager {
 public:
  virtual ~IResourceManager() = default;

  /// Opens a regular file for reading. ".zst" and ".bz2" files are decompressed while they are read, from
  /// start to end only. Throws when the file is missing or unreadable, and while it is read where it is
  /// damaged.
  virtual std::unique_ptr<std::istream> OpenStream(const std::string& name,
                                                   ResourceLocation location) const = 0;

  virtual bool Exists(const std::string& name, ResourceLocation location) const = 0;

  /// The names of the entries of a folder in alphabetical order, all or those with the given extension
  /// (without its dot). Empty when there is no such folder. Throws for an absolute subdirectory and for
  /// `Root`.
  virtual std::vector<std::string> ListFiles(const std::string& subdirectory, const std::string& extension,
                                             ResourceLocation location) const = 0;

  virtual std::string Directory(ResourceLocation location) const = 0;

  /// Whether the bundles were put there by the user: their models then serve every tracking mode.
  virtual bool IsCustomBundleDirectory() const = 0;

  virtual std::string ResolvePath(const std::string& name, ResourceLocation location) const = 0;

  /// With a trailing "/".
  virtual std::string TempDirectory() const = 0;
};

/// The system's own resource manager, and the places of its well-known files.
class ResourceManager : public IResourceManager {
 public:
  explicit ResourceManager(std::string resourceDirectory)
      : resourceDirectory_(std::move(resourceDirectory)) {}

  std::unique_ptr<std::istream> OpenStream(const std::string& name, ResourceLocation location) const override;
  bool Exists(const std::string& name, ResourceLocation location) const override;
  std::vector<std::string> ListFiles(const std::string& subdirectory, const std::string& extension,
                                     ResourceLocation location) const override;
  std::string Directory(ResourceLocation location) const override;
  bool IsCustomBundleDirectory() const override { return false; }
  std::string ResolvePath(const std::string& name, ResourceLocation location) const override;
  std::string TempDirectory() const override;

  /// The instance that the whole process uses.
  static const IResourceManager& Get();

  /// `OSTREL_CONFIG_DIR`, else the machine-wide data folder for the service and the program's own folder for
  /// everyone else. Fixed once it has been asked for.
  static std::string UserAccessibleDirectory();
  static std::filesystem::path UserAccessiblePath() { return UserAccessibleDirectory(); }
  /// Chooses the user accessible directory. Throws when it has been asked for or chosen before.
  static void SetUserAccessibleDirectory(const std::filesystem::path& directory);
  static std::string ExecutableDirectory();
  static std::string DataBundleDirectory();  ///< `OSTREL_QDAT_DIR`, else the program's own folder
  static std::string MakerDataDirectory();
  static std::string CrashDumpDirectory();

  /// Whether a file name has the given extension (without its dot) and more than that.
  static bool HasExtension(std::string_view name, std::string_view extension);

  /// Create a directory with its parents; false when it can't be made.
  static bool CreateUserAccessibleDirectory();
  static bool CreateCrashDumpDirectory();

  static std::string ConfigFilePath();
  static std::string HandTrackerConfigPath();
  static std::string OverrideConfigPath();
  static std::string ControlPanelConfigPath();
  static std::string InstallInfoPath();
  static std::string CaCertPath();

  /// Whether the service reads a file of this path, or would if there were one: settings, a model, the
  /// calibration of a camera or what it has left unfinished. Nobody else may choose what it holds.
  static bool IsServiceFile(const std::filesystem::path& path);

  // A missing file gives a stream in the failed state.
  static std::ifstream OpenConfigFile();
  static std::ifstream OpenHandTrackerConfig();
  static std::ifstream OpenOverrideConfig();
  static std::ifstream OpenControlPanelConfig();
  static std::ifstream OpenInstallInfo();
  /// The settings of the service in the background, whatever this process is.
  static std::ifstream OpenServiceHandTrackerConfig();

  // Replace the whole file. Throw "failed to open: " or "failed to update: " with the path. To change single
  // settings, use `UpdateSettingsFile`.
  static void WriteConfigFile(std::string_view text);
  static void WriteHandTrackerConfig(std::string_view text);

 private:
  const std::string resourceDirectory_;
};

}  // namespace vesk
