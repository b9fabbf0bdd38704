#pragma once

#include <cstdint>

namespace vesk {

// Times come from peers and applications, who may send any number. These wrap around where a plain sum would
// be undefined.
inline int64_t AddTimes(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) + static_cast<uint64_t>(b));
}
inline int64_t SubtractTimes(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) - static_cast<uint64_t>(b));
}

}  // namespace vesk
