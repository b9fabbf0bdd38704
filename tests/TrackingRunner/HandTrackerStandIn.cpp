/*
 * Satisfies the linker with a HandTracker::create that builds nothing and always returns null.
 */
#include "HandTracker/pipeline/HandTracker.h"

namespace vesk {
std::shared_ptr<HandTracker> HandTracker::create(const std::shared_ptr<CaptureDevice>&, TrackingMode,
                                                 std::function<void(float)>, const Config&) {
  return nullptr;
}
}  // namespace vesk
