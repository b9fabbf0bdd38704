#pragma once

#include <optional>
#include <string>

#include "DataStructures/TrackingMode.h"

namespace vesk {

class Value;

/// Which camera was recorded, and how it was used, as far as that is known. Stands beside its calibration in
/// the text of that, where readers who don't know it pass over it.
struct RecordedCamera {
  RecordedCamera() = default;
  /// Nothing is known of recordings from before there was this.
  explicit RecordedCamera(const Value& calibration);
  void add_to(Value& calibration) const;

  std::string type;  ///< `CaptureDevice::get_device_type`
  std::optional<double> fps;
  std::optional<TrackingMode> tracking_mode;
  /// The images are as the sensors saw them, but the calibration is that of the images turned upright.
  std::optional<bool> inverted;
};

}  // namespace vesk
