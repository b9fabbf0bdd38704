#include "recording/PlaybackLimits.h"

#include <stdexcept>

#include "platform/Memory.h"

namespace qm {

void CheckPlaybackLimits(uint64_t frames, uint64_t rows, uint64_t columns) {
  constexpr uint64_t kLongestSide = 65535;       // as in a JPEG picture
  constexpr uint64_t kBytesBesidePixels = 1024;  // of a frame; tiny images take little else
  if (rows == 0 || rows > kLongestSide || columns == 0 || columns > kLongestSide)
    throw std::runtime_error("The recording states an impossible image size");

  const uint64_t budget = vesk::platform::AvailableMemory() / 2;
  if (frames > budget / (rows * columns + kBytesBesidePixels))
    throw std::runtime_error("The recording is too large to be held in memory");
}

}  // namespace qm
