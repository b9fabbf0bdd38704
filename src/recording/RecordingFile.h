#pragma once

#include <cstddef>
#include <cstdint>
#include <fstream>
#include <string>

namespace qm {

/// A file that grows at its end. Every failure throws and names the file, from the first write on.
class RecordingFile {
 public:
  /// Replaces an existing file.
  explicit RecordingFile(const std::string& path);

  void append(const void* data, size_t size);
  /// Changes what is already there.
  void overwrite(uint64_t position, const void* data, size_t size);
  /// Goes on after a failure, with the first `size` bytes. Throws when that can't be done.
  void recover(uint64_t size);
  /// Nothing has gone wrong once this returns.
  void close();

  bool is_open() const { return file_.is_open(); }
  bool has_failed() const { return !file_; }
  uint64_t size() const { return size_; }

 private:
  void check() const;

  const std::string path_;
  std::ofstream file_;
  uint64_t size_ = 0;
};

}  // namespace qm
