#include "resource_bundle/ResourceFinder.h"

#include <filesystem>

#include "platform/Module.h"

namespace vesk {
namespace fs = std::filesystem;

ResourceFinder::ResourceFinder(int flags) {
  if (flags & ExecutableDirectory)
    directories.push_back(fs::path(platform::ProcessImagePath()).parent_path());
  if (flags & CurrentDirectory) directories.push_back(fs::current_path());
}

std::string ResourceFinder::FindFile(const std::string& name) const {
  for (auto directory = directories.rbegin(); directory != directories.rend(); ++directory) {
    const std::string candidate = *directory + "/" + name;
    std::error_code unreadable;
    if (fs::exists(candidate, unreadable)) return candidate;
  }
  return {};
}

std::string make_absolute_path(const std::string& path, const std::string& base_directory) {
  return fs::path(base_directory) / path;
}

}  // namespace vesk
