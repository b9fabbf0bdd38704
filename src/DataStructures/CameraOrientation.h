#pragma once

#include <cstdint>
#include <string>

namespace vesk {

/// Which way up a camera is.
enum class CameraOrientation : std::int32_t {
  Automatic = 0,  ///< the service decides
  FixedNormal = 1,
  FixedInverted = 2,
};

/// Reads "automatic", "fixed-normal", "fixed-inverted" and their short forms; blanks don't matter, case does.
/// Throws for any other text.
CameraOrientation CameraOrientationFromString(const std::string& text);

std::string CameraOrientationToString(CameraOrientation orientation);

}  // namespace vesk
