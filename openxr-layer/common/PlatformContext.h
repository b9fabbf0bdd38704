#pragma once

#include "common/Logging.h"
#include "common/PoseMath.h"

namespace Zorvalith::OpenXR {

/// What the layer needs before any tracking starts: its settings and its log.
class PlatformContext {
 public:
  PlatformContext();

  /// Whether a tracking service runs on this machine. Asks anew each time.
  static bool IsTrackingServiceAvailable();

  /// Where the settings say that the camera sits, seen from the view.
  static Pose GetDefaultTrackerPose();

 private:
  const Logging logging_;
};

}  // namespace Zorvalith::OpenXR
