#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "recording/RecordingFile.h"

namespace qm {

/// Writes an MP4 file: first the samples as they come, then, with `finish`, the index without which no reader
/// accepts it. Failures throw.
class Mp4Writer {
 public:
  explicit Mp4Writer(RecordingFile file);
  ~Mp4Writer();

  /// Pictures in JPEG at 90 a second. The size is only what players show.
  size_t add_video_track(uint16_t width, uint16_t height);
  /// Data that only its reader understands; the type has three letters.
  size_t add_data_track(const char (&type)[4]);

  void add_sample(size_t track, const std::vector<uint8_t>& sample);
  /// Takes over a sample of this size that is in the file already, behind the others.
  void restore_sample(size_t track, uint32_t size);
  std::string read_sample(size_t track, size_t sample) const;
  /// As `RecordingFile` has it.
  void end_frame(const std::vector<uint32_t>& sample_sizes) { file_.end_frame(sample_sizes); }
  void finish();
  std::filesystem::path close() { return file_.close(); }
  /// Goes on, also after a failure, without this sample of the track and all that came after it.
  void cut(size_t track, size_t sample);

  uint64_t size() const { return file_.size(); }

 private:
  struct Track;

  RecordingFile file_;
  uint64_t data_position_ = 0;  ///< of the box that holds the samples
  std::vector<Track> tracks_;
};

}  // namespace qm
