#pragma once

#include <array>
#include <optional>

#include "Calibration/Calibration.h"

namespace vesk {

/// How the user has mounted a camera: tilted, or away from the point that tracking should be relative to.
/// A plain value; whoever shares one guards it.
class MountCorrection {
 public:
  /// `tilt` in degrees, `offset` in the unit of the corrected positions.
  MountCorrection(bool enabled, std::optional<float> tilt, std::optional<std::array<double, 3>> offset)
      : enabled_(enabled), tilt_(tilt), offset_(offset) {}

  /// Without "enabled" the result is a correction that corrects nothing. Throws when "offset" isn't an array
  /// and when a number is too large.
  static MountCorrection FromValue(const Value& value);
  Value ToValue() const;

  bool IsEnabled() const { return enabled_; }

  /// Takes over whether `other` is enabled and, if it has a tilt or an offset, both of them.
  void Merge(const MountCorrection& other);

  /// The transform for results of a device with this calibration. Only heads of two Kannala-Brandt cameras
  /// are corrected; for all others it is the identity.
  Matrix4 ToMatrix(const Calibration& calibration) const;

 private:
  bool enabled_;
  std::optional<float> tilt_;
  std::optional<std::array<double, 3>> offset_;
};

}  // namespace vesk
