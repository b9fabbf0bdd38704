/*
 * Writes and reads recordings that consist of a 16-byte header and bare pixels. While recording,
 * the header is all zeros; `finish` cuts the file to whole frames and only then puts the real
 * header in. Reading starts with `readBinHeader`, which derives the size of a pixel from the
 * length of the data. A stream that can't seek doesn't tell that length, so its reader calls
 * `checkBinEnd` after the pixels.
 */
#include "recording/BinRecordingFormat.h"

#include <array>
#include <stdexcept>
#include <utility>

#include "recording/BigEndian.h"

namespace qm {
namespace {

constexpr uint32_t kMagic = 0x803;
constexpr size_t kHeaderSize = 16;
// Bounds the accepted sizes, and with them how far `checkBinEnd` reads on.
constexpr uint64_t kLargestElement = 8;

/// Throws unless data of this size are the pixels that the header announces.
uint64_t findElementSize(const BinFileHeader& header, uint64_t data_size) {
  uint64_t pixels = uint64_t{header.rows} * header.columns;
  // Two 32-bit factors fit into 64 bits, a third may not.
  if (__builtin_mul_overflow(pixels, header.image_count, &pixels))
    throw std::runtime_error("Insufficient amount of data in file");
  // Keeps the division below from dividing by zero. The 1 stands for no real pixel, but differs
  // from 0, which `checkBinEnd` takes for a size not yet known.
  if (pixels == 0) {
    if (data_size != 0) throw std::runtime_error("Invalid header in file");
    return 1;
  }
  // Two images of 480 by 640 have 614,400 pixels, so 2,457,600 bytes of data mean 4 bytes each.
  const uint64_t size = data_size / pixels;
  if (data_size % pixels != 0) throw std::runtime_error("Insufficient amount of data in file");
  if (size != 1 && size != 4 && size != kLargestElement)
    throw std::runtime_error("Unrecognized file content type");
  return size;
}

}  // namespace

BinRecordingFormat::BinRecordingFormat(RecordingFile file, const vesk::RecordingHeader& header)
    : header_(header), file_(std::move(file)) {
  // Until the recording is complete its header is void, and no reader accepts it.
  file_.append(std::array<uint8_t, kHeaderSize>{}.data(), kHeaderSize);
}

void BinRecordingFormat::restore(uint64_t size) {
  if (header_.frame_size() == 0 || size < kHeaderSize) throw std::runtime_error("The index is damaged");
  // Rounds down to whole frames: with frames of 1000 bytes, a file of 2516 holds 2, and `finish`
  // cuts it to 2016.
  frame_count_ = static_cast<uint32_t>((size - kHeaderSize) / header_.frame_size());
}

void BinRecordingFormat::write(const vesk::RecordedFrame& frame) {
  // The file has no marks between frames, so one of another size would shift all that follow.
  if (frame.data.size() != header_.frame_size())
    throw std::runtime_error("The camera has changed the size of its images");
  file_.append(frame.data.data(), frame.data.size());
  // Counted after the append, so that a frame that fails there is not part of what `finish` keeps.
  ++frame_count_;
  file_.end_frame({});
}

vesk::RecordingResult BinRecordingFormat::finish() {
  file_.cut(kHeaderSize + frame_count_ * header_.frame_size());  // a full disk may have split the last one
  std::vector<uint8_t> bytes;
  // Each camera's picture counts as an image: 100 frames of 4 cameras are announced as 400. The
  // four numbers of 4 bytes fill exactly the space that the constructor reserved.
  for (uint32_t number :
       {kMagic, frame_count_ * header_.num_cameras, header_.frame_height, header_.frame_width})
    AppendBigEndian(bytes, number);
  file_.overwrite(0, bytes.data(), bytes.size());
  return {frame_count_, file_.close()};
}

BinFileHeader readBinHeader(std::istream& stream) {
  std::array<uint8_t, kHeaderSize> bytes;
  // Read by itself, so that a short file of another kind is refused for its number and not for its
  // length.
  readExact(stream, bytes.data(), 4);
  if (ReadBigEndian<uint32_t>(bytes.data()) != kMagic) throw std::runtime_error("Unrecognized magic number");
  readExact(stream, bytes.data() + 4, kHeaderSize - 4);

  BinFileHeader header;
  header.image_count = ReadBigEndian<uint32_t>(&bytes[4]);
  header.rows = ReadBigEndian<uint32_t>(&bytes[8]);
  header.columns = ReadBigEndian<uint32_t>(&bytes[12]);

  const std::streampos first_pixel = stream.tellg();
  // A pipe has no position; `element_size` is left as it was, for `checkBinEnd` to settle.
  if (first_pixel == std::streampos(-1)) return header;
  stream.seekg(0, std::ios::end);
  const uint64_t data_size = stream.tellg() - first_pixel;
  // Back to the pixels, where the caller goes on reading.
  stream.seekg(first_pixel);
  if (!stream) throw std::runtime_error("Error reading input stream");
  header.element_size = findElementSize(header, data_size);
  return header;
}

void checkBinEnd(std::istream& stream, const BinFileHeader& header, uint64_t bytes_read) {
  if (header.element_size != 0) return;
  // One byte more than the longest valid data is enough to notice a surplus, without reading an
  // endless stream to its end. For 6 pixels that is 49: if so many arrive, they can't be divided
  // by 6 and are refused.
  const uint64_t most = kLargestElement * uint64_t{header.image_count} * header.rows * header.columns + 1;
  stream.ignore(static_cast<std::streamsize>(most - bytes_read));
  // Called only for its exceptions; the bytes already read and those just skipped make up the
  // size.
  findElementSize(header, bytes_read + stream.gcount());
}

void readExact(std::istream& stream, void* buffer, size_t count) {
  stream.read(static_cast<char*>(buffer), static_cast<std::streamsize>(count));
  // At the end of the stream `read` delivers fewer bytes, and only `gcount` tells how many; the
  // buffer may be partly filled when this throws.
  if (static_cast<size_t>(stream.gcount()) != count) {
    throw std::runtime_error("Attempted to read " + std::to_string(count) + " bytes, but actually read " +
                             std::to_string(stream.gcount()) + " bytes from istream.");
  }
}

}  // namespace qm
