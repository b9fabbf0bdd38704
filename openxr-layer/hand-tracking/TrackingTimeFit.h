#pragma once

#include <mutex>
#include <shared_mutex>

#include "VeskClock/ClockFit.h"
#include "common/OpenXr.h"

namespace Zorvalith::OpenXR {

/// Converts the client library's time (microseconds) to the runtime's (nanoseconds), by readings of both
/// clocks that the application's threads add while they ask for hands. Any thread may convert.
class TrackingTimeFit {
 public:
  void AddSample(XrTime xrTime, int64_t trackingTime) {
    const std::lock_guard lock(mutex_);
    if (!fit_.IsNewest(trackingTime, xrTime)) fit_.Add(trackingTime, xrTime);
  }

  XrTime Convert(int64_t trackingTime) const {
    const std::shared_lock lock(mutex_);
    return fit_.Convert(trackingTime);
  }

  /// Whether there are enough readings for the line to be trusted.
  bool IsReady() const {
    const std::shared_lock lock(mutex_);
    return fit_.size() > vesk::ClockFit::kMaxSamples / 2;
  }

 private:
  mutable std::shared_mutex mutex_;
  vesk::ClockFit fit_;  // guarded by mutex_
};

}  // namespace Zorvalith::OpenXR
