#pragma once

#include <array>
#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Calibration/Calibration.h"
#include "Calibration/CalibrationRecord.h"
#include "Calibration/LegacyCamera.h"

namespace vesk {

/// A device record that isn't a calibration.
class calibration_exception : public std::exception {
 public:
  /// `message` is kept as it is: pass a literal.
  explicit calibration_exception(const char* message) : message_(message) {}
  const char* what() const noexcept override { return message_; }

 private:
  const char* message_;
};

/// The calibration of the older devices: a rigid pair of cameras, the left one first.
///
/// A pixel of camera i lies at img_scale * pixel + img_offset[i] on the plane in which the camera was
/// calibrated. Rectilinear points lie on the rectified plane that both cameras share. Any camera index but 0
/// stands for camera 1 where nothing else is said.
class VeskCalibration : public Calibration {
 public:
  /// Reads the record of a camera; throws `calibration_exception`. `width` and `height` are those of one
  /// image.
  VeskCalibration(float width, float height, const SerializedCalibration& record,
                  const ImageOffsets& img_offset, const std::array<float, 2>& img_scale);
  /// Reads the form that `to_json` writes. Only the baseline, Q2init and the version may be missing.
  VeskCalibration(float width, float height, const Value& json);
  /// With `fit` off, the cameras must bring their fitted sets and limits with them.
  VeskCalibration(float width, float height, float baseline, float Q2init, const LegacyCamera& left,
                  const LegacyCamera& right, const ImageOffsets& img_offset,
                  const std::array<float, 2>& img_scale, bool fit);

  const LegacyCamera& camera(int index) const { return cameras_[index == 0 ? 0 : 1]; }
  std::uint8_t version() const { return version_; }
  const ImageOffsets& img_offset() const { return img_offset_; }
  const std::array<float, 2>& img_scale() const { return img_scale_; }

  SerializedCalibration to_record() const;

  /// Writes `rows` x `columns` pairs: where the rectilinear points of an even grid over [-4, 4] lie in the
  /// camera's image, as fractions of its width from the left and of its height from the bottom.
  void fill_undistortion_table(float* table, int columns, int rows, int camera) const;

  /// The point seen at (xLeft, y) by camera 0 and at (xRight, y) by camera 1, in the legacy device frame.
  /// The disparity is xLeft - xRight.
  Eigen::Vector3d triangulate(double y, double xLeft, double xRight, double* disparity = nullptr) const;
  Eigen::Vector3d triangulate(float y, float xLeft, float xRight) const;
  /// How that point moves with y, when xLeft and xRight change with y at the given rates.
  Eigen::Vector3d triangulate_rate(float y, float xLeft, float xRight, float rateLeft, float rateRight) const;

  bool operator==(const VeskCalibration& other) const;

  std::shared_ptr<Calibration> clone() const override { return std::make_shared<VeskCalibration>(*this); }
  std::vector<float> as_vector() const override;
  std::string get_type_name() const override { return "vesk"; }
  CalibrationType get_type() const override { return CalibrationType::Legacy; }
  std::string pretty_print() const override;
  Value to_json() const override;
  /// In the order of OpenCV's rational model; empty for cameras other than 0 and 1, like the camera matrix.
  std::vector<float> get_distortion_coefficients(int camera) const override;
  std::vector<float> get_camera_matrix(int camera) const override;
  Matrix4 get_extrinsic_matrix(int camera) const override;
  Point2 PixelToRectilinear(const Point2& pixel, int camera) const override;
  Point2 RectilinearToPixel(const Point2& point, int camera) const override;
  Matrix4 get_scale_offset_matrix(int camera) const override;
  std::int64_t get_baseline() const override;
  void Rotate180() override;
  CalibrationBlob to_blob() const override;
  bool reorient_when_inverted() const override { return true; }
  int get_camera_rotation(int) const override { return 0; }
  CoordinateFrame get_native_frame() const override { return CoordinateFrame::VeskLegacy; }
  std::optional<Matrix4> get_transform_to(CoordinateFrame frame) const override;
  void set_extrinsics(const std::vector<Matrix4>& extrinsics) override;
  std::vector<TensorExtrinsics> get_extrinsics_rt() const override;

 private:
  void placeCameras();
  void prepareCameras(bool fit);
  Point2 imageOffset(int camera) const;
  Point2 scale() const { return {img_scale_[0], img_scale_[1]}; }

  float baseline_ = 0;  ///< millimetres
  float Q2init_ = 0;
  std::uint8_t version_ = 2;
  std::array<LegacyCamera, 2> cameras_;
  float width_ = 0;
  float height_ = 0;
  ImageOffsets img_offset_{};
  std::array<float, 2> img_scale_{};
};

}  // namespace vesk
