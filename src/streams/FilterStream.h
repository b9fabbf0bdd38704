#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "streams/InputStream.h"
#include "streams/OutputStream.h"

namespace vesk {

/// Reads another stream through a filter.
///
/// Data that is corrupt or ends too early makes `Read` return -1, after the bytes that came out before the
/// cut, and then always.
class InputFilterStreamBase : public IInputStream {
 public:
  bool IsEof() const override { return eof_; }
  std::int64_t Read(void* buffer, std::size_t count) override;
  std::int64_t Skip(std::uint64_t /*count*/) override { return 0; }

 protected:
  explicit InputFilterStreamBase(std::unique_ptr<IInputStream> inner);

  /// Takes input and gives output, and sets both counts to what it took and gave. False when the data is
  /// corrupt.
  virtual bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
                      std::size_t& output_count) = 0;

  /// Whether the data may end after what the filter has seen.
  virtual bool IsComplete() const = 0;

 private:
  /// Filters more output into the empty buffer. False when there is none: at the end, or when the data is
  /// bad.
  bool Fill();

  std::unique_ptr<IInputStream> inner_;
  bool eof_ = false;
  bool failed_ = false;
  std::size_t pending_ = 0;  ///< bytes at the start of `input_` that the filter has not taken yet
  std::vector<std::uint8_t> input_;
  std::vector<std::uint8_t> output_;
  std::size_t output_begin_ = 0;  ///< the first byte that the reader has not taken yet
  std::size_t output_end_ = 0;
};

/// Writes to another stream through a filter. After a failure every write throws.
class OutputFilterStreamBase : public IOutputStream {
 public:
  bool Write(const void* data, std::size_t length) override;
  /// Makes everything written so far readable from the inner stream.
  void Flush() override;

 protected:
  explicit OutputFilterStreamBase(std::unique_ptr<IOutputStream> inner);

  /// Takes input and gives output, and sets both counts to what it took and gave. With `finish` set it also
  /// gives what it has held back; it is called again while it fills the whole output.
  virtual bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
                      std::size_t& output_count, bool finish) = 0;

  IOutputStream& inner() { return *inner_; }

 private:
  bool Process(const std::uint8_t* data, std::size_t length, bool finish);

  std::unique_ptr<IOutputStream> inner_;
  std::vector<std::uint8_t> output_;
  bool failed_ = false;
};

}  // namespace vesk
