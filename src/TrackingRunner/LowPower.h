#pragma once

#include <chrono>
#include <cstdint>

#include "DataStructures/TrackingResult.h"
#include "config/Config.h"

namespace vesk::tracking_runner {

/// Saves energy while nobody's hands are there: after a while without any, only a few frames a second are
/// looked at. Off unless the user's settings have "low_power". Used by the tracking thread.
class LowPower {
 public:
  using Clock = std::chrono::steady_clock;

  explicit LowPower(const Config& config);

  /// Whether to pass over a frame that comes now.
  bool skips(Clock::time_point now);
  /// A model that hasn't run for a while needs this many runs on one frame to find the hands in it.
  int runsPerFrame() const { return inactive_ ? 3 : 1; }

  void noteEvaluation(Clock::time_point now) { last_evaluation_ = now; }
  void noteResult(const TrackingResult& result, Clock::time_point now);

 private:
  bool enabled_ = false;
  int32_t reduced_model_fps_ = 2;
  std::chrono::milliseconds inactive_time_{10000};
  bool exit_with_pose_ = false;  ///< Only a pinching hand counts.
  float exit_pose_strength_ = 0.7f;

  bool inactive_ = false;
  Clock::time_point last_hands_ = Clock::now();
  Clock::time_point last_evaluation_ = last_hands_;
};

}  // namespace vesk::tracking_runner
