/*
 * Passes frames to the current file and, when that is full or has failed, closes it and either
 * starts the next or ends the recording. Closed files wait in `closed_` until they are written,
 * and `note` gathers their results in `outcome_` in the order of recording. `end` only closes,
 * while `stop` also waits.
 */
#include "recording/Recorder.h"

#include <algorithm>
#include <utility>

#include "log/Log.h"

namespace vesk {

Recorder::Recorder(std::shared_ptr<CaptureDevice> device, const RecordingSettings& settings)
    : settings_(settings),
      device_(std::move(device)),
      tracking_mode_(settings.tracking_mode),
      current_(std::make_shared<qm::VideoRecorder>(device_, settings_)) {
  current_->wait_until_open();
}

Recorder::State Recorder::state() const {
  const std::lock_guard lock(mutex_);
  if (current_) return State::Running;
  const bool is_complete =
      std::all_of(closed_.begin(), closed_.end(), [](const File& file) { return file->has_ended(); });
  return is_complete ? State::Complete : State::Completing;
}

bool Recorder::record(const ImageFrame& frame) {
  std::unique_lock lock(mutex_);
  // The copies keep both alive while the frame is recorded without the mutex, even if `end` lets
  // go of them meanwhile.
  const std::shared_ptr<CaptureDevice> device = device_;
  const File file = current_;
  lock.unlock();
  if (!file) return false;

  if (!file->has_failed()) {
    file->record(*device, frame);
    if (!settings_.frame_count || file->frames() < *settings_.frame_count) return true;
  }
  lock.lock();
  if (!current_) return false;  // stopped meanwhile
  const bool goes_on = settings_.repeat && !file->has_failed();
  end_file();
  if (goes_on) {
    RecordingSettings settings = settings_;
    // The mode may have changed since the start, while `settings_` stays as it was.
    settings.tracking_mode = tracking_mode_;
    current_ = std::make_shared<qm::VideoRecorder>(device_, settings);
  } else {
    device_.reset();
  }
  return goes_on;
}

void Recorder::set_tracking_mode(TrackingMode mode) {
  const std::lock_guard lock(mutex_);
  tracking_mode_ = mode;
}

void Recorder::end(const std::string& reason) {
  const std::lock_guard lock(mutex_);
  device_.reset();
  if (!current_) return;
  VESK_LOG_INFO(console, "Stop recording");
  outcome_.error = reason;
  end_file();
}

RecordingOutcome Recorder::stop() {
  end("");
  const std::lock_guard waiting(completion_);
  std::unique_lock lock(mutex_);
  for (; !closed_.empty(); closed_.pop_front()) {
    // Stays in the queue while it is being written, so that `state` still sees it; `completion_`
    // keeps a second caller from taking it twice.
    const File file = closed_.front();
    lock.unlock();
    const qm::FrameRecorder::Outcome outcome = file->finish();
    lock.lock();
    note(outcome);
  }
  return outcome_;
}

void Recorder::end_file() {
  current_->close();
  closed_.push_back(std::exchange(current_, nullptr));
  // Stops at the first file that is still being written: `finish` would wait for it, and later
  // ones must not overtake it.
  for (; !closed_.empty() && closed_.front()->has_ended(); closed_.pop_front())
    note(closed_.front()->finish());
}

void Recorder::note(const qm::FrameRecorder::Outcome& outcome) {
  if (outcome.file.frames > 0) outcome_.files.push_back(outcome.file);
  if (outcome_.error.empty()) outcome_.error = outcome.error;
}

}  // namespace vesk
