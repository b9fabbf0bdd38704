/*
 * Answers questions about one camera by copying floats from the calibration into the caller's
 * buffer, or by writing a fixed fallback when the calibration is null. No state is kept. The
 * caller provides dest with enough room, as no function here is told its size.
 */
#include "VeskC/session/CalibrationQueries.h"

#include <Eigen/LU>
#include <algorithm>
#include <limits>
#include <stdexcept>

namespace vesk {
namespace {

constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();

void Write(const Matrix4& matrix, float* dest) { std::copy_n(matrix.data(), matrix.size(), dest); }

}  // namespace

void GetCameraMatrix(const Calibration* calibration, uint8_t camera, float* dest) {
  // Filled first, so that dest holds NaN even if the calibration throws.
  std::fill_n(dest, 9, kUnknown);
  if (!calibration) return;
  const std::vector<float> matrix = calibration->get_camera_matrix(camera);
  std::copy(matrix.begin(), matrix.end(), dest);
}

void GetDistortionCoefficients(const Calibration* calibration, uint8_t camera, float* dest) {
  if (!calibration) {
    std::fill_n(dest, 8, 0.f);
    return;
  }
  const std::vector<float> coefficients = calibration->get_distortion_coefficients(camera);
  // The number written is that of the vector, which need not be the eight of the fallback.
  std::copy(coefficients.begin(), coefficients.end(), dest);
}

void GetScaleOffsetMatrix(const Calibration* calibration, uint8_t camera, float* dest) {
  Write(calibration ? calibration->get_scale_offset_matrix(camera) : Matrix4::Identity(), dest);
}

void GetExtrinsicMatrix(const std::vector<VeskDevice::Matrix>& extrinsics, const Calibration* calibration,
                        CoordinateFrame origin, uint8_t camera, float* dest) {
  if (!extrinsics.empty()) {
    // The calibration isn't consulted for a camera beyond the list: with two matrices, camera 2
    // makes at() throw.
    const VeskDevice::Matrix& matrix = extrinsics.at(camera);
    std::copy(matrix.begin(), matrix.end(), dest);
    return;
  }
  if (!calibration) {
    // Written before the throw, so that dest is defined even for a caller that ignores the
    // failure.
    Write(Matrix4::Identity(), dest);
    throw std::runtime_error("Client is missing calibration for device");
  }
  const Matrix4 native = calibration->get_extrinsic_matrix(camera);
  const auto to_origin = calibration->get_transform_to(origin);
  // Read from the right: the inverse takes a point from the origin to the calibration's own frame,
  // and native takes it on to the camera.
  Write(to_origin ? Matrix4(native * to_origin->inverse()) : native, dest);
}

VESK_VECTOR PixelToRectilinear(const Calibration* calibration, uint8_t camera, VESK_VECTOR pixel) {
  if (!calibration) return {kUnknown, kUnknown, 1};
  const Point2 ray = calibration->PixelToRectilinear({pixel.x, pixel.y}, camera);
  return {ray.x(), ray.y(), 1};
}

VESK_VECTOR RectilinearToPixel(const Calibration* calibration, uint8_t camera, VESK_VECTOR ray) {
  if (!calibration) return {kUnknown, kUnknown, 1};
  // The z of the ray is ignored, so it must be scaled to 1 beforehand: (0.2, 0.4, 2) counts as
  // (0.2, 0.4), not (0.1, 0.2).
  const Point2 pixel = calibration->RectilinearToPixel({ray.x, ray.y}, camera);
  return {pixel.x(), pixel.y(), 1};
}

}  // namespace vesk
