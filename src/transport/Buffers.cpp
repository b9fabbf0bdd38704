#include "transport/Buffers.h"

#include <algorithm>
#include <cstring>

namespace ykt::net {
namespace {

constexpr std::size_t kLargeBlock = 1 << 20;  // longer than most images

}  // namespace

void FrameBuffer::append(ByteView bytes) {
  std::copy(bytes.begin(), bytes.end(), free());
  grow(bytes.size());
}

void FrameBuffer::keepLast(std::size_t size, std::size_t capacity) {
  const ByteView last(data() + size_ - size, size);
  if (capacity <= capacity_ && (capacity_ <= kLargeBlock || capacity > kLargeBlock)) {
    std::memmove(block_.get(), last.data(), size);
    size_ = size;
    return;
  }
  FrameBuffer next(capacity);
  next.append(last);
  *this = std::move(next);
}

}  // namespace ykt::net
