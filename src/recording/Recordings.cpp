#include "recording/Recordings.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace vesk {

Recordings& Recordings::Get() {
  static auto& recordings = *new Recordings;  // never destroyed: threads may ask while the process ends
  return recordings;
}

std::shared_ptr<Recorder> Recordings::start(uint32_t device_id, const std::shared_ptr<CaptureDevice>& device,
                                            const RecordingSettings& settings) {
  std::shared_ptr<Recorder> previous;
  {
    const std::lock_guard lock(mutex_);
    const auto [entry, is_first] = recorders_.try_emplace(device_id);
    if (!is_first && (!entry->second || entry->second->is_running()))
      throw std::runtime_error("TrackingRunner is already recording");
    previous = std::move(entry->second);
  }
  if (previous) previous->stop();  // its files are complete before the next may replace them

  std::shared_ptr<Recorder> recorder;
  try {
    recorder = std::make_shared<Recorder>(device, settings);
  } catch (...) {
    const std::lock_guard lock(mutex_);
    recorders_.erase(device_id);
    throw;
  }
  const std::lock_guard lock(mutex_);
  return recorders_[device_id] = recorder;
}

bool Recordings::contains(uint32_t device_id) const {
  const std::lock_guard lock(mutex_);
  return recorders_.count(device_id) > 0;
}

std::optional<uint32_t> Recordings::find_ended() const {
  const std::lock_guard lock(mutex_);
  const auto last = std::find_if(recorders_.rbegin(), recorders_.rend(), [](const auto& entry) {
    return entry.second && !entry.second->is_running();
  });
  return last == recorders_.rend() ? std::nullopt : std::optional(last->first);
}

RecordingOutcome Recordings::stop(uint32_t device_id, const std::optional<std::string>& file_name) {
  std::shared_ptr<Recorder> recorder;
  {
    const std::lock_guard lock(mutex_);
    const auto entry = recorders_.find(device_id);
    if (entry != recorders_.end()) recorder = entry->second;
    if (!recorder) throw std::runtime_error("TrackingRunner is not recording");
    if (file_name && file_name != recorder->settings().file_name)
      throw std::runtime_error("TrackingRunner is not recording " + *file_name);
    recorders_.erase(entry);
  }
  const bool was_running = recorder->is_running();
  RecordingOutcome outcome = recorder->stop();
  if (!was_running && outcome.error.empty()) throw std::runtime_error("TrackingRunner is not recording");
  return outcome;
}

}  // namespace vesk
