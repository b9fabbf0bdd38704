#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Calibration/Calibration.h"

namespace qm {

/// A pinhole camera whose lens distortion is a table.
struct GridIntrinsics {
  static constexpr int kColumns = 70;
  static constexpr int kRows = 54;

  float fx = 0;
  float fy = 0;
  float cx = 0;
  float cy = 0;
  /// Columns and rows of the grid, the scale (x, y) and offset (x, y) that take a rectilinear point into it,
  /// and row by row the distorted point (x, y) of every cell.
  std::array<float, 6 + 2 * kColumns * kRows> inverseDistortion{};
  std::string name;
  std::string type;
};

/// Takes points from the frame of camera 0 to this camera's, in metres.
struct CameraTransformation {
  vesk::Matrix4 matrix = vesk::Matrix4::Identity();
  std::string from;
  std::string to;
};

struct GridCamera {
  GridIntrinsics intrinsics;
  CameraTransformation transformation;
  float width = 0;  ///< of the image, pixels
  float height = 0;
};

bool operator==(const GridCamera& a, const GridCamera& b);

/// The calibration of the test rig's cameras. It maps rays to pixels but not back.
///
/// Complete once constructed; only `set_extrinsics` changes it.
class ForwardDistortionGrid : public vesk::Calibration {
 public:
  /// What a JSON calibration lacks for the images it is used with.
  enum InvalidField : std::uint32_t {
    kHeightDiffers = 1,
    kWidthDiffers = 2,
    kDistortionMissing = 4,
  };

  /// Reads the binary form, which `to_bytes` writes.
  explicit ForwardDistortionGrid(const std::vector<std::uint8_t>& blob);
  explicit ForwardDistortionGrid(std::vector<GridCamera> cameras,
                                 const std::optional<vesk::Matrix4>& legacy_transform = {});
  /// Reads the two cameras of a calibration file. `binned` halves the intrinsics for images that are binned 2
  /// x 2. `legacy_transform` leads from camera 0 to the legacy device frame. Look at `invalid_fields`
  /// afterwards.
  ForwardDistortionGrid(float width, float height, const vesk::Value& json, bool binned = false,
                        const std::optional<vesk::Matrix4>& legacy_transform = {});

  /// The `InvalidField` bits that the JSON constructor set.
  std::uint32_t invalid_fields() const { return invalid_fields_; }

  std::vector<std::uint8_t> to_bytes() const;
  /// The form of the calibration file, without the distortion.
  vesk::Value to_native_json() const;
  /// With it, beside `to_json`, which other readers know.
  vesk::Value to_complete_json() const;

  /// Compares the cameras.
  bool operator==(const ForwardDistortionGrid& other) const { return cameras_ == other.cameras_; }

  std::shared_ptr<vesk::Calibration> clone() const override {
    return std::make_shared<ForwardDistortionGrid>(*this);
  }
  std::vector<float> as_vector() const override;
  std::string get_type_name() const override { return "dravik"; }
  vesk::CalibrationType get_type() const override { return vesk::CalibrationType::ForwardDistortionGrid; }
  std::string pretty_print() const override;
  /// The cameras as a Kannala-Brandt calibration without distortion.
  vesk::Value to_json() const override;
  std::vector<float> get_distortion_coefficients(int) const override { return {}; }
  std::vector<float> get_camera_matrix(int) const override { return {}; }
  vesk::Matrix4 get_extrinsic_matrix(int camera) const override;
  /// Not known: logs an error and returns NaN.
  vesk::Point2 PixelToRectilinear(const vesk::Point2& pixel, int camera) const override;
  /// Points outside the grid give the pixel of the nearest point on its border.
  vesk::Point2 RectilinearToPixel(const vesk::Point2& point, int camera) const override;
  /// Not known: logs an error and returns the identity.
  vesk::Matrix4 get_scale_offset_matrix(int camera) const override;
  std::int64_t get_baseline() const override;
  void Rotate180() override;
  vesk::CalibrationBlob to_blob() const override;
  bool reorient_when_inverted() const override { return true; }
  int get_camera_rotation(int) const override { return 0; }
  vesk::CoordinateFrame get_native_frame() const override { return vesk::CoordinateFrame::CamZero; }
  std::optional<vesk::Matrix4> get_transform_to(vesk::CoordinateFrame frame) const override;
  void set_extrinsics(const std::vector<vesk::Matrix4>& extrinsics) override;
  std::vector<vesk::TensorExtrinsics> get_extrinsics_rt() const override;

 private:
  void readIntrinsics(const vesk::Value& entry, float width, float height);
  void readTransformation(const vesk::Value& entry);

  std::vector<GridCamera> cameras_;
  std::optional<vesk::Matrix4> legacy_transform_;
  bool binned_ = false;  ///< the images have half the size that the cameras name
  std::uint32_t invalid_fields_ = 0;
};

}  // namespace qm
