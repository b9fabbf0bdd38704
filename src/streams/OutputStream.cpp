#include "streams/OutputStream.h"

#include <algorithm>

namespace vesk {

TransferResult IOutputStream::WriteFrom(IInputStream& source, void* buffer, std::size_t buffer_size,
                                        std::int64_t& count) {
  const bool to_the_end = count < 0;
  std::uint64_t remaining = to_the_end ? UINT64_MAX : static_cast<std::uint64_t>(count);
  count = 0;
  while (remaining > 0) {
    const std::int64_t read = source.Read(buffer, std::min<std::uint64_t>(remaining, buffer_size));
    if (read == 0) return TransferResult::EndOfInput;
    if (read < 0) return TransferResult::ReadError;
    count += read;
    if (!to_the_end) remaining -= static_cast<std::uint64_t>(read);
    if (!Write(buffer, static_cast<std::size_t>(read))) return TransferResult::WriteError;
  }
  return TransferResult::Complete;
}

}  // namespace vesk
