#pragma once

#include "DataStructures/TrackingMode.h"
#include "config/Settings.h"

namespace vesk::settings {

/// Whether the service keeps the hands well lit in that tracking mode.
constexpr Setting<bool> AutoExposureIn(TrackingMode mode) {
  if (mode == TrackingMode::Hmd) return kAutoExposureHmdEnabled;
  if (mode == TrackingMode::Screentop) return kAutoExposureScreentopEnabled;
  return kAutoExposureDesktopEnabled;
}

}  // namespace vesk::settings
