#include <utility>

#include "core_layer/CoreLayer.h"
#include "log/Log.h"

namespace vesk {

TransformSet CoreLayer::withMountCorrection(const TrackingRunner::Source& source) const {
  TransformSet transforms = source.transforms;
  transforms.mountCorrection =
      GetMountCorrectionTransform(source.calibration, source.device_type, source.tracking_mode);
  return transforms;
}

void CoreLayer::onStatusChanged(uint32_t device_id, TrackingRunner::StatusReason reason,
                                const TrackingRunner& runner) {
  const std::lock_guard lock(status_order_);
  const TrackingRunner::Source source = runner.source();
  if (source.calibration)
    core_out_.push(std::make_shared<CoreCalibEvent>(CalibEvent(device_id, source.calibration),
                                                    withMountCorrection(source)));

  TrackingRunner::Status status = runner.status();
  const auto event = std::make_shared<TrackingStatus>();
  event->device_id = device_id;
  if (reason == TrackingRunner::StatusReason::ModelSelected) event->tracking_mode = status.tracking_mode;
  event->camera_orientation = status.camera_orientation;
  event->image_mask = status.image_mask;
  event->images_on = status.images_on;
  event->tracking = status.tracking;
  event->auto_exposure_enabled = status.auto_exposure_enabled;
  event->can_track = status.can_track;
  event->error = std::move(status.error);
  core_out_.push(event);
}

void CoreLayer::onTrackingEvent(uint32_t device_id, const TrackingResult& result, float device_frame_rate,
                                const TrackingRunner::Source& source) {
  core_out_.push(std::make_shared<CoreTrackingEvent>(
      TrackingEvent(device_id, result, device_frame_rate, withMountCorrection(source))));
  frame_rate_metric_.update(result.event().frame_rate);
  frame_id_metric_.update(result.event().info.frame_id);
}

void CoreLayer::onImageEvent(uint32_t device_id, const FrameInfo& info, const cv::Mat& image,
                             const std::shared_ptr<const UndistortionTable>& undistortion,
                             const std::shared_ptr<const Calibration>& calibration) {
  core_out_.push(
      std::make_shared<CoreImageEvent>(ImageEvent(device_id, info, image, undistortion, calibration)));
  frame_timestamp_metric_.update(info.timestamp);
}

void CoreLayer::onIMUEvent(uint32_t device_id, const ImuSample& sample) {
  core_out_.push(std::make_shared<CoreIMUEvent>(IMUEvent(device_id, sample)));
}

void CoreLayer::onFiducialsDetected(uint32_t device_id, const std::vector<qm::fiducial::Data>& markers,
                                    const TrackingRunner::Source& source) {
  core_out_.push(
      std::make_shared<CoreFiducialEvent>(FiducialEvent(device_id, markers, withMountCorrection(source))));
}

void CoreLayer::onDeviceTemperature(uint32_t device_id, const std::vector<float>& temperatures) {
  core_out_.push(std::make_shared<DeviceTemperatureEvent>(device_id, temperatures));
}

void CoreLayer::onVideoStreamError(uint32_t device_id) {
  if (observer_) observer_->onVideoStreamError(device_id);
}

void CoreLayer::onVideoStreamResumed(uint32_t device_id) {
  if (observer_) observer_->onVideoStreamResumed(device_id);
}

void CoreLayer::onBrokenDeviceDetected(uint32_t device_id) {
  if (!RebootDevice(device_id))
    VESK_LOG_ERROR(console, "RebootDevice request is not supported for device id: {}", device_id);
}

void CoreLayer::onDevicesChanged() { devices_changed_ = true; }

void CoreLayer::onDeviceClosed(uint32_t /*device_id*/) { device_layer_.OnDeviceChange(); }

}  // namespace vesk
