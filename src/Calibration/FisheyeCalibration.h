#pragma once

#include "Calibration/Calibration.h"

namespace vesk {

/// One lens: a pinhole that bends a ray at angle theta from the axis to
/// theta (1 + k1 theta^2 + k2 theta^4 + k3 theta^6 + k4 theta^8), then turns the result.
struct FisheyeCamera {
  float fx = 0;
  float fy = 0;
  float cx = 0;
  float cy = 0;
  std::array<float, 4> distortion{};  ///< k1 to k4
  std::array<float, 3> rotation{};    ///< axis times angle
};

struct FisheyeCalibrationData {
  float baseline = 0;  ///< millimetres
  FisheyeCamera left;
  FisheyeCamera right;
};

/// A stereo pair with fisheye lenses, both of one image size. Never changes. Any camera index but 0 means the
/// right camera.
class FisheyeCalibration : public Calibration {
 public:
  /// Throws for an image side outside 1 to 4096.
  FisheyeCalibration(int width, int height, const FisheyeCalibrationData& data);
  FisheyeCalibration(int width, int height, const Value& json);
  /// Each list holds 12 numbers: baseline, fx, fy, cx, cy, k1 to k4 and the rotation, as in `to_blob`.
  FisheyeCalibration(int width, int height, const std::vector<float>& left, const std::vector<float>& right);

  /// Writes `rows` x `columns` pairs: where the pinhole image of the same focal lengths lies in the camera's
  /// image, as fractions of its width from the left and of its height from the bottom.
  void fill_undistortion_table(float* table, int columns, int rows, int camera) const;

  std::shared_ptr<Calibration> clone() const override { return std::make_shared<FisheyeCalibration>(*this); }
  std::vector<float> as_vector() const override;
  std::string get_type_name() const override { return "fisheye"; }
  CalibrationType get_type() const override { return CalibrationType::Fisheye; }
  std::string pretty_print() const override;
  Value to_json() const override;
  std::vector<float> get_distortion_coefficients(int camera) const override;
  std::vector<float> get_camera_matrix(int camera) const override;
  Matrix4 get_extrinsic_matrix(int camera) const override;
  /// (-1e6, -1e6) when no ray leads to the pixel.
  Point2 PixelToRectilinear(const Point2& pixel, int camera) const override;
  Point2 RectilinearToPixel(const Point2& point, int camera) const override;
  Matrix4 get_scale_offset_matrix(int camera) const override;
  std::int64_t get_baseline() const override;
  void Rotate180() override {}
  CalibrationBlob to_blob() const override;
  bool reorient_when_inverted() const override { return true; }
  int get_camera_rotation(int) const override { return 0; }
  CoordinateFrame get_native_frame() const override { return CoordinateFrame::VeskLegacy; }
  std::optional<Matrix4> get_transform_to(CoordinateFrame frame) const override;
  void set_extrinsics(const std::vector<Matrix4>& extrinsics) override;
  std::vector<TensorExtrinsics> get_extrinsics_rt() const override;

 private:
  const FisheyeCamera& camera(int index) const { return index == 0 ? data_.left : data_.right; }

  float width_;
  float height_;
  FisheyeCalibrationData data_;
};

}  // namespace vesk
