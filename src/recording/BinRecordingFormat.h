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
  BinRecordingFormat(RecordingFile file, const vesk::RecordingHeader& header);
  /// Takes over the frames that are in the file already, which has this size.
  void restore(uint64_t size);

  void write(const vesk::RecordedFrame& frame) override;
  vesk::RecordingResult finish() override;

 private:
  const vesk::RecordingHeader header_;
  RecordingFile file_;
  uint32_t frame_count_ = 0;
};

struct BinFileHeader {
  uint32_t image_count = 0;
  uint32_t rows = 0;
  uint32_t columns = 0;
  /// Bytes of a pixel: 1, 4 or 8. The recorder writes 1. 0 when the end of the data must tell.
  uint64_t element_size = 0;
};

/// Reads the header and leaves the stream at the first pixel. Throws unless exactly the pixels that it
/// announces follow; a compressed stream, which doesn't know its length, leaves that to `checkBinEnd`.
BinFileHeader readBinHeader(std::istream& stream);
/// Once so many bytes have been read behind the header.
void checkBinEnd(std::istream& stream, const BinFileHeader& header, uint64_t bytes_read);

/// Throws when the stream ends before.
void readExact(std::istream& stream, void* buffer, size_t count);

}  // namespace qm
