#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

namespace vesk::test {

/// The path of a folder of a test's own. The folder goes with the object, and everything in it.
class TemporaryFolder : public std::filesystem::path {
 public:
  TemporaryFolder() {
    std::string pattern = std::filesystem::temp_directory_path() / "vesk.XXXXXX";
    assign(mkdtemp(pattern.data()));
  }
  ~TemporaryFolder() { std::filesystem::remove_all(*this); }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;
};

}  // namespace vesk::test
