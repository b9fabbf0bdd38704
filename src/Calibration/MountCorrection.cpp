/*
 * Reads, merges and writes the user's mount correction and turns it into a transform. Tilt and
 * offset stay optional throughout, because `Merge` distinguishes a missing value from a zero.
 * `ToMatrix` combines them with the calibration, which supplies the tilt axis and the rotation for
 * the offset.
 */
#include "Calibration/MountCorrection.h"

#include <Eigen/Geometry>
#include <cmath>
#include <limits>
#include <sstream>
#include <stdexcept>

#include "Calibration/CalibrationRecord.h"
#include "Calibration/KbRad4.h"
#include "log/Log.h"
#include "utility/Json.h"

namespace vesk {
namespace {

constexpr double kPi = 3.141592653589793;

bool IsStereoKbRad4(const Calibration& calibration) {
  const auto* model = dynamic_cast<const qm::KbRad4*>(&calibration);
  return model && model->cameras().size() == 2;
}

/// Whether results, which are single-precision numbers, can be corrected by it.
bool Fits(double number) { return std::abs(number) <= std::numeric_limits<float>::max(); }

/// The cameras are tilted about the line that joins them.
Eigen::Matrix3d Tilt(float degrees, const Calibration& calibration) {
  const Eigen::Vector3d axis = calibration.get_extrinsic_matrix(1).topRightCorner<3, 1>().cast<double>();
  // Without a distance between the cameras there is no axis to normalise. The negated comparison
  // also catches a NaN.
  if (!(axis.squaredNorm() > 0)) return Eigen::Matrix3d::Identity();
  return Eigen::AngleAxisd(-degrees * kPi / 180, axis.normalized()).toRotationMatrix();
}

}  // namespace

MountCorrection MountCorrection::FromValue(const Value& value) {
  MountCorrection correction(true, {}, {});
  // The correction stays enabled here but has neither tilt nor offset, so `ToMatrix` yields the
  // identity.
  if (!value.get("enabled", correction.enabled_)) return correction;

  correction.tilt_ = value.getOptional<float>("tilt");
  // An array of another length is ignored, not rejected.
  if (const Value* offset = value.find("offset"); offset && offset->asArray().size() == 3)
    correction.offset_ = {(*offset)[0].as<double>(), (*offset)[1].as<double>(), (*offset)[2].as<double>()};
  // `Fits` is false for infinities and NaN too, so these also throw.
  bool fits = Fits(correction.tilt_.value_or(0));
  for (const double length : correction.offset_.value_or(std::array<double, 3>{})) fits &= Fits(length);
  if (!fits) throw std::runtime_error("The tilt or offset of the mount correction is too large");
  VESK_LOG_DEBUG(console, "Mount Correction: {}", WriteJson(correction.ToValue()));
  return correction;
}

Value MountCorrection::ToValue() const {
  Value value = Value::Hash{{"enabled", enabled_}};
  // Zeros are left out. Read back, they are missing values: the same to `ToMatrix`, but nothing
  // for `Merge` to take over.
  if (tilt_ && *tilt_ != 0) value.set("tilt", *tilt_);
  if (offset_ && *offset_ != std::array<double, 3>{}) value.set("offset", ArrayToValue(*offset_));
  return value;
}

void MountCorrection::Merge(const MountCorrection& other) {
  enabled_ = other.enabled_;
  // The two are replaced as a pair: if `other` has only a tilt, the offset held here is dropped.
  if (other.tilt_ || other.offset_) {
    tilt_ = other.tilt_;
    offset_ = other.offset_;
  }
  VESK_LOG_DEBUG(console, "Mount Correction Updated: {}", WriteJson(ToValue()));
}

Matrix4 MountCorrection::ToMatrix(const Calibration& calibration) const {
  // Has to come first, as `Tilt` reads the second camera.
  if (!enabled_ || !IsStereoKbRad4(calibration)) return Matrix4::Identity();

  Eigen::Matrix4d matrix = Eigen::Matrix4d::Identity();
  if (tilt_) matrix.topLeftCorner<3, 3>() = Tilt(*tilt_, calibration);
  if (offset_) {
    const Eigen::Matrix4d turn = cameraRotationMatrix(calibration.get_camera_rotation(0)).cast<double>();
    // The offset is turned by the rotation of camera 0 but not by the tilt, for the matrix rotates
    // first and shifts afterwards.
    matrix.topRightCorner<3, 1>() =
        turn.topLeftCorner<3, 3>() * Eigen::Map<const Eigen::Vector3d>(offset_->data());
  }
  VESK_LOG_DEBUG(console, "Matrix {}", (std::ostringstream() << matrix).str());
  return matrix.cast<float>();
}

}  // namespace vesk
