/*
 * Copies bytes into fixed-size blocks at the back and drops them from the front as they are
 * written. Running totals of pushed and popped bytes tell which completions have been reached.
 */
#include "transport/SendQueue.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace ykt::net {

SendQueue::Clock::time_point SendQueue::since() const {
  return empty() ? Clock::time_point::max() : blocks_.front().since;
}

void SendQueue::push(asio::const_buffer bytes) {
  while (bytes.size() > 0) {
    // A push of 100 KiB into an empty queue fills one block of 64 KiB and puts 36 KiB into a
    // second, whose rest the next push uses.
    if (empty() || blocks_.back().end == kBlockSize) blocks_.push_back({takeBytes()});
    Block& last = blocks_.back();
    const std::size_t size = std::min(bytes.size(), kBlockSize - last.end);
    std::memcpy(last.bytes.get() + last.end, bytes.data(), size);
    last.end += size;
    pushed_ += size;
    bytes += size;
  }
}

SendQueue::Bytes SendQueue::takeBytes() {
  if (spares_.empty())
    return Bytes(static_cast<std::uint8_t*>(vesk::platform::SystemPages().allocate(kBlockSize)));
  Bytes spare = std::move(spares_.back());
  spares_.pop_back();
  return spare;
}

std::array<asio::const_buffer, 8> SendQueue::front() const {
  std::array<asio::const_buffer, 8> first;
  for (std::size_t i = 0; i < std::min(first.size(), blocks_.size()); ++i)
    first[i] = {blocks_[i].bytes.get() + blocks_[i].begin, blocks_[i].end - blocks_[i].begin};
  return first;
}

std::vector<SendQueue::Completion> SendQueue::pop(std::size_t size) {
  popped_ += size;
  // The size must not exceed what is queued, since the loop takes the front block unchecked.
  while (size > 0) {
    Block& first = blocks_.front();
    const std::size_t part = std::min(size, first.end - first.begin);
    first.begin += part;
    size -= part;
    if (first.begin < first.end) break;
    if (spares_.size() < kMostSpares) spares_.push_back(std::move(first.bytes));
    blocks_.pop_front();
  }

  std::vector<Completion> reached;
  // If a completion was added after 300 bytes, popping 200 returns nothing, and popping 100 more
  // returns it.
  for (; !completions_.empty() && completions_.front().end <= popped_; completions_.pop_front())
    reached.push_back(std::move(completions_.front().completion));
  return reached;
}

std::vector<SendQueue::Completion> SendQueue::clear() {
  auto all = pop(pushed_ - popped_);
  spares_.clear();
  return all;
}

}  // namespace ykt::net
