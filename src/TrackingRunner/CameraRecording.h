#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "recording/Recordings.h"

namespace vesk::tracking_runner {

/// The recording that a runner makes of its camera, if any. `Recordings` knows it, too, and ends it when
/// asked.
///
/// Any thread starts it, and waits for the disk meanwhile; the tracking thread hands in the frames and never
/// waits. The destructor waits until the files are complete.
class CameraRecording {
 public:
  CameraRecording(uint32_t device_id, std::shared_ptr<CaptureDevice> device)
      : device_id_(device_id), device_(std::move(device)) {}
  ~CameraRecording();

  void start(const RecordingSettings& settings, bool pause_tracking);
  /// Because the camera has gone. Doesn't wait.
  void end();
  Recorder::State state() const;

  /// The files that follow in the same recording tell it.
  void setTrackingMode(TrackingMode mode);
  /// Whether the frame is only recorded, not tracked.
  bool record(const ImageFrame& frame);

 private:
  const uint32_t device_id_;
  const std::shared_ptr<CaptureDevice> device_;
  mutable std::mutex mutex_;  ///< guards all below
  std::shared_ptr<Recorder> recorder_;
  bool pause_tracking_ = true;
};

}  // namespace vesk::tracking_runner
