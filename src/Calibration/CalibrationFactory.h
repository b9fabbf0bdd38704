#pragma once

#include <memory>

#include "Calibration/Calibration.h"
#include "utility/Value.h"

namespace vesk {

/// Builds the camera model that a recording's or a file's JSON describes, for images of the given size.
///
/// Returns an empty pointer when no model knows the form; throws when the legacy or the fisheye model knows
/// it but can't read it. Prints the JSON to the standard output.
std::shared_ptr<Calibration> calib_from_json(const Value& json, int width, int height);

/// `to_json` with all that the factory needs to build the same model.
Value calib_to_json(const Calibration& calibration);

}  // namespace vesk
