#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "recording/Recorder.h"

namespace vesk::tracking_runner {

/// The recording that a runner makes of its camera, if any.
///
/// Any thread starts and stops it, and waits for the disk meanwhile; the tracking thread hands in the frames
/// and never waits.
class CameraRecording {
 public:
  explicit CameraRecording(std::shared_ptr<CaptureDevice> device) : device_(std::move(device)) {}

  void start(const RecordingSettings& settings, bool pause_tracking);
  std::vector<RecordingResult> stop();
  bool isRunning() const;

  /// Whether the frame is only recorded, not tracked.
  bool record(const ImageFrame& frame);

 private:
  std::unique_ptr<Recorder> open(const RecordingSettings& settings);

  const std::shared_ptr<CaptureDevice> device_;
  mutable std::mutex mutex_;  ///< guards all below; never held while files are opened or completed
  bool starting_ = false;
  std::unique_ptr<Recorder> recorder_;
  std::unique_ptr<Recorder> finished_;  ///< has ended by itself; its own thread completes the files
  bool pause_tracking_ = true;
};

}  // namespace vesk::tracking_runner
