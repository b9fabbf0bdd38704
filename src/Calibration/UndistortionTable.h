#pragma once

#include <array>
#include <memory>

#include "Calibration/Calibration.h"

namespace vesk {

/// One camera's half of an undistortion table: 64 rows of 64 cells of two floats. A cell stands for a viewing
/// direction and tells where it lies in the camera's raw image: as a fraction of the width from the left,
/// then as a fraction of the height from the bottom. Directions outside the image give values outside 0 to 1.
using UndistortionGrid = std::array<float, 2 * 64 * 64>;

/// The grids of cameras 0 and 1. Clients undistort images with it without knowing the camera model. It is
/// never changed once built, so all image events of a device share one.
using UndistortionTable = std::array<UndistortionGrid, 2>;

/// Builds the table of a device, in a few milliseconds: once per calibration, not per frame.
///
/// The directions are those of rectilinear points from -3.9375 to 3.9375 in steps of 1/8, row 0 and column 0
/// the most negative; fisheye calibrations take an even grid over their undistorted image instead.
/// Calibrations without a generator, and none at all, give `HardcodedUndistortionTable`. The grid of a camera
/// that isn't there is all zeros; for the legacy model and the stored grid `second_camera` tells whether
/// camera 1 is.
std::shared_ptr<const UndistortionTable> GenerateUndistortionTable(
    const std::shared_ptr<const Calibration>& calibration, bool second_camera);

/// The grid of a typical camera.
const UndistortionGrid& HardcodedUndistortionTable();

}  // namespace vesk
