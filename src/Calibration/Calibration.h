#pragma once

#include <Eigen/Core>
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace vesk {

class Value;

/// Tells the camera models apart, here and in the messages to clients.
enum class CalibrationType : std::int32_t {
  Legacy = 0,
  Fisheye = 1,
  Flat = 2,
  KbRad4 = 3,
  ForwardDistortionGrid = 4,
};

/// The frames in which extrinsics are expressed, with the codes of the client protocol.
enum class CoordinateFrame : std::int32_t {
  VeskLegacy = 0,  ///< origin midway between the two cameras, millimetres
  CamZero = 1,     ///< the frame of camera 0
};

/// A pixel (x, y) of a camera's raw image, or a rectilinear point: the ray through (x, y) at unit distance
/// along the optical axis.
using Point2 = Eigen::Vector2f;

/// A rigid transform: 16 floats, column by column, rotation in the upper-left block, translation in the last
/// column. Unaligned, so that records which hold one have the same layout whatever the compiler flags.
using Matrix4 = Eigen::Matrix<float, 4, 4, Eigen::DontAlign>;

/// Offsets from image pixels to the calibrated pixel plane: camera 0 x and y, camera 1 x and y.
using ImageOffsets = std::array<float, 4>;

/// One camera's extrinsics as they stand in the calibration tensor.
struct TensorExtrinsics {
  std::array<float, 12> values{};  ///< nine rotation values, then three of translation
  std::uint64_t index = 0;         ///< where they start in `as_vector`
};

/// The compact form that travels with image frames.
struct CalibrationBlob {
  CalibrationType type = CalibrationType::Legacy;
  bool shared = false;                                   ///< `data` serves all cameras
  std::vector<std::uint8_t> data;                        ///< when shared
  std::array<std::vector<std::uint8_t>, 2> camera_data;  ///< one block per camera when not
};

/// Describes the camera head of one device: how pixels map to rays, where its cameras sit, and the numbers
/// that the neural networks receive.
///
/// Built once per device, from the camera's record or from a recording's JSON, then shared by shared pointer
/// and read from any thread. Nothing here locks: `Rotate180` and `set_extrinsics` change the object, so call
/// them only before it is shared, or on a copy.
///
/// A model that can't perform an operation throws std::runtime_error "Unsupported" or answers with a neutral
/// value (identity, empty, NaN); callers accept both.
class Calibration {
 public:
  virtual ~Calibration() = default;

  virtual std::shared_ptr<Calibration> clone() const = 0;

  /// The tensor for the networks' "calibration" input.
  virtual std::vector<float> as_vector() const = 0;
  virtual std::string get_type_name() const = 0;
  virtual CalibrationType get_type() const = 0;
  virtual std::string pretty_print() const = 0;
  /// The form that `calib_from_json` reads.
  virtual Value to_json() const = 0;

  virtual std::vector<float> get_distortion_coefficients(int camera) const = 0;
  /// Nine floats, row by row.
  virtual std::vector<float> get_camera_matrix(int camera) const = 0;
  /// From the native frame to the camera, in the legacy axes and millimetres.
  virtual Matrix4 get_extrinsic_matrix(int camera) const = 0;

  virtual Point2 PixelToRectilinear(const Point2& pixel, int camera) const = 0;
  virtual Point2 RectilinearToPixel(const Point2& point, int camera) const = 0;
  /// Maps rectilinear coordinates in [-4, 4] onto an image of the camera's size.
  virtual Matrix4 get_scale_offset_matrix(int camera) const = 0;
  /// The distance between cameras 0 and 1 in micrometres.
  virtual std::int64_t get_baseline() const = 0;

  /// Turns the calibration for a device mounted upside down, whose images are then put upright as
  /// `reorient_when_inverted` says; a second call turns it back.
  virtual void Rotate180() = 0;

  virtual CalibrationBlob to_blob() const = 0;

  /// How the images of an inverted device are put upright: all together turned by 180 degrees, or, when
  /// false, only exchanged. That is enough where the sensors are built in turned in opposite directions.
  virtual bool reorient_when_inverted() const = 0;
  /// 0: the camera's image is upright; 1 and 2: turned by a quarter, in opposite directions.
  virtual int get_camera_rotation(int camera) const = 0;

  /// The frame of this model's extrinsics.
  virtual CoordinateFrame get_native_frame() const = 0;
  /// From the native frame to `frame`; empty when the model can't give it.
  virtual std::optional<Matrix4> get_transform_to(CoordinateFrame frame) const = 0;
  /// One transform for each camera, as calibration files place it: in its own axes and metres.
  virtual void set_extrinsics(const std::vector<Matrix4>& extrinsics) = 0;
  /// One entry per camera.
  virtual std::vector<TensorExtrinsics> get_extrinsics_rt() const = 0;
};

}  // namespace vesk
