/*
 * Packs measurements into records that own or share all they need, so a consumer on another thread
 * can read them after the producer has moved on. The constructors take the payload over once; the
 * freshness of a `FreshEvent` counts from `created`, by default the moment of construction.
 * `CoreTrackingEvent`, `CoreImageEvent` and `CoreIMUEvent` pass on the validity of the record they
 * wrap, and `EventQueue::push` uses it to drop what has run out.
 */
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <utility>
#include <vector>

#include "Calibration/TransformSet.h"
#include "Calibration/UndistortionTable.h"
#include "Capture/CaptureDevice.h"
#include "DataStructures/FrameInfo.h"
#include "DataStructures/TrackingResult.h"
#include "VeskC/VeskC.h"
#include "events/EventQueue.h"
#include "fiducial_tracker/Tracker.h"

/// What a device has measured, as it passes through the layers. The events of the core layer and of the
/// client layer carry copies of these records; pixels, tables and calibrations are shared.
namespace vesk {

/// Something that is only worth delivering while it is fresh: for 20 ms after it was made.
class FreshEvent : public Event {
 public:
  using Clock = std::chrono::steady_clock;

  // Falls below zero with age: a record made 15 ms ago has 5 ms left, one made 25 ms ago has -5
  // ms. `EventQueue::push` takes zero or less as stale. The steady clock keeps changes of the
  // system time out of this.
  std::chrono::nanoseconds remainingValidity() const override {
    return created + std::chrono::milliseconds(20) - Clock::now();
  }

  // Queue records in the order of this time. `EventQueue::push` checks from the oldest queued
  // entry and stops at the first fresh one, so an older record behind a fresher one isn't dropped
  // until that one has gone.
  Clock::time_point created;

 protected:
  explicit FreshEvent(Clock::time_point created) : created(created) {}
};

struct TrackingEvent : FreshEvent {
  TrackingEvent(uint32_t device_id, const TrackingResult& result, float device_frame_rate,
                const TransformSet& transforms, Clock::time_point created = Clock::now())
      : FreshEvent(created),
        device_id(device_id),
        frame_id(result.event().info.frame_id),
        timestamp(result.event().info.timestamp),
        tracking_frame_id(result.event().tracking_frame_id),
        hand_count(std::min<uint32_t>(result.event().hand_count, TrackingResult::kMaxHands)),
        frame_rate(result.event().frame_rate),
        device_frame_rate(device_frame_rate),
        transforms(transforms) {
    // Relies on `hand_count` being limited to `kMaxHands` in the initializers, which run before
    // this; a larger count would write past the array. Entries from `hand_count` on stay zero.
    std::copy_n(result.hands(), hand_count, hands);
  }

  uint32_t device_id;
  int64_t frame_id;
  int64_t timestamp;
  int64_t tracking_frame_id;
  uint32_t hand_count;
  float frame_rate;         ///< of the hands
  float device_frame_rate;  ///< of the camera
  VESK_HAND hands[TrackingResult::kMaxHands]{};
  TransformSet transforms;
};

struct ImageEvent : FreshEvent {
  ImageEvent(uint32_t device_id, const FrameInfo& info, cv::Mat image,
             std::shared_ptr<const UndistortionTable> undistortion,
             std::shared_ptr<const Calibration> calibration, Clock::time_point created = Clock::now())
      : FreshEvent(created),
        device_id(device_id),
        info(info),
        image(std::move(image)),
        undistortion(std::move(undistortion)),
        calibration(std::move(calibration)) {}

  uint32_t device_id;
  FrameInfo info;
  // Copying a `cv::Mat` copies its header only, so a write through one copy of the event would
  // show in all of them.
  cv::Mat image;  ///< both cameras, the first on top; the frame's own pixels
  std::shared_ptr<const UndistortionTable> undistortion;
  std::shared_ptr<const Calibration> calibration;  ///< may be empty
};

struct IMUEvent : FreshEvent {
  IMUEvent(uint32_t device_id, const ImuSample& sample, Clock::time_point created = Clock::now())
      : FreshEvent(created), device_id(device_id), sample(sample) {}

  uint32_t device_id;
  ImuSample sample;
};

// Derives from `Event` directly and so never runs out: a calibration waits in a queue until it is
// popped, however late.
struct CalibEvent : Event {
  CalibEvent(uint32_t device_id, std::shared_ptr<const Calibration> calibration)
      : device_id(device_id), calibration(std::move(calibration)) {}

  uint32_t device_id;
  std::shared_ptr<const Calibration> calibration;
};

struct FiducialEvent : FreshEvent {
  FiducialEvent(uint32_t device_id, std::vector<qm::fiducial::Data> markers, const TransformSet& transforms,
                Clock::time_point created = Clock::now())
      : FreshEvent(created), device_id(device_id), markers(std::move(markers)), transforms(transforms) {}

  uint32_t device_id;
  std::vector<qm::fiducial::Data> markers;
  TransformSet transforms;
};

// `CoreHeadPoseEvent` doesn't pass on this validity, so a wrapped pose isn't dropped for its age;
// the 20 ms count only for whoever asks the record itself.
struct HeadPoseEvent : FreshEvent {
  HeadPoseEvent(uint32_t device_id, const VESK_HEAD_POSE_EVENT& pose, const TransformSet& transforms,
                Clock::time_point created = Clock::now())
      : FreshEvent(created), device_id(device_id), pose(pose), transforms(transforms) {}

  uint32_t device_id;
  VESK_HEAD_POSE_EVENT pose;
  TransformSet transforms;
};

}  // namespace vesk
