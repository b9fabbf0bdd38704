#pragma once

#include <filesystem>

#include "resource_manager/ResourceManager.h"
#include "support/TemporaryFolder.h"

namespace vesk::test {

/// The user accessible directory. A process can choose it only once, so all tests of a program share it; each
/// finds it empty.
class UserFolder : public std::filesystem::path {
 public:
  UserFolder() : path(shared_) {
    std::filesystem::create_directory(*this);  // a test may have removed it
    for (const auto& left : std::filesystem::directory_iterator(*this)) std::filesystem::remove_all(left);
  }
  UserFolder(const UserFolder&) = delete;
  UserFolder& operator=(const UserFolder&) = delete;

 private:
  inline static const TemporaryFolder shared_;
  /// Before anybody asks for it.
  inline static const bool chosen_ = (ResourceManager::SetUserAccessibleDirectory(shared_), true);
};

}  // namespace vesk::test
