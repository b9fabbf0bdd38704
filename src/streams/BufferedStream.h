#pragma once

#include "streams/InputStream.h"
#include "streams/OutputStream.h"

namespace vesk {

/// Reads a block of memory that the caller owns and keeps alive.
class BufferedInputStream : public IInputStream {
 public:
  /// The first `size` of the block's `capacity` bytes are valid.
  BufferedInputStream(const void* data, std::size_t capacity, std::size_t size)
      : data_(static_cast<const char*>(data)), capacity_(capacity), size_(size) {}

  bool IsEof() const override { return eof_; }
  std::int64_t Read(void* buffer, std::size_t count) override;
  std::int64_t Skip(std::uint64_t count) override;
  /// What remains to be read.
  std::int64_t Length() override { return static_cast<std::int64_t>(size_ - position_); }
  /// Goes to the nearest position inside the valid bytes.
  void Seek(std::streampos position) override;

 protected:
  const char* data_;
  std::size_t capacity_;
  std::size_t position_ = 0;
  std::size_t size_;

 private:
  bool eof_ = false;
};

/// Reads a caller's block of memory and appends to it until its capacity is used up.
class BufferedStream : public BufferedInputStream, public IOutputStream {
 public:
  BufferedStream(void* data, std::size_t capacity, std::size_t size)
      : BufferedInputStream(data, capacity, size), writable_(static_cast<char*>(data)) {}

  bool Write(const void* data, std::size_t length) override;

 private:
  char* writable_;
};

}  // namespace vesk
