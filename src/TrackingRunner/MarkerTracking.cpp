#include "TrackingRunner/MarkerTracking.h"

#include <chrono>
#include <utility>

#include "log/Log.h"

namespace vesk::tracking_runner {

void MarkerTracking::enable() {
  wanted_ = true;
  if (next_.valid()) return;
  const auto id = static_cast<int32_t>(state_.deviceIds().front());
  next_ = std::async(std::launch::async, [id, &messages = state_.messages] {
    return std::make_unique<qm::fiducial::Tracker>(id, [&](std::vector<qm::fiducial::Data> markers) {
      messages.push(std::make_shared<FiducialsDetectedMessage>(std::move(markers)));
    });
  });
}

void MarkerTracking::disable() {
  wanted_ = false;
  tracker_.reset();
}

void MarkerTracking::adopt() {
  if (!next_.valid() || next_.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
  try {
    Tracker tracker = next_.get();
    if (wanted_) tracker_ = std::move(tracker);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Failed to initialise marker tracker: {}", error.what());
  }
}

void MarkerTracking::process(const ImageFrame& frame, int64_t timestamp) {
  adopt();
  if (!tracker_ || frame.dark || frame.image_count == 0) return;
  tracker_->setInverted(state_.currentStatus().camera_orientation == CameraOrientation::FixedInverted);
  const cv::Mat first_camera = frame.matrix.rowRange(0, frame.matrix.rows / frame.image_count);
  tracker_->process(
      std::make_shared<qm::fiducial::EventIn>(state_.currentCalibration(), first_camera.clone(), timestamp));
}

void MarkerTracking::report(const std::vector<qm::fiducial::Data>& markers) {
  if (!tracker_) return;
  state_.listener.onFiducialsDetected(static_cast<uint32_t>(tracker_->deviceId()), markers, state_.source());
}

}  // namespace vesk::tracking_runner
