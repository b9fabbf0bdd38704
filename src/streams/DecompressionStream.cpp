/*
 * Decompresses a stream of zlib, bzip2 or Zstandard data behind one common interface. Each Filter
 * call gives the codec a piece of input and some room, and changes both counts to what was used.
 * It also updates complete, which IsComplete passes on, so that data cut off in the middle can be
 * told from data that has ended.
 */
#include "streams/DecompressionStream.h"

#include <bzlib.h>
#include <zlib.h>
#include <zstd.h>

#include <new>

namespace vesk {

// Each decompressor has the filter step of its format, and `complete`: whether the data may end here.

template <>
class Decompressor<Zlib> {
 public:
  Decompressor() {
    if (inflateInit(&stream_) != Z_OK) throw std::bad_alloc();
  }
  ~Decompressor() { inflateEnd(&stream_); }

  bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
              std::size_t& output_count) {
    stream_.next_in = const_cast<std::uint8_t*>(input);
    stream_.avail_in = static_cast<uInt>(input_count);
    stream_.next_out = output;
    stream_.avail_out = static_cast<uInt>(output_count);
    const int result = inflate(&stream_, Z_NO_FLUSH);
    input_count -= stream_.avail_in;
    output_count -= stream_.avail_out;
    // Data without a single byte counts as complete; after the first byte only the end of the zlib
    // stream does.
    complete = result == Z_STREAM_END || stream_.total_in == 0;
    // Z_BUF_ERROR is no damage, just a call that could make no progress.
    return result == Z_OK || result == Z_STREAM_END || result == Z_BUF_ERROR;
  }

  bool complete = true;

 private:
  z_stream stream_{};
};

template <>
class Decompressor<BZip2> {
 public:
  Decompressor() { Start(); }
  ~Decompressor() { BZ2_bzDecompressEnd(&stream_); }

  bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
              std::size_t& output_count) {
    // bzip2 data may consist of several streams in a row. Once one has ended, the decoder can't be
    // called again, so further input starts a new one. Without input there is nothing to do, and
    // the data stays complete.
    if (ended_) {
      if (input_count == 0) {
        output_count = 0;
        return true;
      }
      BZ2_bzDecompressEnd(&stream_);
      Start();
    }
    stream_.next_in = reinterpret_cast<char*>(const_cast<std::uint8_t*>(input));
    stream_.avail_in = static_cast<unsigned>(input_count);
    stream_.next_out = reinterpret_cast<char*>(output);
    stream_.avail_out = static_cast<unsigned>(output_count);
    const int result = BZ2_bzDecompress(&stream_);
    input_count -= stream_.avail_in;
    output_count -= stream_.avail_out;
    ended_ = result == BZ_STREAM_END;
    // Remains true until a byte is consumed, then turns false until a stream ends. A second stream
    // that breaks off therefore makes it false again.
    complete = ended_ || (complete && input_count == 0);
    return result == BZ_OK || ended_;
  }

  bool complete = true;

 private:
  void Start() {
    // Clears what the previous stream left behind; null allocator fields select the library's
    // default.
    stream_ = {};
    if (BZ2_bzDecompressInit(&stream_, 0, 0) != BZ_OK) throw std::bad_alloc();
  }

  bz_stream stream_{};
  bool ended_ = false;
};

template <>
class Decompressor<Zstd> {
 public:
  Decompressor() : context_(ZSTD_createDCtx()) {
    if (!context_) throw std::bad_alloc();
  }
  ~Decompressor() { ZSTD_freeDCtx(context_); }

  bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
              std::size_t& output_count) {
    ZSTD_inBuffer in{input, input_count, 0};
    ZSTD_outBuffer out{output, output_count, 0};
    const std::size_t result = ZSTD_decompressStream(context_, &out, &in);
    input_count = in.pos;
    output_count = out.pos;
    // A result of 0 means that a frame is fully decoded and written out. A call that moves nothing
    // after that returns a hint for the next frame, not 0, and must not undo complete.
    if (in.pos > 0 || out.pos > 0) complete = result == 0;
    // Results above 0 that aren't errors are only hints at how much input to give next.
    return !ZSTD_isError(result);
  }

  bool complete = true;

 private:
  ZSTD_DCtx* context_;
};

template <typename Codec>
DecompressionStream<Codec>::DecompressionStream(std::unique_ptr<IInputStream> inner)
    : InputFilterStreamBase(std::move(inner)), decompressor_(std::make_unique<Decompressor<Codec>>()) {}

// Defaulted here, where the decompressors are defined, because unique_ptr needs the complete type
// to delete one.
template <typename Codec>
DecompressionStream<Codec>::~DecompressionStream() = default;

template <typename Codec>
bool DecompressionStream<Codec>::Filter(const std::uint8_t* input, std::size_t& input_count,
                                        std::uint8_t* output, std::size_t& output_count) {
  return decompressor_->Filter(input, input_count, output, output_count);
}

template <typename Codec>
bool DecompressionStream<Codec>::IsComplete() const {
  return decompressor_->complete;
}

template class DecompressionStream<Zlib>;
template class DecompressionStream<BZip2>;
template class DecompressionStream<Zstd>;

}  // namespace vesk
