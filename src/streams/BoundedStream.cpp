/*
 * Limits how much passes to or from an inner stream by counting what really went through, not what
 * was asked for.
 */
#include "streams/BoundedStream.h"

#include <algorithm>

namespace vesk {

std::int64_t BoundedInputStream::Read(void* buffer, std::size_t count) {
  // With a limit of 100 and 80 consumed, a request for 50 becomes one for 20.
  return Consume(inner_->Read(buffer, std::min<std::uint64_t>(count, limit_ - consumed_)));
}

std::int64_t BoundedInputStream::Skip(std::uint64_t count) {
  return Consume(inner_->Skip(std::min(count, limit_ - consumed_)));
}

std::int64_t BoundedInputStream::Consume(std::int64_t result) {
  // Errors don't count against the limit.
  if (result > 0) consumed_ += static_cast<std::uint64_t>(result);
  return result;
}

std::int64_t BoundedInputStream::Length() {
  const std::int64_t inner_length = inner_->Length();
  if (inner_length < 0) return -1;
  return static_cast<std::int64_t>(std::min(limit_ - consumed_, static_cast<std::uint64_t>(inner_length)));
}

bool BoundedOutputStream::Write(const void* data, std::size_t length) {
  // Comparing with what is left avoids a sum that could overflow. A refused write doesn't reach
  // the inner stream.
  if (length > limit_ - written_ || !inner_->Write(data, length)) return false;
  written_ += length;
  return true;
}

}  // namespace vesk
