/*
 * Stores what is known of the camera as one member of the calibration and reads it back, leaving
 * out optional values that are unset.
 */
#include "recording/RecordedCamera.h"

#include <cmath>

#include "utility/Value.h"

namespace vesk {
namespace {

constexpr char kMember[] = "recorded_camera";

}  // namespace

RecordedCamera::RecordedCamera(const Value& calibration) {
  const Value camera = calibration.get(kMember);
  type = camera.getOr<std::string>("type", "");
  fps = camera.getOptional<double>("fps");
  // Written this way round, the test also drops NaN; an empty `fps` compares as false, too.
  if (!(fps > 0) || std::isinf(*fps)) fps.reset();
  tracking_mode = TrackingModeFromString(camera.getOr<std::string>("tracking_mode", ""));
  inverted = camera.getOptional<bool>("inverted");
}

void RecordedCamera::add_to(Value& calibration) const {
  Value::Hash camera{{"type", type}};
  if (fps > 0) camera["fps"] = *fps;
  if (tracking_mode) camera["tracking_mode"] = TrackingModeToString(*tracking_mode);
  if (inverted) camera["inverted"] = *inverted;
  calibration.set(kMember, std::move(camera));
}

}  // namespace vesk
