#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

#include "Capture/CaptureDevice.h"
#include "recording/FrameRecorder.h"
#include "recording/RecordingSettings.h"

namespace qm {

/// One recording file of a camera.
///
/// Made and fed by the tracking thread, which it never makes wait. Whoever finishes it waits until the file
/// is complete.
class VideoRecorder {
 public:
  /// Keeps the device only until the file is open.
  VideoRecorder(const std::shared_ptr<vesk::CaptureDevice>& device, const vesk::RecordingSettings& settings);

  /// Throws when there can be no recording.
  void wait_until_open() { writer_.wait_until_open(); }
  bool has_failed() const { return writer_.has_failed(); }

  /// Takes a copy of the frame that the device has just delivered.
  void record(const vesk::CaptureDevice& device, const vesk::ImageFrame& frame);
  /// Those recorded so far.
  uint64_t frames() const { return frames_; }

  /// Ends the recording without waiting for the disk.
  void close() { writer_.close(); }
  /// Whether `finish` no longer waits.
  bool has_ended() const { return writer_.has_ended(); }
  /// Completes the file.
  FrameRecorder::Outcome finish();

 private:
  std::unique_ptr<RecordingFormat> open(const vesk::CaptureDevice& device);

  const vesk::RecordingSettings settings_;
  uint64_t frames_ = 0;
  uint64_t frame_time_ = 0;  ///< of the last one
  FrameRecorder writer_;     ///< the last member: its thread uses the others
};

}  // namespace qm
