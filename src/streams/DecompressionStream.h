#pragma once

#include "streams/Codec.h"
#include "streams/FilterStream.h"

namespace vesk {

template <typename Codec>
class Decompressor;

/// Reads compressed data. Zlib data ends where its stream ends, whatever follows; BZip2 and Zstd data may
/// consist of several streams, one behind the other. Without any data the stream is empty.
template <typename Codec>
class DecompressionStream : public InputFilterStreamBase {
 public:
  explicit DecompressionStream(std::unique_ptr<IInputStream> inner);
  ~DecompressionStream() override;

 protected:
  bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
              std::size_t& output_count) override;
  bool IsComplete() const override;

 private:
  std::unique_ptr<Decompressor<Codec>> decompressor_;
};

extern template class DecompressionStream<Zlib>;
extern template class DecompressionStream<BZip2>;
extern template class DecompressionStream<Zstd>;

}  // namespace vesk
