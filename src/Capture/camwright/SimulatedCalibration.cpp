#include <cmath>

#include "Calibration/KbRad4.h"
#include "Capture/camwright/SimulatedDevice.h"
#include "utility/Json.h"

namespace camwright::simulation {
namespace {

// All calibrations describe the same cameras: a ray at angle theta meets the image theta * focal length from
// its centre, and the sides of the image see this angle.
constexpr float kHalfView = 1.3f;
constexpr float kBaseline = 0.064f;  // metres

vesk::SerializedCalibration makeRadialRecord(cv::Size image_size) {
  qm::KbRad4Camera left;
  left.intrinsics.fx = left.intrinsics.fy = image_size.width / 2 / kHalfView;
  left.intrinsics.cx = (image_size.width - 1) / 2.0f;
  left.intrinsics.cy = (image_size.height - 1) / 2.0f;
  auto right = left;
  right.translation = {-kBaseline, 0, 0};
  return qm::KbRad4({left, right}).Serialize();
}

vesk::SerializedCalibration makeLegacyRecord(int version, float half_width) {
  vesk::CameraCalibration camera;
  camera.intrinsics.f = camera.extrinsics.f = half_width / kHalfView;
  camera.intrinsics.offset = {-0.5f, -0.5f};  // between the two pixels in the middle
  // tan(theta) / theta as a quotient of polynomials in theta^2
  camera.intrinsics.radial = {-17325 / 135135.f, 378 / 135135.f,  -1 / 135135.f,
                              -62370 / 135135.f, 3150 / 135135.f, -28 / 135135.f};
  vesk::SerializedCalibration record;
  record.version = static_cast<uint8_t>(version);
  record.baseline = kBaseline * 1000;
  record.cameras = {camera, camera};
  writeCalibrationChecksum(record);
  return record;
}

/// Where the rays through a grid of rectilinear points, from -4 to 4 both ways, meet the image of a camera
/// with focal length 1.
vesk::Value::Array makeDistortionGrid() {
  constexpr int kColumns = 70, kRows = 54;
  vesk::Value::Array grid{kColumns, kRows, 1 / 8.0, 1 / 8.0, 0.5, 0.5};
  for (int row = 0; row < kRows; ++row) {
    for (int column = 0; column < kColumns; ++column) {
      const double x = 8.0 * column / (kColumns - 1) - 4;
      const double y = 8.0 * row / (kRows - 1) - 4;
      const double radius = std::hypot(x, y);  // never 0: the counts are even
      grid.emplace_back(x * std::atan(radius) / radius);
      grid.emplace_back(y * std::atan(radius) / radius);
    }
  }
  return grid;
}

}  // namespace

std::vector<uint8_t> MakeCalibrationRecord(int version, cv::Size image_size, float half_width) {
  const auto record = version == 3 ? makeRadialRecord(image_size) : makeLegacyRecord(version, half_width);
  std::vector<uint8_t> bytes(sizeof record);
  store(bytes, 0, record);
  return bytes;
}

std::string RigCalibration() {
  using Array = vesk::Value::Array;
  using Hash = vesk::Value::Hash;
  const double focal_length = 320 / kHalfView;
  Array intrinsics, transformations;
  for (const auto& [name, x] : {std::pair("cam_ir_left", 0.0f), std::pair("cam_ir_right", -kBaseline)}) {
    intrinsics.push_back(Hash{{"name", name},
                              {"type", "simulated"},
                              {"distortionModel", "GRID_INVERSE"},
                              {"resolutionPixels", Array{640, 480}},
                              {"focalLengthPixels", Array{focal_length, focal_length}},
                              {"principalPointPixels", Array{319.5, 239.5}},
                              {"inverseDistortionParameters", makeDistortionGrid()}});
    transformations.push_back(Hash{{"from", "rig"},
                                   {"to", name},
                                   {"quaternionXYZW", Array{0, 0, 0, 1}},
                                   {"translationMeters", Array{x, 0, 0}}});
  }
  vesk::JsonFormat format;
  format.exact = true;
  return WriteJson(Hash{{"intrinsics", intrinsics}, {"transformations", transformations}}, format);
}

}  // namespace camwright::simulation
