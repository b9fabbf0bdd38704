#include "recording/Recorder.h"

#include <chrono>
#include <utility>

#include "log/Log.h"

namespace vesk {

Recorder::Recorder(std::shared_ptr<CaptureDevice> device, const RecordingSettings& settings)
    : device_(std::move(device)), settings_(settings) {
  start_recording();
  current_->wait_until_open();
  destruction_thread_ = vesk::platform::Thread("recording ends", [this] { destruction_loop(); });
}

Recorder::~Recorder() {
  if (running_) stop();
}

bool Recorder::record(const ImageFrame& frame) {
  if (!current_ || current_->has_failed()) return false;
  current_->record(frame);
  if (!settings_.frame_count || current_->frames() < *settings_.frame_count) return true;

  finish_recording();
  if (settings_.repeat) start_recording();
  return settings_.repeat;
}

std::vector<RecordingResult> Recorder::stop() {
  VESK_LOG_INFO(console, "Stop recording");
  if (current_) finish_recording();
  running_ = false;
  destruction_thread_.join();
  return finished_;
}

void Recorder::start_recording() { current_ = std::make_shared<qm::VideoRecorder>(*device_, settings_); }

void Recorder::finish_recording() { destruction_queue_.push(std::exchange(current_, nullptr)); }

void Recorder::destruction_loop() {
  for (bool last_turn = false; !last_turn;) {
    last_turn = !running_;  // asked before the queue is emptied: nothing comes after `stop`
    while (const auto recording = destruction_queue_.pop(std::chrono::milliseconds(50))) {
      if (auto result = recording->finish()) finished_.push_back(std::move(*result));
    }
  }
}

}  // namespace vesk
