#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "recording/ClientFile.h"
#include "recording/RecordingIndex.h"

namespace qm {

/// A recording that grows at its end. It takes its name with the first frame, and its calibration does, too.
/// Every failure throws and names the file.
class RecordingFile {
 public:
  /// The calibration and the index may be missing.
  RecordingFile(std::unique_ptr<ClientFile> file, std::unique_ptr<ClientFile> calibration,
                std::unique_ptr<RecordingIndex> index);
  /// One that neither has.
  RecordingFile(const std::filesystem::path& path)
      : RecordingFile(std::make_unique<ClientFile>(path), nullptr, nullptr) {}
  RecordingFile(const std::string& path) : RecordingFile(std::filesystem::path(path)) {}

  void append(const void* data, size_t size);
  /// What has been appended since the last call is a whole frame, with samples of these sizes.
  void end_frame(const std::vector<uint32_t>& sample_sizes);
  /// Passes over what is in the file already.
  void skip(uint64_t size) { size_ += size; }
  std::string read(uint64_t position, size_t size) const { return file_->file().Read(position, size); }
  /// Changes what is already there, once a power cut can't harm the rest.
  void overwrite(uint64_t position, const void* data, size_t size);
  /// Goes on with the first `size` bytes, also after a failure.
  void cut(uint64_t size);
  /// Tells where the file is: somebody may have moved it. Throws when it was removed, and when the disk may
  /// have lost some of it.
  std::filesystem::path close();

  uint64_t size() const { return size_; }

 private:
  void take_name();
  void sync();
  void write(uint64_t position, const void* data, size_t size);

  std::unique_ptr<ClientFile> calibration_;
  std::unique_ptr<ClientFile> file_;
  std::unique_ptr<RecordingIndex> index_;
  uint64_t size_ = 0;
  bool has_name_ = false;
  std::exception_ptr disk_error_;  ///< the first of `sync`
};

}  // namespace qm
