#pragma once

#include <cstddef>
#include <cstdint>

#include "streams/InputStream.h"

namespace vesk {

enum class TransferResult {
  Complete = 0,    ///< the requested count was copied
  EndOfInput = 1,  ///< the source ended first
  ReadError = 2,
  WriteError = 3,
};

/// A sink of bytes: the counterpart of `IInputStream`, with the same rules for ownership and threads.
class IOutputStream {
 public:
  virtual ~IOutputStream() = default;

  /// Copies bytes from `source` through the caller's buffer. `count` is the number of bytes to copy, negative
  /// for everything until the source ends; on return it is the number copied.
  virtual TransferResult WriteFrom(IInputStream& source, void* buffer, std::size_t buffer_size,
                                   std::int64_t& count);

  /// Writes all `length` bytes or reports false.
  virtual bool Write(const void* data, std::size_t length) = 0;

  /// Pushes buffered data on.
  virtual void Flush() {}
};

}  // namespace vesk
