#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>

#include "Capture/CaptureDevice.h"
#include "events/EventQueue.h"
#include "recording/FrameRecorder.h"
#include "recording/RecordingSettings.h"

namespace qm {

/// One recording file of a camera.
///
/// Made and fed by the tracking thread, which it never makes wait. Whoever finishes it waits until the file
/// is complete.
class VideoRecorder : public vesk::Event {
 public:
  /// The device must outlive the recorder.
  VideoRecorder(vesk::CaptureDevice& device, const vesk::RecordingSettings& settings);

  /// Throws when there can be no recording.
  void wait_until_open() { writer_.wait_until_open(); }
  bool has_failed() const { return writer_.has_failed(); }

  /// Takes a copy of the frame that the device has just delivered.
  void record(const vesk::ImageFrame& frame);
  /// Those recorded so far.
  uint64_t frames() const { return frames_; }

  /// Completes the file. Nothing when that fails, or when there is none.
  std::optional<vesk::RecordingResult> finish();

 private:
  std::unique_ptr<RecordingFormat> open();

  vesk::CaptureDevice& device_;
  const vesk::RecordingSettings settings_;
  uint64_t frames_ = 0;
  std::filesystem::path path_;  ///< set by the writer
  FrameRecorder writer_;        ///< the last member: its thread uses the others
};

}  // namespace qm
