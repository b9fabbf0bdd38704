#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>

#include "TrackingRunner/Messages.h"

namespace vesk::tracking_runner {

/// The settings of a device, which takes its time to answer. Any thread leaves changes here, in the order in
/// which they were asked for; the auxiliary thread brings them to the device. Any thread reads the present
/// values.
class DeviceSettings {
 public:
  using Change = std::shared_ptr<const Message>;

  /// Replaces an older one of its kind.
  void push(Change change) {
    const std::lock_guard lock(mutex_);
    removeLike(change->type());
    changes_.push_back(std::move(change));
  }
  /// The oldest; empty when there is none.
  Change take() {
    const std::lock_guard lock(mutex_);
    if (changes_.empty()) return nullptr;
    Change oldest = std::move(changes_.front());
    changes_.pop_front();
    return oldest;
  }
  void drop(Message::Type type) {
    const std::lock_guard lock(mutex_);
    removeLike(type);
  }

  /// Held while changes are taken and brought to the device, also by the model selection, so that none is
  /// undone by an older one.
  std::mutex writing;

  // As last seen at the device.
  std::atomic<uint64_t> exposure = 0;
  std::atomic<int32_t> gain = 0;
  std::atomic<uint64_t> led_pulse_width = 0;
  std::atomic<double> frame_rate = 0;

 private:
  void removeLike(Message::Type type) {
    changes_.erase(std::remove_if(changes_.begin(), changes_.end(),
                                  [=](const Change& change) { return change->type() == type; }),
                   changes_.end());
  }

  std::mutex mutex_;  ///< guards the changes
  std::deque<Change> changes_;
};

}  // namespace vesk::tracking_runner
