#pragma once

#include <cstdint>

namespace vesk {

/// The borders of the camera images that are painted over before anybody looks for hands there.
struct MaskConfig {
  // The share of the image's height or width, 0 to 1.
  float lower_fraction = 0;
  float upper_fraction = 0;
  float left_fraction = 0;
  float right_fraction = 0;
  int32_t grey_level = 0;

  friend bool operator==(const MaskConfig& a, const MaskConfig& b) {
    return a.lower_fraction == b.lower_fraction && a.upper_fraction == b.upper_fraction &&
           a.left_fraction == b.left_fraction && a.right_fraction == b.right_fraction &&
           a.grey_level == b.grey_level;
  }
  friend bool operator!=(const MaskConfig& a, const MaskConfig& b) { return !(a == b); }
};

}  // namespace vesk
