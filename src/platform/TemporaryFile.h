#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/FileDescriptor.h"

namespace vesk::platform {

/// A file in a directory that others use, too. Only this user can read it. It is locked while this object
/// lives, which tells it from files that a crash has left behind, and removed with it.
class TemporaryFile {
 public:
  /// Null when the name is taken. Throws std::system_error when the file can't be made.
  static std::unique_ptr<TemporaryFile> Create(const std::string& path);
  /// One that a crash has left behind. Null when there is none, also while it is alive in any process.
  static std::unique_ptr<TemporaryFile> TakeOver(const std::string& path);
  ~TemporaryFile();
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;

  /// These throw std::system_error.
  void Write(std::string_view content);
  std::string Read() const;
  /// Waits until a power cut can't harm what was written, as far as the disk can do that.
  void Sync() const;
  /// Leaves the file for somebody who takes it over later.
  void Keep() { kept_ = true; }

  const std::string& path() const { return path_; }

 private:
  TemporaryFile(const std::string& path, int descriptor) : path_(path), file_(descriptor) {}

  const std::string path_;
  const FileDescriptor file_;
  bool kept_ = false;
};

/// Removes what a TemporaryFile has left behind. Does nothing while one is alive, in any process, or when the
/// file can't be removed.
void RemoveStaleFile(const std::string& path);

}  // namespace vesk::platform
