#pragma once

#include <cstdint>

namespace vesk {

/// Which frame of a camera something belongs to.
struct FrameInfo {
  int64_t frame_index = 0;
  int64_t timestamp = 0;  ///< `GetNowMicroseconds` when the frame was received
  bool dark = false;      ///< taken with the illumination off
};

}  // namespace vesk
