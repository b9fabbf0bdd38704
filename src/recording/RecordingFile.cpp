#include "recording/RecordingFile.h"

#include <filesystem>
#include <stdexcept>

namespace qm {

RecordingFile::RecordingFile(const std::string& path) : path_(path), file_(path, std::ios::binary) {}

void RecordingFile::append(const void* data, size_t size) {
  file_.write(static_cast<const char*>(data), static_cast<std::streamsize>(size));
  check();
  size_ += size;
}

void RecordingFile::overwrite(uint64_t position, const void* data, size_t size) {
  file_.seekp(static_cast<std::streamoff>(position));
  file_.write(static_cast<const char*>(data), static_cast<std::streamsize>(size));
  file_.seekp(0, std::ios::end);
  check();
}

void RecordingFile::recover(uint64_t size) {
  file_.close();
  file_.clear();
  std::filesystem::resize_file(path_, size);
  file_.open(path_, std::ios::binary | std::ios::in | std::ios::out | std::ios::ate);
  check();
  size_ = size;
}

void RecordingFile::close() {
  file_.close();
  check();
}

void RecordingFile::check() const {
  if (!file_) throw std::runtime_error("Cannot write frame to: " + path_);
}

}  // namespace qm
