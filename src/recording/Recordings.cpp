#include "recording/Recordings.h"

#include <stdexcept>
#include <utility>

namespace vesk {
namespace {

bool is_meant(const std::shared_ptr<Recorder>& recorder, const std::optional<std::string>& file_name) {
  return recorder && (!file_name || file_name == recorder->settings().file_name);
}

}  // namespace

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
  // Its files are complete before the next may replace them.
  if (previous && !previous->stop().error.empty()) {
    const std::lock_guard lock(mutex_);
    ended_early_[device_id] = std::move(previous);
  }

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

std::optional<uint32_t> Recordings::find(const std::optional<uint32_t>& preferred,
                                         const std::optional<std::string>& file_name) const {
  const std::lock_guard lock(mutex_);
  std::optional<uint32_t> found;
  for (const Recorders* recorders : {&ended_early_, &recorders_}) {
    for (const auto& [device_id, recorder] : *recorders) {
      if (!is_meant(recorder, file_name) || recorder->is_complete()) continue;
      if (device_id == preferred || (file_name && recorder->is_running())) return device_id;
      const auto latest = recorders_.find(device_id);  // is stopped before one that has ended
      const bool runs =
          latest != recorders_.end() && is_meant(latest->second, file_name) && latest->second->is_running();
      if (!runs) found = device_id;
    }
  }
  return found;
}

std::shared_ptr<Recorder> Recordings::take(uint32_t device_id, const std::optional<std::string>& file_name) {
  const std::lock_guard lock(mutex_);
  for (Recorders* recorders : {&recorders_, &ended_early_}) {
    const auto found = recorders->find(device_id);
    if (found != recorders->end() && is_meant(found->second, file_name))
      return std::move(recorders->extract(found).mapped());
  }
  const bool is_other = file_name && recorders_.count(device_id) > 0;
  throw std::runtime_error("TrackingRunner is not recording" + (is_other ? " " + *file_name : ""));
}

RecordingOutcome Recordings::stop(uint32_t device_id, const std::optional<std::string>& file_name) {
  const std::shared_ptr<Recorder> recorder = take(device_id, file_name);
  const bool was_running = recorder->is_running();
  RecordingOutcome outcome = recorder->stop();
  if (was_running || !outcome.error.empty()) return outcome;
  return stop(device_id, file_name);  // the one before may have ended early
}

}  // namespace vesk
