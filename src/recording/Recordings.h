#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "recording/Recorder.h"

namespace vesk {

/// The recordings of all cameras: each until somebody asks what has become of it, which may be after its
/// camera has gone. Any thread may call it; nothing waits for the disk but what says so.
class Recordings {
 public:
  /// The one of this process.
  static Recordings& Get();

  /// Waits until the recording's file is open. Throws when the camera is being recorded already, and what
  /// `Recorder` throws.
  std::shared_ptr<Recorder> start(uint32_t device_id, const std::shared_ptr<CaptureDevice>& device,
                                  const RecordingSettings& settings);

  /// Ends the latest recording of that camera and with that name, and waits until its files are complete.
  /// Either may be left open. Without both it ends none, but tells of one that has ended early. Empty when
  /// there is none, or when it has come to its planned end and is complete.
  std::optional<RecordingOutcome> stop(const std::optional<uint32_t>& device_id,
                                       const std::optional<std::string>& file_name = {});

 private:
  std::mutex mutex_;  // guards the list
  /// Each with its camera, the latest first; null while it starts.
  std::list<std::pair<uint32_t, std::shared_ptr<Recorder>>> recorders_;
};

}  // namespace vesk
