#pragma once

#include <cstdint>
#include <future>
#include <memory>
#include <vector>

#include "Capture/ImageFrame.h"
#include "TrackingRunner/RunnerState.h"
#include "fiducial_tracker/Tracker.h"

namespace vesk::tracking_runner {

/// Has markers looked for in the frames of a runner while somebody wants them. Belongs to the tracking
/// thread, which it never keeps waiting: a marker tracker takes a second to get ready.
class MarkerTracking {
 public:
  explicit MarkerTracking(RunnerState& state) : state_(state) {}

  void enable();
  void disable();

  /// Takes a copy of what it needs.
  void process(const ImageFrame& frame, int64_t timestamp);
  /// Tells the listener, unless markers are no longer wanted.
  void report(const MarkersFound& found);

 private:
  using Tracker = std::unique_ptr<qm::fiducial::Tracker>;

  /// Takes over a tracker that has become ready.
  void adopt();

  RunnerState& state_;
  bool wanted_ = false;
  std::future<Tracker> next_;  ///< one that gets ready
  Tracker tracker_;
};

}  // namespace vesk::tracking_runner
