#pragma once

#include <string>

#include "recording/Mp4Writer.h"
#include "recording/RecordingFormat.h"

namespace qm {

/// Recordings as MP4 files (".bin2"): a JPEG picture and a CBOR map of metadata for each frame, and one map
/// for the whole recording, with the calibration. `Bin2Recording` reads them.
class Mp4RecordingFormat : public RecordingFormat {
 public:
  Mp4RecordingFormat(RecordingFile file, const vesk::RecordingHeader& header);
  /// Takes over the frames that are in the file already, with samples of these sizes: up to the last one
  /// whose picture is whole. Tells how many.
  uint64_t restore(const std::vector<uint32_t>& sample_sizes);

  void write(const vesk::RecordedFrame& frame) override;
  vesk::RecordingResult finish() override;

 private:
  bool has_picture(uint64_t frame) const;
  void complete();

  const vesk::RecordingHeader header_;
  Mp4Writer file_;
  const size_t video_track_;
  const size_t frame_track_;
  const size_t header_track_;
  uint64_t frame_count_ = 0;
};

}  // namespace qm
