#pragma once

#include <istream>
#include <string>

#include "recording/RecordingFile.h"
#include "recording/RecordingFormat.h"

/// Raw recordings (".bin"): 16 bytes of header, then the 8-bit images of all frames. The calibration is in a
/// file of its own.
namespace qm {

class BinRecordingFormat : public RecordingFormat {
 public:
  BinRecordingFormat(const std::string& path, const vesk::RecordingHeader& header);

  void write(const vesk::RecordedFrame& frame) override;
  uint64_t finish() override;

 private:
  const vesk::RecordingHeader header_;
  RecordingFile file_;
  uint32_t frame_count_ = 0;
};

struct BinFileHeader {
  uint32_t image_count = 0;
  uint32_t rows = 0;
  uint32_t columns = 0;
  /// Bytes of a pixel: 1, 4 or 8. The recorder writes 1.
  uint64_t element_size = 1;
};

/// Reads the header and leaves the stream at the first pixel. Throws unless exactly the pixels that it
/// announces follow.
BinFileHeader readBinHeader(std::istream& stream);

/// Throws when the stream ends before.
void readExact(std::istream& stream, void* buffer, size_t count);

}  // namespace qm
