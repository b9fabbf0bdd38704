#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <unordered_map>

namespace vesk {

/// The process's named counters. Any thread may ask for a counter by name and then add to it or overwrite it.
class StatsCounterSet {
 public:
  using Counter = std::atomic<std::uint64_t>;

  static StatsCounterSet& instance();

  /// The counter of that name, 0 when it is new. The reference stays valid until the process ends.
  Counter& counter(const std::string& name);

  /// Writes all counters by name to the "stats" log. Nobody waits for the log to get at a counter.
  void logStats();

 private:
  std::mutex mutex_;  ///< guards the map, not the values
  std::unordered_map<std::string, Counter> counters_{1024};
};

}  // namespace vesk
