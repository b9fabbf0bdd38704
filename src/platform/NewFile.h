#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "platform/FileDescriptor.h"

namespace vesk::platform {

/// A new file that takes its name when it is worth it; whatever has the name before stays as it is until
/// then.
///
/// For names that others choose, in folders that others may write: the folder is opened once, no link is
/// followed in it, and the file is created under a name of its own that ends in ".tmp-" and six letters. One
/// that hasn't taken its name goes with the object. Everything throws std::system_error with the path.
class NewFile {
 public:
  /// Only opens the folder.
  explicit NewFile(const std::filesystem::path& path);
  ~NewFile();

  /// The file that has the name, to go on writing it. Throws when it isn't the one with this inode.
  static std::unique_ptr<NewFile> Reopen(const std::filesystem::path& path, uint64_t inode);

  const std::filesystem::path& path() const { return path_; }
  /// The same for all paths that lead to this name.
  std::string Identity() const;
  /// Leads to the name in the folder that was opened, also when a link on the way to it turns elsewhere.
  std::filesystem::path FixedPath() const;
  /// The first bytes of the file that has the name now; nothing when there is none. Throws when it can't be
  /// replaced, because it is a link, a folder or a device, or because this process may not write it.
  std::optional<std::string> ReadPresent(size_t most) const;

  void Create();
  /// Where the file is until it takes its name.
  std::filesystem::path TemporaryPath() const { return path_.parent_path() / temporary_; }
  /// Where the file is now, also when somebody has moved it. Empty when it was removed.
  std::filesystem::path PresentPath() const;
  uint64_t Inode() const;
  uint64_t Size() const;
  /// Fewer bytes at the end of the file.
  std::string Read(uint64_t position, size_t most) const;
  void Write(uint64_t position, const void* data, size_t size);
  void Truncate(uint64_t size);
  /// Waits until a power cut can't harm what was written.
  void Sync();
  void TakeName();

 private:
  const std::filesystem::path path_;
  const std::string name_;
  const FileDescriptor folder_;
  std::string temporary_;  ///< the name of its own, while it has one
  std::unique_ptr<FileDescriptor> file_;
};

}  // namespace vesk::platform
