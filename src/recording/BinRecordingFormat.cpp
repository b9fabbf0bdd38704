#include "recording/BinRecordingFormat.h"

#include <array>
#include <stdexcept>

#include "recording/BigEndian.h"

namespace qm {
namespace {

constexpr uint32_t kMagic = 0x803;
constexpr size_t kHeaderSize = 16;

}  // namespace

BinRecordingFormat::BinRecordingFormat(const std::string& path, const vesk::RecordingHeader& header)
    : header_(header), file_(path) {
  // Until the recording is complete its header is void, and no reader accepts it.
  file_.append(std::array<uint8_t, kHeaderSize>{}.data(), kHeaderSize);
}

void BinRecordingFormat::write(const vesk::RecordedFrame& frame) {
  if (frame.data.size() != header_.frame_size())
    throw std::runtime_error("The camera has changed the size of its images");
  file_.append(frame.data.data(), frame.data.size());
  ++frame_count_;
}

uint64_t BinRecordingFormat::finish() {
  if (file_.has_failed()) {  // a full disk, as a rule: what fitted stays readable
    if (frame_count_ == 0) throw std::runtime_error("No frame could be written");
    file_.recover(kHeaderSize + frame_count_ * header_.frame_size());
  }
  std::vector<uint8_t> bytes;
  for (uint32_t number :
       {kMagic, frame_count_ * header_.num_cameras, header_.frame_height, header_.frame_width})
    AppendBigEndian(bytes, number);
  file_.overwrite(0, bytes.data(), bytes.size());
  file_.close();
  return frame_count_;
}

BinFileHeader readBinHeader(std::istream& stream) {
  std::array<uint8_t, kHeaderSize> bytes;
  readExact(stream, bytes.data(), 4);
  if (ReadBigEndian<uint32_t>(bytes.data()) != kMagic) throw std::runtime_error("Unrecognized magic number");
  readExact(stream, bytes.data() + 4, kHeaderSize - 4);

  BinFileHeader header;
  header.image_count = ReadBigEndian<uint32_t>(&bytes[4]);
  header.rows = ReadBigEndian<uint32_t>(&bytes[8]);
  header.columns = ReadBigEndian<uint32_t>(&bytes[12]);

  const std::streampos first_pixel = stream.tellg();
  stream.seekg(0, std::ios::end);
  const uint64_t data_size = stream.tellg() - first_pixel;
  stream.seekg(first_pixel);
  if (!stream) throw std::runtime_error("Error reading input stream");

  uint64_t pixels = uint64_t{header.rows} * header.columns;
  if (__builtin_mul_overflow(pixels, header.image_count, &pixels))
    throw std::runtime_error("Insufficient amount of data in file");
  if (pixels == 0) {
    if (data_size != 0) throw std::runtime_error("Invalid header in file");
    return header;
  }
  header.element_size = data_size / pixels;
  if (data_size % pixels != 0) throw std::runtime_error("Insufficient amount of data in file");
  if (header.element_size != 1 && header.element_size != 4 && header.element_size != 8)
    throw std::runtime_error("Unrecognized file content type");
  return header;
}

void readExact(std::istream& stream, void* buffer, size_t count) {
  stream.read(static_cast<char*>(buffer), static_cast<std::streamsize>(count));
  if (static_cast<size_t>(stream.gcount()) != count) {
    throw std::runtime_error("Attempted to read " + std::to_string(count) + " bytes, but actually read " +
                             std::to_string(stream.gcount()) + " bytes from istream.");
  }
}

}  // namespace qm
