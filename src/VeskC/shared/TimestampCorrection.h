#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>

namespace qm {

/// Carries the service's timestamps over to the library's clock by the mean difference of the last 100
/// comparisons, as far as the newest one allows. Each session has one. Any thread may use it; it logs outside
/// its lock.
class TimestampCorrection {
 public:
  /// Two readings of the same moment, in microseconds, give or take `uncertainty`.
  void Update(int64_t local_time, int64_t server_time, int64_t uncertainty);
  int64_t Apply(int64_t server_time) const;

 private:
  mutable std::mutex mutex_;  // guards all below
  std::array<int64_t, 100> differences_{};
  int64_t sum_ = 0;
  size_t count_ = 0;
  int64_t offset_ = 0;
};

}  // namespace qm
