#pragma once

#include <array>
#include <asio/buffer.hpp>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include "platform/Memory.h"
#include "transport/Buffers.h"

namespace ykt::net {

/// The bytes that a socket hasn't taken yet. They lie in blocks of one size, which short frames share, so
/// that what waits takes hardly more memory than it is long. Not safe for several threads at once.
class SendQueue {
 public:
  using Clock = std::chrono::steady_clock;
  /// Hears once whether the bytes in front of it were written.
  using Completion = std::function<void(bool written)>;

  bool empty() const { return blocks_.empty(); }
  /// How much memory the bytes take.
  std::size_t memory() const { return blocks_.size() * kBlockSize; }
  /// Since when the first of them have waited; the end of time when there are none.
  Clock::time_point since() const;

  /// Throws when memory is short, and may then have taken only a part.
  void push(asio::const_buffer bytes);
  /// Calls back when everything pushed so far has been written.
  void notify(Completion completion) { completions_.push_back({pushed_, std::move(completion)}); }

  /// The first bytes, which stay where they are until they are popped.
  std::array<asio::const_buffer, 8> front() const;
  /// Removes the first bytes, and returns who waited for them.
  std::vector<Completion> pop(std::size_t size);
  /// Removes everything.
  std::vector<Completion> clear();

 private:
  static constexpr std::size_t kBlockSize = 64 << 10;
  /// To get memory for each image anew takes longer than to fill it. This is enough for those that several
  /// models on one camera send at once.
  static constexpr std::size_t kMostSpares = 32;

  /// Back to the system: in the heap, what a peer has once let pile up would stay with the process.
  struct GiveBack {
    void operator()(std::uint8_t* bytes) const {
      vesk::platform::SystemPages().deallocate(bytes, kBlockSize);
    }
  };
  using Bytes = std::unique_ptr<std::uint8_t[], GiveBack>;

  struct Block {
    Bytes bytes;
    std::size_t begin = 0;
    std::size_t end = 0;
    Clock::time_point since = Clock::now();
  };
  struct Waiter {
    std::uint64_t end;  // as in `pushed_`
    Completion completion;
  };

  Bytes takeBytes();

  std::deque<Block> blocks_;  // none is empty
  std::vector<Bytes> spares_;
  std::deque<Waiter> completions_;
  std::uint64_t pushed_ = 0;  // bytes, ever
  std::uint64_t popped_ = 0;
};

}  // namespace ykt::net
