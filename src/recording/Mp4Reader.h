#pragma once

#include <cstdint>
#include <fstream>
#include <string>
#include <vector>

namespace qm {

/// Reads the samples of an MP4 file.
class Mp4Reader {
 public:
  /// Throws when the file can't be opened or its index is damaged. A file without an index has no samples.
  explicit Mp4Reader(const std::string& path);
  ~Mp4Reader();

  /// The bytes of all samples that `read_next` can find.
  uint64_t total_size(const char* type);

  /// Replaces `sample` by the next one of the first track of this type: "vide", or three letters. False when
  /// there is none, or when it lies outside the file or is far too large.
  bool read_next(const char* type, std::vector<uint8_t>& sample);

 private:
  struct Track;

  /// The content of the box that holds the index.
  std::vector<uint8_t> read_index();
  /// The first of this type, or a null pointer.
  Track* find_track(const char* type);

  std::ifstream file_;
  uint64_t file_size_ = 0;
  std::vector<Track> tracks_;
};

}  // namespace qm
