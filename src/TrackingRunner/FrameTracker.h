#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <vector>

#include "TrackingRunner/FrameSubtractionBuffer.h"
#include "TrackingRunner/LowPower.h"
#include "TrackingRunner/MarkerTracking.h"
#include "TrackingRunner/RunnerState.h"

namespace vesk::tracking_runner {

/// Takes the frames of a runner's device, finds the hands in them and reports both to the listener, the
/// control channel and the recording. Belongs to the tracking thread.
class FrameTracker {
 public:
  FrameTracker(RunnerState& state, const Config& config, MarkerTracking& markers);

  /// Waits for the next frame and tracks it. False when none came.
  bool trackNext();
  /// Frames are expected from now on.
  void noteStart();

  /// The device has been turned. Its images are distorted otherwise, and don't go with those before.
  void noteTurn();

 private:
  using Clock = std::chrono::steady_clock;
  using Frame = std::shared_ptr<ImageFrame>;

  /// What a frame has led to.
  struct Output {
    std::vector<TrackingResult> results;  ///< one for each model; none when no model has looked
    FrameInfo info;                       ///< of `image`
    cv::Mat image;                        ///< what the models have looked at
  };

  void noteMissingFrame(Clock::time_point now);
  void noteFrame(int64_t index, Clock::time_point now);
  void followCalibration();

  Output track(const Frame& frame, const FrameInfo& info);
  void trackTriple(const Frame& frame, Output& output);
  void trackSingle(const Frame& frame, Output& output);
  std::vector<TrackingResult> process(const FrameInfo& info, const HandTracker::Frames& frames);

  void report(const Output& output);
  /// The cameras whose turn it is; empty when the device has no pairs.
  cv::Mat pairOf(const Output& output) const;
  const std::shared_ptr<const UndistortionTable>& undistortion(const TrackingRunner::Source& source);
  void showViewers(const Output& output) const;

  RunnerState& state_;
  MarkerTracking& markers_;
  const std::optional<uint64_t> no_video_timeout_;  ///< ms
  const std::optional<cv::Size> model_size_;        ///< when frames come larger than models take them
  LowPower low_power_;

  int64_t next_index_ = 0;
  int64_t previous_index_ = -1;  ///< of the last frame that came
  bool receiving_ = false;
  Clock::time_point last_frame_ = Clock::now();

  std::shared_ptr<const Calibration> moved_;  ///< The cameras have moved, and no model knows yet.
  FrameSubtractionBuffer triples_;
  std::shared_ptr<const UndistortionTable> undistortion_;
};

}  // namespace vesk::tracking_runner
