#pragma once

#include <string>
#include <vector>

namespace vesk {

/// The directories in which bundles are looked for. Those added last win.
struct ResourceFinder {
  enum Flags { ExecutableDirectory = 2, CurrentDirectory = 4 };

  explicit ResourceFinder(int flags = 0);

  /// The path of a file or directory in the last directory that has it, or nothing.
  std::string FindFile(const std::string& name) const;

  std::vector<std::string> directories;
};

/// An absolute path as it is, any other inside the base directory.
std::string make_absolute_path(const std::string& path, const std::string& base_directory);

}  // namespace vesk
