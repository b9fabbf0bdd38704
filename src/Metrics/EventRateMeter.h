#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace vesk {

/// The rate of the last `Capacity` events of one stream. Used by the one thread that owns it.
template <std::size_t Capacity>
class EventRateMeter {
 public:
  /// Takes an event's time in nanoseconds. The same time twice in a row is the same event.
  void add(std::int64_t timestamp) {
    if (timestamp == (count_ == 0 ? 0 : newest())) return;
    if (count_ == Capacity) {
      head_ = (head_ + 1) % Capacity;
      --count_;
    }
    slots_[(head_ + count_) % Capacity] = timestamp;
    ++count_;
  }

  /// Events per second; 0 until there are two.
  float rate() const {
    if (count_ < 2 || newest() == slots_[head_]) return 0;
    const double seconds = static_cast<double>(newest() - slots_[head_]) / 1e9;
    return static_cast<float>(static_cast<double>(count_ - 1) / seconds);
  }

 private:
  std::int64_t newest() const { return slots_[(head_ + count_ - 1) % Capacity]; }

  std::size_t head_ = 0;  ///< the slot of the oldest event
  std::size_t count_ = 0;
  std::array<std::int64_t, Capacity> slots_{};
};

}  // namespace vesk
