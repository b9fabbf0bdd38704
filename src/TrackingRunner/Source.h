#pragma once

#include <memory>
#include <string>

#include "Calibration/TransformSet.h"
#include "DataStructures/TrackingMode.h"

namespace vesk::tracking_runner {

/// What a runner's camera was like when it saw something. Travels with what was seen.
struct Source {
  std::shared_ptr<const Calibration> calibration;
  TransformSet transforms;  ///< without the mount correction, which the runner doesn't know
  std::string device_type;
  TrackingMode tracking_mode = TrackingMode::Hmd;
};

}  // namespace vesk::tracking_runner
