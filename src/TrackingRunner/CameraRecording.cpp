#include "TrackingRunner/CameraRecording.h"

#include <stdexcept>
#include <utility>

namespace vesk::tracking_runner {

void CameraRecording::start(const RecordingSettings& settings, bool pause_tracking) {
  std::unique_ptr<Recorder> finished;  // waits for its files, so it goes without the lock
  {
    const std::lock_guard lock(mutex_);
    if (recorder_ || starting_) throw std::runtime_error("TrackingRunner is already recording");
    starting_ = true;
    finished = std::move(finished_);
  }
  finished.reset();

  std::unique_ptr<Recorder> recorder = open(settings);
  const std::lock_guard lock(mutex_);
  starting_ = false;
  pause_tracking_ = pause_tracking;
  recorder_ = std::move(recorder);
}

std::unique_ptr<Recorder> CameraRecording::open(const RecordingSettings& settings) {
  try {
    return std::make_unique<Recorder>(device_, settings);
  } catch (...) {
    const std::lock_guard lock(mutex_);
    starting_ = false;
    throw;
  }
}

std::vector<RecordingResult> CameraRecording::stop() {
  std::unique_ptr<Recorder> recorder;
  {
    const std::lock_guard lock(mutex_);
    recorder = std::move(recorder_);
  }
  if (!recorder) throw std::runtime_error("TrackingRunner is not recording");
  return recorder->stop();
}

bool CameraRecording::isRunning() const {
  const std::lock_guard lock(mutex_);
  return recorder_ != nullptr;
}

bool CameraRecording::record(const ImageFrame& frame) {
  const std::lock_guard lock(mutex_);
  if (!recorder_) return false;
  if (recorder_->record(frame)) return pause_tracking_;
  finished_ = std::move(recorder_);
  return false;
}

}  // namespace vesk::tracking_runner
