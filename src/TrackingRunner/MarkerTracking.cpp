/*
 * Feeds copies of camera images to a marker tracker and brings its findings back to the tracking
 * thread. enable has the tracker built on another thread, and process takes it over at the first
 * frame after it's ready. The tracker's callback only pushes a message to the queue, and applying
 * that message leads to report.
 */
#include "TrackingRunner/MarkerTracking.h"

#include <chrono>
#include <opencv2/core.hpp>
#include <utility>

#include "HandTracker/preprocessing/Orientation.h"
#include "log/Log.h"

namespace vesk::tracking_runner {
namespace {

struct MarkerImage : qm::fiducial::EventIn {
  // The base is built before the member, so the calibration is read before source is moved from.
  MarkerImage(Source source, cv::Mat image, int64_t timestamp)
      : EventIn(source.calibration, std::move(image), timestamp), source(std::move(source)) {}

  const Source source;
};

/// The frame itself is put upright later. A copy.
cv::Mat firstUprightImage(const ImageFrame& frame, ImageTurn turn) {
  // The images lie below one another in one matrix: 960 rows with two images make 480 each. In a
  // turned frame the last one is taken, here rows 480 to 959.
  const int rows = frame.matrix.rows / frame.image_count;
  const int first = turn == ImageTurn::None ? 0 : frame.image_count - 1;
  cv::Mat image = frame.matrix.rowRange(first * rows, (first + 1) * rows).clone();
  if (turn == ImageTurn::Half) turnHalf(image);
  return image;
}

}  // namespace

void MarkerTracking::enable() {
  wanted_ = true;
  // A tracker still being built is kept, so enabling twice in a row doesn't start a second one.
  if (next_.valid()) return;
  const auto id = static_cast<int32_t>(state_.deviceIds().front());
  next_ = std::async(std::launch::async, [id, &messages = state_.messages] {
    const auto push = [&messages](std::vector<qm::fiducial::Data> markers,
                                  const qm::fiducial::EventIn& image) {
      messages.push(std::make_shared<FiducialsDetectedMessage>(
          MarkersFound{std::move(markers), static_cast<const MarkerImage&>(image).source}));
    };
    return std::make_unique<qm::fiducial::Tracker>(id, push);
  });
}

void MarkerTracking::disable() {
  wanted_ = false;
  tracker_.reset();
}

void MarkerTracking::adopt() {
  if (!next_.valid() || next_.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
  try {
    // get leaves next_ invalid even when it throws, so a later enable can try again.
    Tracker tracker = next_.get();
    // If disable was called during the construction, the new tracker is destroyed here.
    if (wanted_) tracker_ = std::move(tracker);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Failed to initialise marker tracker: {}", error.what());
  }
}

void MarkerTracking::process(const ImageFrame& frame, int64_t timestamp) {
  adopt();
  if (!tracker_ || frame.dark || frame.image_count == 0) return;
  tracker_->process(std::make_shared<MarkerImage>(
      state_.source(), firstUprightImage(frame, state_.device->image_turn()), timestamp));
}

void MarkerTracking::report(const MarkersFound& found) {
  // Findings can still be in the queue when disable is called.
  if (!tracker_) return;
  // All models see the camera's markers.
  for (const uint32_t id : state_.deviceIds())
    state_.listener.onFiducialsDetected(id, found.markers, found.source);
}

}  // namespace vesk::tracking_runner
