#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <string>
#include <vector>

#include "Calibration/Calibration.h"
#include "Calibration/CalibrationRecord.h"

namespace qm {

/// A pinhole camera with skew, whose lens bends a ray at angle theta from the axis to
/// theta (1 + k1 theta^2 + k2 theta^4 + k3 theta^6 + k4 theta^8).
struct KbRad4Intrinsics {
  float fx = 0;
  float fy = 0;
  float cx = 0;
  float cy = 0;
  float skew = 0;
  std::array<float, 4> k{};  ///< k1 to k4
};

/// One camera, as it also stands in the binary form: 23 floats.
struct KbRad4Camera {
  KbRad4Intrinsics intrinsics;
  std::array<float, 9> rotation{1, 0, 0, 0, 1, 0, 0, 0, 1};  ///< row by row, from camera 0 to this one
  std::array<float, 3> translation{};                        ///< metres
  float width = 0;                                           ///< of the image, pixels
  float height = 0;

  /// Takes points from the frame of camera 0 to this camera's.
  vesk::Matrix4 transform() const;
  void set_transform(const vesk::Matrix4& transform);
};

static_assert(sizeof(KbRad4Camera) == 92);

/// Where each pixel of an undistorted image lies in the raw one: x and y map, ready for `cv::remap`.
using StereographicMap = std::array<cv::Mat, 2>;

/// The Kannala-Brandt calibration of the newer cameras: any number of them, placed relative to camera 0.
///
/// Complete once constructed. Only `Rotate180` changes it; a copy may be turned without any effect on the
/// original.
class KbRad4 : public vesk::Calibration {
 public:
  /// Reads the binary form, which `to_blob` writes.
  explicit KbRad4(const std::vector<std::uint8_t>& blob);
  explicit KbRad4(std::vector<KbRad4Camera> cameras,
                  const std::optional<vesk::Matrix4>& legacy_transform = {});
  /// `width` and `height` are those of every camera's image: neither the JSON form nor the record has them.
  KbRad4(float width, float height, const vesk::Value& json);
  /// Takes over the two cameras of a version 3 record. Signature and checksum are the caller's to examine.
  KbRad4(float width, float height, const vesk::SerializedCalibration& record);

  /// What the JSON form tells of the way from camera 0 to the legacy device frame, if anything.
  static std::optional<vesk::Matrix4> ReadLegacyTransform(const vesk::Value& json);

  const std::vector<KbRad4Camera>& cameras() const { return camera_records_; }

  /// The version 3 record; throws unless there are two cameras.
  vesk::SerializedCalibration Serialize() const;

  /// From camera 0 to this camera, in the legacy axes and millimetres.
  vesk::Matrix4 get_camera_transform(int camera) const;
  /// The intrinsics for the upright image of a camera that is built in turned by a quarter.
  KbRad4Intrinsics get_rotated_intrinsics(int camera) const;

  /// `point` is (x, depth, y) in the camera's frame.
  vesk::Point2 project(int camera, const Eigen::Vector3f& point, bool rotated_intrinsics) const;
  vesk::Point2 RectilinearToPixel(const vesk::Point2& point, int camera, bool rotated_intrinsics) const;

  /// Undistorts the raw image of a camera so that both look into one common direction. The maps are computed
  /// on first use and shared with all copies: read them only. Only calibrations of two cameras have them.
  StereographicMap get_stereographic_map(int camera) const;

  /// From camera 0 to the legacy device frame, unless it is unknown.
  std::optional<vesk::Matrix4> GetTransformToVeskLegacy() const;

  /// Writes `rows` x `columns` pairs: where the rays of a grid with steps of 1/8, centred on the optical
  /// axis, meet the camera's image, as fractions of its width from the left and of its height from the
  /// bottom.
  void fill_undistortion_table(float* table, int columns, int rows, int camera) const;

  std::shared_ptr<vesk::Calibration> clone() const override { return std::make_shared<KbRad4>(*this); }
  std::vector<float> as_vector() const override;
  std::string get_type_name() const override { return "kbrad4"; }
  vesk::CalibrationType get_type() const override { return vesk::CalibrationType::KbRad4; }
  std::string pretty_print() const override;
  vesk::Value to_json() const override;
  std::vector<float> get_distortion_coefficients(int camera) const override;
  std::vector<float> get_camera_matrix(int camera) const override;
  vesk::Matrix4 get_extrinsic_matrix(int camera) const override;
  /// The ray is given in the frame of camera 0, while `RectilinearToPixel` takes it in the camera's own.
  /// (-1e6, -1e6) when no ray leads to the pixel.
  vesk::Point2 PixelToRectilinear(const vesk::Point2& pixel, int camera) const override;
  vesk::Point2 RectilinearToPixel(const vesk::Point2& point, int camera) const override;
  vesk::Matrix4 get_scale_offset_matrix(int camera) const override;
  std::int64_t get_baseline() const override;
  void Rotate180() override;
  vesk::CalibrationBlob to_blob() const override;
  bool reorient_when_inverted() const override { return !quarter_turned_; }
  int get_camera_rotation(int camera) const override;
  vesk::CoordinateFrame get_native_frame() const override { return vesk::CoordinateFrame::CamZero; }
  std::optional<vesk::Matrix4> get_transform_to(vesk::CoordinateFrame frame) const override;
  void set_extrinsics(const std::vector<vesk::Matrix4>& extrinsics) override;
  std::vector<vesk::TensorExtrinsics> get_extrinsics_rt() const override;

 private:
  struct StereographicMaps;

  void update_extrinsic_matrices();
  void update_stereographic_maps();
  /// Both cameras, placed relative to the frame midway between them instead of camera 0's.
  std::array<KbRad4Camera, 2> calculate_centred_calibrations() const;

  std::vector<KbRad4Camera> camera_records_;
  std::optional<vesk::Matrix4> legacy_transform_;
  std::vector<vesk::Matrix4> extrinsic_matrices_;
  bool quarter_turned_ = false;  ///< the two cameras are built in turned, in opposite directions
  std::shared_ptr<StereographicMaps> stereographic_maps_;  ///< shared by copies until one of them is turned
};

}  // namespace qm
