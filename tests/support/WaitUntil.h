#pragma once

#include <chrono>
#include <thread>

namespace vesk::test {

/// Looks again and again whether something has happened that another thread or process does; false when it
/// hasn't after half a minute, which is long enough for a busy machine under a sanitizer.
template <typename Condition>
bool waitUntil(Condition condition) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace vesk::test
