/*
 * Reads and appends within one block of memory. Both share size_, so appended bytes can be read at
 * once.
 */
#include "streams/BufferedStream.h"

#include <algorithm>
#include <cstring>

namespace vesk {

std::int64_t BufferedInputStream::Read(void* buffer, std::size_t count) {
  // Taken before Skip moves the position.
  const char* from = data_ + position_;
  const std::int64_t read = Skip(count);
  if (read > 0) std::memcpy(buffer, from, static_cast<std::size_t>(read));
  return read;
}

std::int64_t BufferedInputStream::Skip(std::uint64_t count) {
  const std::size_t passed = std::min<std::uint64_t>(size_ - position_, count);
  // Only asking for too much sets the end: reading exactly the last 10 of 10 bytes doesn't, the
  // next read does.
  if (passed != count) eof_ = true;
  position_ += passed;
  return static_cast<std::int64_t>(passed);
}

void BufferedInputStream::Seek(std::streampos position) {
  const std::int64_t requested = position;
  const auto size = static_cast<std::int64_t>(size_);
  position_ = static_cast<std::size_t>(std::clamp<std::int64_t>(requested, 0, size));
  eof_ = requested > size && size != 0;
}

bool BufferedStream::Write(const void* data, std::size_t length) {
  // All or nothing; the subtraction can't overflow as a sum could.
  if (capacity_ - size_ < length) return false;
  if (length > 0) std::memcpy(writable_ + size_, data, length);
  size_ += length;
  return true;
}

}  // namespace vesk
