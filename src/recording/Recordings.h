#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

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

  /// The camera whose recording is to be stopped or told of, which may have gone: the preferred one, else one
  /// whose recording has the given name, or has ended early and not begun anew.
  std::optional<uint32_t> find(const std::optional<uint32_t>& preferred,
                               const std::optional<std::string>& file_name = {}) const;

  /// Ends the camera's recording and waits until its files are complete. Throws when there is none, when it
  /// has come to its planned end, or when `file_name` isn't the one that it was started with.
  RecordingOutcome stop(uint32_t device_id, const std::optional<std::string>& file_name = {});

 private:
  using Recorders = std::map<uint32_t, std::shared_ptr<Recorder>>;

  std::shared_ptr<Recorder> take(uint32_t device_id, const std::optional<std::string>& file_name);

  mutable std::mutex mutex_;  // guards both
  Recorders recorders_;       // the latest of each camera; null while one starts
  /// Those whose camera has been recorded anew before anybody asked. The latest is told first.
  Recorders ended_early_;
};

}  // namespace vesk
