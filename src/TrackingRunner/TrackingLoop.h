#pragma once

#include <exception>
#include <optional>
#include <thread>

#include "TrackingRunner/AuxiliaryLoop.h"
#include "TrackingRunner/FrameTracker.h"
#include "TrackingRunner/MessageApplier.h"
#include "TrackingRunner/ModelSelector.h"
#include "TrackingRunner/RunnerState.h"
#include "platform/Thread.h"

namespace vesk::tracking_runner {

/// The tracking thread of a runner: between frames it applies messages, and while there is nothing to track
/// it waits for them.
///
/// It ends when it is told to, when the device has closed, and when the device or the tracker keeps failing.
class TrackingLoop {
 public:
  TrackingLoop(RunnerState& state, const Config& config);
  ~TrackingLoop() { join(); }

  /// Throws when a thread can't start; may then be called again.
  void start();
  /// Waits until the thread has seen the stop signal.
  void join() { thread_.join(); }

 private:
  enum class End { Wanted, DeviceClosed, Failed };

  void run();
  End turnUntilEnd();
  // What ends tracking, if anything
  std::optional<End> turn();
  std::optional<End> endIfClosed() const;
  /// Begins to track with a model that has been installed since somebody asked for that.
  void lookForModel();
  /// Tells, once, that a recording has been played to its end.
  void noteEndOfFrames();
  std::optional<End> recover(const std::exception& error);

  RunnerState& state_;
  MarkerTracking markers_;
  FrameTracker frames_;
  ModelSelector models_;
  MessageApplier messages_;
  AuxiliaryLoop auxiliary_;
  Retries retries_;
  bool frames_ended_ = false;
  std::optional<TrackingRunner::BundleTimes> seen_bundles_;  ///< when there was no model
  platform::Thread thread_;
};

}  // namespace vesk::tracking_runner
