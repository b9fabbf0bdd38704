#pragma once

#include "Calibration/Calibration.h"

namespace vesk {

/// A calibration known only as the numbers that the networks receive, from recordings that keep nothing else.
/// It has no geometry: mapped points are NaN, transforms the identity.
class FlatCalibration : public Calibration {
 public:
  /// `format` names the model whose tensor `data` is, so that the right networks are chosen.
  FlatCalibration(std::vector<float> data, std::string format);
  explicit FlatCalibration(const Value& json);

  std::shared_ptr<Calibration> clone() const override { return std::make_shared<FlatCalibration>(*this); }
  std::vector<float> as_vector() const override { return data_; }
  std::string get_type_name() const override { return format_; }
  CalibrationType get_type() const override { return CalibrationType::Flat; }
  std::string pretty_print() const override;
  Value to_json() const override;
  std::vector<float> get_distortion_coefficients(int camera) const override;
  std::vector<float> get_camera_matrix(int camera) const override;
  Matrix4 get_extrinsic_matrix(int) const override { return Matrix4::Identity(); }
  Point2 PixelToRectilinear(const Point2& pixel, int camera) const override;
  Point2 RectilinearToPixel(const Point2& point, int camera) const override;
  Matrix4 get_scale_offset_matrix(int) const override { return Matrix4::Identity(); }
  std::int64_t get_baseline() const override;
  void Rotate180() override {}
  CalibrationBlob to_blob() const override;
  bool reorient_when_inverted() const override { return true; }
  int get_camera_rotation(int) const override { return 0; }
  CoordinateFrame get_native_frame() const override { return CoordinateFrame::VeskLegacy; }
  std::optional<Matrix4> get_transform_to(CoordinateFrame frame) const override;
  void set_extrinsics(const std::vector<Matrix4>& extrinsics) override;
  std::vector<TensorExtrinsics> get_extrinsics_rt() const override { return {}; }

 private:
  std::vector<float> data_;
  std::string format_;
};

}  // namespace vesk
