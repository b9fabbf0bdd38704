/*
 * Collects all matches when a search opens, then hands them out from memory.
 */
#include "platform/FileFinder.h"

#include <glob.h>

#include <filesystem>

namespace vesk::platform {

bool FileFinder::Open(const std::string& pattern) {
  Close();
  glob_t found{};
  // `glob` sorts its matches; storing them backwards (c, b, a) lets `Next` take "a" cheaply from
  // the end.
  if (glob(pattern.c_str(), 0, nullptr, &found) == 0)
    for (std::size_t i = found.gl_pathc; i > 0; --i)
      names_.push_back(std::filesystem::path(found.gl_pathv[i - 1]).filename());
  globfree(&found);
  return !names_.empty();
}

bool FileFinder::Next(std::string& name) {
  if (names_.empty()) return false;
  name = std::move(names_.back());
  names_.pop_back();
  return true;
}

}  // namespace vesk::platform
