/*
 * Compresses a stream with zlib or bzip2 behind one common interface. The base class drives
 * Filter, which hands on pieces of input and output, and each compressor turns the two counts from
 * what is offered into what was used. The data gets its end only in the stream's destructor, which
 * drains Finish into the inner stream.
 */
#include "streams/CompressionStream.h"

#include <bzlib.h>
#include <zlib.h>

#include <algorithm>
#include <limits>
#include <new>
#include <stdexcept>

namespace vesk {
namespace {

constexpr std::size_t kMostInput = std::numeric_limits<unsigned>::max();  // the codecs count in 32 bits

// Checked before a compressor is made, so a codec sees only -1 to 9.
int CheckedLevel(int level) {
  if (level < -1 || level > 9)
    throw std::invalid_argument("Compression stream level must be in the range [0, 9]");
  return level;
}

}  // namespace

// Each compressor has the filter step of its format, and `Finish`: the next part of the data's end, false
// with the last one.

template <>
class Compressor<Zlib> {
 public:
  explicit Compressor(int level) {
    if (deflateInit(&stream_, level) != Z_OK) throw std::bad_alloc();
  }
  ~Compressor() { deflateEnd(&stream_); }

  bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
              std::size_t& output_count, bool flush) {
    // A full flush brings out what is pending and resets the compression state, yet the data can
    // go on after it.
    const int result = Step(input, input_count, output, output_count, flush ? Z_FULL_FLUSH : Z_NO_FLUSH);
    // Z_BUF_ERROR only means that no progress was possible with this input and room; a later call
    // can continue.
    return result == Z_OK || result == Z_BUF_ERROR;
  }

  bool Finish(std::uint8_t* output, std::size_t& output_count) {
    std::size_t input_count = 0;
    // Z_OK means that the end didn't fit into the output and more follows. Z_STREAM_END comes with
    // the last part and gives false.
    return Step(nullptr, input_count, output, output_count, Z_FINISH) == Z_OK;
  }

 private:
  int Step(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
           std::size_t& output_count, int action) {
    const auto offered = static_cast<uInt>(std::min(input_count, kMostInput));
    stream_.next_in = const_cast<std::uint8_t*>(input);
    stream_.avail_in = offered;
    stream_.next_out = output;
    stream_.avail_out = static_cast<uInt>(output_count);
    const int result = deflate(&stream_, action);
    // From here the counts say what was used: with room for 256 bytes and 56 left over,
    // output_count becomes 200. Input beyond the limit isn't counted as taken.
    input_count = offered - stream_.avail_in;
    output_count -= stream_.avail_out;
    return result;
  }

  // Zeroed, because deflateInit reads the allocator fields and takes null there as its default.
  z_stream stream_{};
};

template <>
class Compressor<BZip2> {
 public:
  explicit Compressor(int level) {
    // bzip2 knows block sizes 1 to 9 only, so -1 becomes 9 and level 0 becomes 1.
    const int block_size = level == -1 ? 9 : std::max(level, 1);
    if (BZ2_bzCompressInit(&stream_, block_size, 0, 0) != BZ_OK) throw std::bad_alloc();
  }
  ~Compressor() { BZ2_bzCompressEnd(&stream_); }

  bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
              std::size_t& output_count, bool flush) {
    const int result = Step(input, input_count, output, output_count, flush ? BZ_FLUSH : BZ_RUN);
    // A flush gives BZ_FLUSH_OK while output is still pending and BZ_RUN_OK when it is done.
    return result == BZ_RUN_OK || result == BZ_FLUSH_OK;
  }

  bool Finish(std::uint8_t* output, std::size_t& output_count) {
    std::size_t input_count = 0;
    return Step(nullptr, input_count, output, output_count, BZ_FINISH) == BZ_FINISH_OK;
  }

 private:
  int Step(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
           std::size_t& output_count, int action) {
    const auto offered = static_cast<unsigned>(std::min(input_count, kMostInput));
    stream_.next_in = reinterpret_cast<char*>(const_cast<std::uint8_t*>(input));
    stream_.avail_in = offered;
    stream_.next_out = reinterpret_cast<char*>(output);
    stream_.avail_out = static_cast<unsigned>(output_count);
    const int result = BZ2_bzCompress(&stream_, action);
    input_count = offered - stream_.avail_in;
    output_count -= stream_.avail_out;
    return result;
  }

  bz_stream stream_{};
};

template <typename Codec>
CompressionStream<Codec>::CompressionStream(std::unique_ptr<IOutputStream> inner, int level)
    : OutputFilterStreamBase(std::move(inner)),
      compressor_(std::make_unique<Compressor<Codec>>(CheckedLevel(level))) {}

template <typename Codec>
CompressionStream<Codec>::~CompressionStream() {
  // The inner stream still exists here, as the base class is destroyed after this body. An end of
  // 600 bytes goes out as 256, 256 and 88.
  std::uint8_t buffer[256];
  bool more = true;
  while (more) {
    std::size_t count = sizeof buffer;
    more = compressor_->Finish(buffer, count);
    try {
      // Also writes the part with which Finish returned false, since that one holds data too. A
      // refused write ends the loop, and an exception must not leave a destructor, as it would end
      // the process.
      more &= inner().Write(buffer, count);
    } catch (const std::exception&) {  // an inner filter that has failed before throws
      return;
    }
  }
}

template <typename Codec>
bool CompressionStream<Codec>::Filter(const std::uint8_t* input, std::size_t& input_count,
                                      std::uint8_t* output, std::size_t& output_count, bool finish) {
  // The base's finish only flushes the codec; it doesn't end the compressed data.
  return compressor_->Filter(input, input_count, output, output_count, finish);
}

// Compressor is defined in this file alone, so a further codec needs its specialisation and its
// line here.
template class CompressionStream<Zlib>;
template class CompressionStream<BZip2>;

}  // namespace vesk
