#include "recording/Recordings.h"

#include <algorithm>
#include <stdexcept>

namespace vesk {

Recordings& Recordings::Get() {
  static auto& recordings = *new Recordings;  // never destroyed: threads may ask while the process ends
  return recordings;
}

std::shared_ptr<Recorder> Recordings::start(uint32_t device_id, const std::shared_ptr<CaptureDevice>& device,
                                            const RecordingSettings& settings) {
  std::shared_ptr<Recorder> previous, recorder;
  bool is_complete = false;
  std::unique_lock lock(mutex_);
  const auto latest = std::find_if(recorders_.begin(), recorders_.end(),
                                   [&](const auto& entry) { return entry.first == device_id; });
  if (latest != recorders_.end()) {
    previous = latest->second;
    if (!previous || previous->state() == Recorder::State::Running)
      throw std::runtime_error("TrackingRunner is already recording");
  }
  const auto entry = recorders_.emplace(recorders_.begin(), device_id, nullptr);
  lock.unlock();
  try {
    // Its files are complete before the next may replace them.
    if (previous) is_complete = previous->stop().error.empty();
    recorder = std::make_shared<Recorder>(device, settings);
  } catch (...) {
    lock.lock();
    recorders_.erase(entry);
    throw;
  }
  lock.lock();
  entry->second = recorder;
  // Of those before it, somebody may still ask about the last one that has ended early.
  recorders_.remove_if([&](const auto& other) {
    return other.first == device_id && other.second != recorder && (other.second == previous) == is_complete;
  });
  return recorder;
}

std::optional<RecordingOutcome> Recordings::stop(const std::optional<uint32_t>& device_id,
                                                 const std::optional<std::string>& file_name) {
  std::unique_lock lock(mutex_);
  const auto found = std::find_if(recorders_.begin(), recorders_.end(), [&](const auto& entry) {
    const auto& [id, recorder] = entry;
    if (!recorder || (device_id && device_id != id)) return false;
    return file_name ? file_name == recorder->settings().file_name
                     : device_id || recorder->state() != Recorder::State::Running;
  });
  if (found == recorders_.end()) return std::nullopt;
  const std::shared_ptr<Recorder> recorder = found->second;
  recorders_.erase(found);
  lock.unlock();

  const bool was_complete = recorder->state() == Recorder::State::Complete;
  RecordingOutcome outcome = recorder->stop();
  if (!was_complete || !outcome.error.empty()) return outcome;
  return stop(device_id, file_name);  // an earlier one may have ended early
}

}  // namespace vesk
