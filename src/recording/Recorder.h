#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "recording/VideoRecorder.h"

namespace vesk {

/// What has become of a recording.
struct RecordingOutcome {
  std::vector<RecordingResult> files;  ///< those with frames, complete and in their order
  std::string error;                   ///< why it has ended before anybody stopped it, or else empty
};

/// Records a camera's frames, to one file or to one after the other.
///
/// `Recordings` makes one for each recording and keeps it until somebody asks what has become of it, which
/// may be after the camera has gone. `record` is called on the tracking thread and never waits for the disk;
/// the rest may be called from any other thread.
class Recorder {
 public:
  /// Starts at once, and waits until the first file is open. Throws when the camera has no calibration or the
  /// file can't be created.
  Recorder(std::shared_ptr<CaptureDevice> device, const RecordingSettings& settings);
  ~Recorder() { stop(); }

  enum class State {
    Running,     ///< takes frames
    Completing,  ///< has ended, but its files are still being written
    Complete
  };

  const RecordingSettings& settings() const { return settings_; }
  State state() const;

  /// Takes the frame that the camera has just delivered, in the size that it reports. False when the
  /// recording has ended: it is complete, or can't go on.
  bool record(const ImageFrame& frame);
  /// The camera runs in another mode now, which the next file will tell.
  void set_tracking_mode(TrackingMode mode);

  /// Ends the recording, if it still runs, before anybody has stopped it. Doesn't wait.
  void end(const std::string& reason);
  /// Ends the recording, if it still runs, and waits until its files are complete.
  RecordingOutcome stop();

 private:
  using File = std::shared_ptr<qm::VideoRecorder>;

  // With the mutex held:
  void end_file();
  void note(const qm::FrameRecorder::Outcome& outcome);

  const RecordingSettings settings_;

  /// Held by whoever waits for the files. After the end, nobody else changes `closed_`. Taken before
  /// `mutex_`.
  std::mutex completion_;

  mutable std::mutex mutex_;               ///< guards all below; never held while the disk works
  std::shared_ptr<CaptureDevice> device_;  ///< let go with the end of the recording
  std::optional<TrackingMode> tracking_mode_;
  File current_;
  std::deque<File> closed_;  ///< those that are still being written
  RecordingOutcome outcome_;
};

}  // namespace vesk
