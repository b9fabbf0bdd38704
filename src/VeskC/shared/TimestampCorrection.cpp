/*
 * Turns pairs of clock readings into one offset, local minus server, which Apply adds to the
 * service's times. Update keeps the latest differences in a ring with a running sum, so that the
 * mean needs no loop, and then holds it near the newest difference.
 */
#include "VeskC/shared/TimestampCorrection.h"

#include <algorithm>

#include "VeskC/shared/Times.h"
#include "log/Log.h"

namespace qm {

void TimestampCorrection::Update(int64_t local_time, int64_t server_time, int64_t uncertainty) {
  VESK_LOG_DEBUG(veskc, "Timestamp Correction: Update - Server time {} = Local time {}", server_time,
                 local_time);
  const int64_t difference = vesk::SubtractTimes(local_time, server_time);
  int64_t offset;
  int64_t samples;
  {
    const std::lock_guard lock(mutex_);
    int64_t& slot = differences_[count_ % differences_.size()];
    sum_ = vesk::AddTimes(sum_, vesk::SubtractTimes(difference, slot));  // an unused slot holds 0
    slot = difference;
    ++count_;
    samples = static_cast<int64_t>(std::min(count_, differences_.size()));
    // An answer that came seconds late spoils the mean for long, but not what a quick one tells.
    offset = std::min(sum_ / samples, vesk::AddTimes(difference, uncertainty));
    // With differences 70, 70 and 160 the mean is 100; an uncertainty of 20 allows 140 to 180, so
    // the offset becomes 140.
    offset = offset_ = std::max(offset, vesk::SubtractTimes(difference, uncertainty));
  }
  VESK_LOG_DEBUG(veskc, "Timestamp Correction: Server Smoothed Offset {}μs using {} samples, new diff {}μs",
                 offset, samples, difference);
}

int64_t TimestampCorrection::Apply(int64_t server_time) const {
  int64_t offset;
  {
    const std::lock_guard lock(mutex_);
    offset = offset_;
  }
  // Before the first Update the offset is 0 and times pass unchanged.
  if (offset == 0) return server_time;
  const int64_t local_time = vesk::AddTimes(server_time, offset);
  VESK_LOG_TRACE(veskc, "Timestamp Correction: Server time {} => local time {}", server_time, local_time);
  return local_time;
}

}  // namespace qm
