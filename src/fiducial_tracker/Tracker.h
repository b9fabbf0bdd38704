#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <utility>
#include <vector>

#include "Calibration/Calibration.h"
#include "events/EventQueue.h"
#include "platform/Thread.h"

namespace qm::fiducial {

class MarkerDetector;

/// A marker in one image, placed relative to camera 0: x to the left, y along the optical axis, z down.
struct Data {
  int32_t id = 0;
  int64_t timestamp = 0;  ///< of the image
  double error = 0;       ///< how badly the pose explains the image
  std::array<float, 4> rotation{};
  std::array<float, 3> translation{};  ///< millimetres
};

/// Whether two reports say the same, whenever they were made.
bool operator==(const Data& a, const Data& b);
inline bool operator!=(const Data& a, const Data& b) { return !(a == b); }

/// The image of camera 0, upright, 8 bits a pixel. Nobody else may write to its pixels.
class EventIn : public vesk::Event {
 public:
  EventIn(std::shared_ptr<const vesk::Calibration> calibration, cv::Mat image, int64_t timestamp)
      : calibration(std::move(calibration)), image(std::move(image)), timestamp(timestamp) {}

  /// Markers are only worth looking for while they are fresh.
  std::chrono::nanoseconds remainingValidity() const override {
    return created_ + std::chrono::milliseconds(20) - std::chrono::steady_clock::now();
  }

  const std::shared_ptr<const vesk::Calibration> calibration;
  const cv::Mat image;
  const int64_t timestamp;

 private:
  const std::chrono::steady_clock::time_point created_ = std::chrono::steady_clock::now();
};

/// Looks for markers in the images of one device.
///
/// Exists while marker tracking is switched on. `process` belongs to the tracking thread and never waits for
/// a search: that runs on a thread of the tracker's own, which skips images rather than fall behind. The
/// callback is called there, with the markers of one image, at least one, and that image; it must not destroy
/// the tracker.
class Tracker {
 public:
  using Callback = std::function<void(std::vector<Data> markers, const EventIn& image)>;

  /// Reads "fiducial_tracker" in the hand tracker's settings. Throws when a setting is missing or wrong.
  Tracker(int32_t deviceId, Callback callback);
  ~Tracker();
  Tracker(const Tracker&) = delete;
  Tracker& operator=(const Tracker&) = delete;

  int32_t deviceId() const { return deviceId_; }

  void process(std::shared_ptr<EventIn> image) { queue_.push(std::move(image)); }

 private:
  void run();
  void detect(const EventIn& event);

  const int32_t deviceId_;
  const Callback callback_;
  std::atomic<bool> running_ = true;
  vesk::EventQueue<EventIn> queue_{"fiducial_in"};
  int32_t frequency_ = 1;                     ///< Of so many images one is searched.
  std::unique_ptr<MarkerDetector> detector_;  ///< Used by the worker only.
  vesk::platform::Thread worker_;
};

}  // namespace qm::fiducial
