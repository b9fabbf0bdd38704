#include "recording/RecordingFile.h"

#include <stdexcept>
#include <system_error>
#include <utility>

namespace qm {

RecordingFile::RecordingFile(std::unique_ptr<ClientFile> file, std::unique_ptr<ClientFile> calibration,
                             std::unique_ptr<RecordingIndex> index)
    : calibration_(std::move(calibration)), file_(std::move(file)), index_(std::move(index)) {}

void RecordingFile::append(const void* data, size_t size) {
  write(size_, data, size);
  size_ += size;
}

void RecordingFile::end_frame(const std::vector<uint32_t>& sample_sizes) {
  if (index_) index_->add(sample_sizes);
  take_name();
}

void RecordingFile::overwrite(uint64_t position, const void* data, size_t size) {
  sync();  // or after a power cut, the file could look complete, and not be
  write(position, data, size);
}

void RecordingFile::cut(uint64_t size) {
  file_->file().Truncate(size);
  size_ = size;
}

std::filesystem::path RecordingFile::close() {
  take_name();
  std::filesystem::path path = file_->file().PresentPath();
  if (path.empty()) throw std::runtime_error(file_->path().string() + " was removed while it was recorded");
  sync();  // after a power cut, the index could still complete it
  if (disk_error_) std::rethrow_exception(disk_error_);
  file_.reset();
  index_.reset();
  return path;
}

void RecordingFile::take_name() {
  if (std::exchange(has_name_, true)) return;
  if (calibration_) calibration_->take_name();
  file_->take_name();
}

void RecordingFile::sync() {
  if (index_) index_->sync();  // first: with it, what reaches the disk of the others can be saved
  for (ClientFile* const file : {calibration_.get(), file_.get()}) {
    try {
      if (file) file->file().Sync();
    } catch (const std::exception&) {  // the disk tells it only once, and most of the file may be there
      if (!disk_error_) disk_error_ = std::current_exception();
    }
  }
}

void RecordingFile::write(uint64_t position, const void* data, size_t size) {
  try {
    file_->file().Write(position, data, size);
  } catch (const std::system_error& error) {
    throw std::runtime_error("Cannot write frame to: " + std::string(error.what()));
  }
}

}  // namespace qm
