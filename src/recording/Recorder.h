#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "platform/Thread.h"
#include "recording/VideoRecorder.h"

namespace vesk {

/// Records a camera's frames, to one file or to one after the other.
///
/// A tracking runner has one while it records. `record` is called on the tracking thread and never waits for
/// the disk; files are opened and completed on other threads. The constructor waits until the first file is
/// open, `stop` and the destructor until all are complete. So don't call them on the tracking thread or while
/// holding a lock that it takes: only move the pointer to the recorder in and out under the lock.
class Recorder {
 public:
  /// Starts at once. Throws when the camera has no calibration or the file can't be created.
  Recorder(std::shared_ptr<CaptureDevice> device, const RecordingSettings& settings);
  ~Recorder();

  /// Takes the frame that the camera has just delivered, in the size that it reports. False when the
  /// recording has ended: it is complete, or can't go on.
  bool record(const ImageFrame& frame);

  /// Ends the recording and returns its files, each complete, in their order. Call it once.
  std::vector<RecordingResult> stop();

 private:
  void start_recording();
  void finish_recording();
  /// Completes the finished files, one by one.
  void destruction_loop();

  const std::shared_ptr<CaptureDevice> device_;
  const RecordingSettings settings_;
  std::shared_ptr<qm::VideoRecorder> current_;

  EventQueue<qm::VideoRecorder> destruction_queue_{"destruction_queue"};
  std::atomic<bool> running_ = true;
  std::vector<RecordingResult> finished_;  // belongs to the destruction thread while that runs
  platform::Thread destruction_thread_;
};

}  // namespace vesk
