#pragma once

#include "streams/Codec.h"
#include "streams/FilterStream.h"

namespace vesk {

template <typename Codec>
class Compressor;

/// Compresses what is written, `Zlib` or `BZip2`. Destroy the stream to complete the data.
template <typename Codec>
class CompressionStream : public OutputFilterStreamBase {
 public:
  /// The level is 0 to 9, or -1 for the codec's default.
  CompressionStream(std::unique_ptr<IOutputStream> inner, int level);
  ~CompressionStream() override;

 protected:
  bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
              std::size_t& output_count, bool finish) override;

 private:
  std::unique_ptr<Compressor<Codec>> compressor_;
};

extern template class CompressionStream<Zlib>;
extern template class CompressionStream<BZip2>;

}  // namespace vesk
