/*
 * Shares one recorder between the threads that start or end a recording and the thread that hands
 * in frames. The mutex guards the pointer and the pause flag, while starting a recorder, recording
 * a frame and the final stop happen outside it.
 */
#include "TrackingRunner/CameraRecording.h"

#include <utility>

namespace vesk::tracking_runner {

CameraRecording::~CameraRecording() {
  end();
  if (recorder_) recorder_->stop();
}

void CameraRecording::start(const RecordingSettings& settings, bool pause_tracking) {
  std::shared_ptr<Recorder> recorder = Recordings::Get().start(device_id_, device_, settings);
  const std::lock_guard lock(mutex_);
  recorder_ = std::move(recorder);
  pause_tracking_ = pause_tracking;
}

void CameraRecording::end() {
  const std::lock_guard lock(mutex_);
  if (recorder_) recorder_->end("The camera has gone");
}

Recorder::State CameraRecording::state() const {
  const std::lock_guard lock(mutex_);
  return recorder_ ? recorder_->state() : Recorder::State::Complete;
}

void CameraRecording::setTrackingMode(TrackingMode mode) {
  const std::lock_guard lock(mutex_);
  if (recorder_) recorder_->set_tracking_mode(mode);
}

bool CameraRecording::record(const ImageFrame& frame) {
  std::unique_lock lock(mutex_);
  // This copy keeps the recorder alive if `start` replaces it meanwhile. Without a recorder the
  // result is false, so the frame is tracked.
  const std::shared_ptr<Recorder> recorder = recorder_;
  const bool pause_tracking = pause_tracking_;
  lock.unlock();
  return recorder && recorder->record(frame) && pause_tracking;
}

}  // namespace vesk::tracking_runner
