#pragma once

#include <mutex>
#include <shared_mutex>
#include <utility>

#include "TrackingRunner/TrackingRunner.h"

namespace vesk::tracking_runner {

/// Hands the reports of a runner to its listener until the runner leaves. Its threads may take long to end
/// after that, and another runner may have its device by then.
class ReportGate final : public TrackingRunner::Listener {
 public:
  using Listener = TrackingRunner::Listener;

  explicit ReportGate(Listener& listener) : listener_(listener) {}

  /// Waits for reports that are being made; none follows.
  void close() {
    const std::lock_guard lock(mutex_);
    open_ = false;
  }

  void onStatusChanged(uint32_t id, TrackingRunner::StatusReason reason,
                       const TrackingRunner& runner) override {
    pass(&Listener::onStatusChanged, id, reason, runner);
  }
  void onTrackingEvent(uint32_t id, const TrackingResult& result, float device_frame_rate,
                       const TrackingRunner::Source& source) override {
    pass(&Listener::onTrackingEvent, id, result, device_frame_rate, source);
  }
  void onImageEvent(uint32_t id, const FrameInfo& info, const cv::Mat& image,
                    const std::shared_ptr<const UndistortionTable>& undistortion,
                    const std::shared_ptr<const Calibration>& calibration) override {
    pass(&Listener::onImageEvent, id, info, image, undistortion, calibration);
  }
  void onIMUEvent(uint32_t id, const ImuSample& sample) override { pass(&Listener::onIMUEvent, id, sample); }
  void onFiducialsDetected(uint32_t id, const std::vector<qm::fiducial::Data>& markers,
                           const TrackingRunner::Source& source) override {
    pass(&Listener::onFiducialsDetected, id, markers, source);
  }
  void onDeviceTemperature(uint32_t id, const std::vector<float>& temperatures) override {
    pass(&Listener::onDeviceTemperature, id, temperatures);
  }
  void onVideoStreamError(uint32_t id) override { pass(&Listener::onVideoStreamError, id); }
  void onVideoStreamResumed(uint32_t id) override { pass(&Listener::onVideoStreamResumed, id); }
  void onBrokenDeviceDetected(uint32_t id) override { pass(&Listener::onBrokenDeviceDetected, id); }
  void onDevicesChanged() override { pass(&Listener::onDevicesChanged); }
  void onDeviceClosed(uint32_t id) override { pass(&Listener::onDeviceClosed, id); }

 private:
  template <typename Report, typename... Args>
  void pass(Report report, const Args&... args) {
    const std::shared_lock lock(mutex_);  // shared: the runner's threads don't wait for one another
    if (open_) (listener_.*report)(args...);
  }

  Listener& listener_;
  std::shared_mutex mutex_;
  bool open_ = true;  // guarded by mutex_
};

}  // namespace vesk::tracking_runner
