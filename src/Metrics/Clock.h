#pragma once

#include <chrono>
#include <cstdint>

namespace vesk {

/// The time of every timestamp that leaves a process: microseconds of the machine's steady clock, which
/// service and clients share. It has no fixed epoch.
inline std::int64_t GetNowMicroseconds() {
  using std::chrono::duration_cast;
  return duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now().time_since_epoch())
      .count();
}

}  // namespace vesk
