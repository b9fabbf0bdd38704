#pragma once

#include <memory>
#include <optional>

#include "common/LayerInstance.h"
#include "hand-tracking/ZorvalithTrackingConnection.h"

namespace Zorvalith::OpenXR {

/// Somebody who needs hands: keeps the connection to the tracking service alive and follows its device.
///
/// Has no lock; whoever derives from it calls it under one of its own.
class TrackingConsumer {
 public:
  /// Throws ZorvalithTrackingError.
  explicit TrackingConsumer(const LayerInstance& instance);
  virtual ~TrackingConsumer() = default;
  TrackingConsumer(const TrackingConsumer&) = delete;
  TrackingConsumer& operator=(const TrackingConsumer&) = delete;

 protected:
  /// The current device, or null.
  std::shared_ptr<ZorvalithTrackingDevice> GetDevice();

  /// The device is another one, or sits elsewhere. When this throws, the next `GetDevice` tries again.
  virtual void OnDeviceChanged(const ZorvalithTrackingDevice&) {}

  /// The runtime's time now, which also helps the connection to know how the clocks run. Nothing when the
  /// runtime can't tell.
  std::optional<XrTime> SampleClocks();
  /// The runtime's time now as the connection knows it.
  XrTime EstimateNow() const;

  const LayerInstance& instance_;

 private:
  const std::shared_ptr<ZorvalithTrackingConnection> connection_;
  std::weak_ptr<ZorvalithTrackingDevice> device_;
  uint32_t transformGeneration_ = 0;
};

}  // namespace Zorvalith::OpenXR
