/*
 * Derives each directory from environment variables first and falls back to fixed paths or, for
 * the home directory, the user database.
 */
#include "platform/Directories.h"

#include <pwd.h>
#include <unistd.h>

#include "platform/Environment.h"

namespace vesk::platform {
namespace {

std::string HomeDirectory() {
  if (const auto home = EnvironmentVariable("HOME")) return *home;
  // Holds the strings that `entry` points to, so the path must be copied into the result before
  // returning. If the lookup fails, `found` stays null.
  char buffer[4096];
  passwd entry{};
  passwd* found = nullptr;
  getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found);
  return found ? found->pw_dir : "";
}

}  // namespace

std::string ProgramDataDirectory() { return EnvironmentVariable("programdata").value_or("/var/lib"); }

std::string AppDataDirectory() {
  // This variable wins even when it is set but empty, whereas an empty XDG_DATA_HOME is passed
  // over.
  if (const auto directory = EnvironmentVariable("appdata")) return *directory;
  const auto dataHome = EnvironmentVariable("XDG_DATA_HOME");
  if (dataHome && !dataHome->empty()) return *dataHome;
  const std::string home = HomeDirectory();
  return home.empty() ? "" : home + "/.local/share";
}

std::string TempDirectory() {
  std::string directory = EnvironmentVariable("TMPDIR").value_or("");
  if (directory.empty()) directory = "/tmp";
  if (directory.back() != '/') directory += '/';
  return directory;
}

}  // namespace vesk::platform
