/*
 * Searches frames for markers on a worker thread, so that whoever queues them needn't wait for the
 * detection. The worker pops events, skips all but one in `frequency_`, and hands the markers it
 * finds to the callback on its own thread.
 */
#include "fiducial_tracker/Tracker.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "Calibration/KbRad4.h"
#include "Metrics/ScopeTimingRegistry.h"
#include "config/Config.h"
#include "fiducial_tracker/MarkerDetector.h"
#include "log/Log.h"

namespace qm::fiducial {

using namespace std::chrono_literals;
using vesk::ScopedTiming;
using vesk::Value;

// Compares bits in the pose, so 0.0 and -0.0 differ there. The timestamp is left out.
bool operator==(const Data& a, const Data& b) {
  return a.id == b.id && a.error == b.error &&
         std::memcmp(&a.rotation, &b.rotation, sizeof a.rotation) == 0 &&
         std::memcmp(&a.translation, &b.translation, sizeof a.translation) == 0;
}

Tracker::Tracker(int32_t deviceId, Callback callback) : deviceId_(deviceId), callback_(std::move(callback)) {
  VESK_LOG_INFO(console, "Constructing Fiducial Tracker");
  const auto own = vesk::Config::Reread().getOptional<Value>(vesk::settings::kFiducialTracker.key);
  if (!own) throw std::runtime_error("Fiducial tracker constructor: No config data");

  // At least 1, because `run` divides by it.
  frequency_ = std::max(1, own->getOr("frequency", 1));
  detector_ = std::make_unique<MarkerDetector>(*own);
  // Comes last: the worker uses `frequency_` and `detector_` at once.
  worker_ = vesk::platform::Thread("markers", [this] { run(); });
}

Tracker::~Tracker() {
  // Cleared before the push, or the woken worker could go back to waiting. Frames still queued are
  // not searched.
  running_ = false;
  queue_.push(std::make_shared<EventIn>(nullptr, cv::Mat(), 0));  // wakes the worker
  worker_.join();
}

void Tracker::run() {
  int32_t count = 0;
  auto reported = std::chrono::steady_clock::now();
  while (running_) {
    const std::shared_ptr<EventIn> event = queue_.pop(200ms);
    if (!event || !running_) continue;
    // With a frequency of 3 the count goes 1, 2, 0, so the third, sixth and ninth frames are
    // searched.
    count = (count + 1) % frequency_;
    if (count != 0) continue;

    // A failure, in the callback too, costs this one frame and the loop goes on.
    try {
      detect(*event);
    } catch (const std::exception& error) {
      VESK_LOG_ERROR(console, "Failed to look for markers: {}", error.what());
    }
    if (std::chrono::steady_clock::now() - reported > 1s) {
      vesk::ScopeTimingRegistry::instance().report();
      reported = std::chrono::steady_clock::now();
    }
  }
}

void Tracker::detect(const EventIn& event) {
  // An empty calibration gives null here as well.
  const auto* calibration = dynamic_cast<const KbRad4*>(event.calibration.get());
  if (!calibration) return;  // of the other camera models markers have no pose

  const ScopedTiming timing("fiducial_tracker", 60);
  std::vector<Data> markers = detector_->detect(event.image, calibration->cameras().at(0));
  if (markers.empty()) return;

  for (Data& marker : markers) marker.timestamp = event.timestamp;
  const ScopedTiming callbackTiming("callback", 60);
  // The next frame isn't popped before this returns.
  callback_(std::move(markers), event);
}

}  // namespace qm::fiducial
