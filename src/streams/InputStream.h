#pragma once

#include <cstddef>
#include <cstdint>
#include <ios>
#include <stdexcept>

namespace vesk {

/// A source of bytes: a file, a block of memory, or a filter over another stream.
///
/// A stream owns the stream it wraps, so a chain is built inside out and destroyed as one object. One chain
/// is used by one thread at a time. The ordinary end and failures are results; only `Seek` throws.
class IInputStream {
 public:
  virtual ~IInputStream() = default;

  /// Whether the last read or skip reached the end.
  virtual bool IsEof() const = 0;

  /// Copies up to `count` bytes and returns how many: 0 at the end, -1 on failure.
  virtual std::int64_t Read(void* buffer, std::size_t count) = 0;

  /// Passes over up to `count` bytes and returns how many, or -1 on failure. Filters pass over nothing: read
  /// and discard instead.
  virtual std::int64_t Skip(std::uint64_t count) = 0;

  /// The length in bytes where the stream knows it, else -1.
  virtual std::int64_t Length() { return -1; }

  /// The current position where the stream has one, else -1.
  virtual std::streampos Tell() { return std::streampos(-1); }

  virtual void ClearEof() {}

  virtual void Seek(std::streampos /*position*/) {
    throw std::runtime_error("Seek is not implemented for this stream type");
  }
};

}  // namespace vesk
