#include "transport/Buffers.h"

#include <algorithm>

namespace ykt::net {

BlockPool::Block BlockPool::take() {
  {
    std::lock_guard lock(mutex_);
    if (!free_.empty()) {
      Block block = std::move(free_.back());
      free_.pop_back();
      return block;
    }
  }
  return Block(new std::uint8_t[blockSize]);
}

void BlockPool::giveBack(Block block) {
  std::lock_guard lock(mutex_);
  free_.push_back(std::move(block));
}

void FrameBuffer::append(ByteView bytes) {
  std::copy(bytes.begin(), bytes.end(), free());
  grow(bytes.size());
}

}  // namespace ykt::net
