/*
 * Reads Kannala-Brandt cameras from a blob, JSON or a version 3 record, projects rays to pixels
 * and back, and writes the cameras out again. The constructors all end in the one that takes a
 * vector of cameras, which stores the records and then derives the rest from them. Whoever changes
 * the records must therefore run both update methods afterwards, as `Rotate180` does. The
 * extrinsic matrices and the default projection belong to the upright image, while tensor, JSON
 * and record carry the cameras as built in.
 */
#include "Calibration/KbRad4.h"

#include <fmt/format.h>

#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <opencv2/calib3d.hpp>
#include <stdexcept>
#include <utility>

#include "Calibration/CameraBlob.h"
#include "Calibration/Checks.h"
#include "Calibration/LegacyConvention.h"
#include "Calibration/NamedNumbers.h"
#include "log/Log.h"

namespace qm {
namespace {

using vesk::Matrix4;
using vesk::NamedNumbers;
using vesk::ReadNamedNumbers;
using vesk::Value;
using RowMajor3 = Eigen::Matrix<float, 3, 3, Eigen::RowMajor>;

constexpr std::array kRotationKeys{"r11", "r12", "r13", "r21", "r22", "r23", "r31", "r32", "r33"};
constexpr std::array kTranslationKeys{"tx", "ty", "tz"};
constexpr std::array kRadialKeys{"k1", "k2", "k3", "k4"};

/// A camera's block in a version 3 record.
struct RecordedCamera {
  float fx = 0;
  // Keeps the place of two floats that reading ignores and `Serialize` writes as zero.
  std::array<float, 2> unused{};
  float fy = 0;
  float cx = 0;
  float cy = 0;
  float skew = 0;
  std::array<float, 4> k{};
  std::array<float, 3> rotation{};  ///< axis times angle
  std::array<float, 3> translation{};
};
// `BitCast` needs equal sizes; this side has 17 floats, 68 bytes.
static_assert(sizeof(RecordedCamera) == sizeof(vesk::CameraCalibration));

// Rodrigues reads the matrix row by row, as `rotation` holds it. The length of the result is the
// angle in radians, at most pi, which the threshold in `update_extrinsic_matrices` relies on.
std::array<float, 3> RotationVector(const KbRad4Camera& camera) {
  cv::Vec3f vector;
  cv::Rodrigues(cv::Matx33f(camera.rotation.data()), vector);
  return {vector[0], vector[1], vector[2]};
}

void PlaceFromJson(KbRad4Camera& camera, const Value& json) {
  camera.rotation = ReadNamedNumbers(kRotationKeys, json.get("rotation"));
  camera.translation = ReadNamedNumbers(kTranslationKeys, json.get("translation"));
}

KbRad4Camera CameraFromJson(const Value& json) {
  const Value intrinsics = json.get("intrinsics");
  const Value affine = intrinsics.get("affine");

  KbRad4Camera camera;
  camera.intrinsics.fx = affine.getOr("fx", 0.0F);
  camera.intrinsics.fy = affine.getOr("fy", 0.0F);
  camera.intrinsics.cx = affine.getOr("cx", 0.0F);
  camera.intrinsics.cy = affine.getOr("cy", 0.0F);
  camera.intrinsics.skew = affine.getOr("skew", 0.0F);
  camera.intrinsics.k = ReadNamedNumbers(kRadialKeys, intrinsics.get("distortion").get("radial"));
  PlaceFromJson(camera, json.get("extrinsics"));
  return camera;
}

Value PlacementToJson(const KbRad4Camera& camera) {
  return Value::Hash{{"rotation", NamedNumbers(kRotationKeys, camera.rotation)},
                     {"translation", NamedNumbers(kTranslationKeys, camera.translation)}};
}

// Wraps the camera in `calibration`, the level that `CamerasFromJson` unpacks. The image size is
// not written, so a reader has to supply it.
Value CameraToJson(const KbRad4Camera& camera) {
  const KbRad4Intrinsics& in = camera.intrinsics;
  return Value::Hash{
      {"calibration",
       Value::Hash{
           {"name", "QM_kb_rad4"},
           {"intrinsics",
            Value::Hash{
                {"affine",
                 Value::Hash{{"fx", in.fx}, {"fy", in.fy}, {"cx", in.cx}, {"cy", in.cy}, {"skew", in.skew}}},
                {"distortion", Value::Hash{{"radial", NamedNumbers(kRadialKeys, in.k)}}}}},
           {"extrinsics", PlacementToJson(camera)}}}};
}

std::vector<KbRad4Camera> CamerasFromJson(float width, float height, const Value& json) {
  std::vector<KbRad4Camera> cameras;
  for (Value& entry : json.get("cameras").as<Value::Array>()) {
    KbRad4Camera& camera = cameras.emplace_back(CameraFromJson(entry["calibration"]));
    camera.width = width;
    camera.height = height;
  }
  return cameras;
}

std::vector<KbRad4Camera> CamerasFromRecord(float width, float height,
                                            const vesk::SerializedCalibration& record) {
  std::vector<KbRad4Camera> cameras;
  for (const vesk::CameraCalibration& block : record.cameras) {
    const auto recorded = vesk::BitCast<RecordedCamera>(block);
    KbRad4Camera& camera = cameras.emplace_back();
    // The braces fill `KbRad4Intrinsics` by position, so the order must follow that struct and not
    // the record.
    camera.intrinsics = {recorded.fx, recorded.fy, recorded.cx, recorded.cy, recorded.skew, recorded.k};
    cv::Matx33f rotation;
    cv::Rodrigues(cv::Vec3f(recorded.rotation.data()), rotation);
    std::copy_n(rotation.val, camera.rotation.size(), camera.rotation.begin());
    camera.translation = recorded.translation;
    camera.width = width;
    camera.height = height;
  }
  return cameras;
}

/// The pixel of the ray (x, y, 1): with r = |(x, y)| and theta = atan r,
/// theta_d = theta (1 + k1 theta^2 + k2 theta^4 + k3 theta^6 + k4 theta^8),
/// (x', y') = theta_d / r (x, y), pixel = (fx (x' + skew y') + cx, fy y' + cy).
vesk::Point2 Project(const KbRad4Intrinsics& camera, float x, float y) {
  const double r = std::sqrt(double{x * x} + double{y * y});
  if (r == 0) return {camera.cx, camera.cy};  // the quotient below has no value on the optical axis

  const auto& [k1, k2, k3, k4] = camera.k;
  const double theta = std::atan(r);
  const double theta2 = theta * theta;
  // Horner's scheme. For the ray (1, 0) with k1 = 0.1 and the other k zero, theta = 0.7854 and
  // theta_d = 0.7854 * 1.0617 = 0.8338; fx = 100, cx = 200 and no skew then give pixel x = 283.4.
  const double theta_d = theta * (1 + theta2 * (k1 + theta2 * (k2 + theta2 * (k3 + theta2 * k4))));
  const double distorted_x = x * theta_d / r;
  const double distorted_y = y * theta_d / r;
  return {static_cast<float>((camera.skew * distorted_y + distorted_x) * camera.fx + camera.cx),
          static_cast<float>(camera.fy * distorted_y + camera.cy)};
}

}  // namespace

Matrix4 KbRad4Camera::transform() const {
  Matrix4 matrix = Matrix4::Identity();
  // Eigen stores column by column unless told otherwise; without the row-major map the rotation
  // would come out transposed, that is, inverted.
  matrix.topLeftCorner<3, 3>() = Eigen::Map<const RowMajor3>(rotation.data());
  matrix.topRightCorner<3, 1>() = Eigen::Map<const Eigen::Vector3f>(translation.data());
  return matrix;
}

// Keeps the upper three rows alone, so the bottom row must be 0, 0, 0, 1, which `transform` puts
// back.
void KbRad4Camera::set_transform(const Matrix4& transform) {
  Eigen::Map<RowMajor3>(rotation.data()) = transform.topLeftCorner<3, 3>();
  Eigen::Map<Eigen::Vector3f>(translation.data()) = transform.topRightCorner<3, 1>();
}

KbRad4::KbRad4(std::vector<KbRad4Camera> cameras, const std::optional<Matrix4>& legacy_transform)
    : camera_records_(std::move(cameras)), legacy_transform_(legacy_transform) {
  update_extrinsic_matrices();
  update_stereographic_maps();
}

KbRad4::KbRad4(const std::vector<std::uint8_t>& blob)
    : KbRad4(vesk::ReadCameraBlob<KbRad4Camera>(blob, "KbRad4")) {}

KbRad4::KbRad4(float width, float height, const Value& json)
    : KbRad4(CamerasFromJson(width, height, json), ReadLegacyTransform(json)) {}

KbRad4::KbRad4(float width, float height, const vesk::SerializedCalibration& record)
    : KbRad4(CamerasFromRecord(width, height, record)) {}

// Gives nothing when the entry converts to false and throws when it is something other than a
// hash. It uses no members, so the JSON constructor can call it for its arguments.
std::optional<Matrix4> KbRad4::ReadLegacyTransform(const Value& json) {
  const Value transform = json.get("vesk_legacy_transform");
  if (!transform.as<bool>()) return {};
  if (!transform.is<Value::Hash>()) throw std::runtime_error("Value is not a hash");

  KbRad4Camera placed;
  PlaceFromJson(placed, transform);
  return placed.transform();
}

vesk::SerializedCalibration KbRad4::Serialize() const {
  if (camera_records_.size() != 2) {
    constexpr const char* message =
        "Only 2 camera KbRad4 calibrations can be serialized to Zorvalith camera format";
    VESK_LOG_ERROR(console, "{}", message);
    throw std::runtime_error(message);
  }

  vesk::SerializedCalibration record;
  record.version = 3;
  for (std::size_t i = 0; i < 2; ++i) {
    const KbRad4Camera& camera = camera_records_[i];
    const KbRad4Intrinsics& in = camera.intrinsics;
    const RecordedCamera recorded{
        in.fx, {}, in.fy, in.cx, in.cy, in.skew, in.k, RotationVector(camera), camera.translation};
    record.cameras[i] = vesk::BitCast<vesk::CameraCalibration>(recorded);
  }
  vesk::writeCalibrationChecksum(record);
  return record;
}

// Leaves out the quarter turn of the image, which `get_extrinsic_matrix` includes.
Matrix4 KbRad4::get_camera_transform(int camera) const {
  return vesk::ToLegacyConvention(vesk::CameraAt(camera_records_, camera).transform());
}

void KbRad4::update_extrinsic_matrices() {
  // This is pi - 0.1, about 174.3 degrees. Cameras turned by a quarter in opposite directions
  // differ by half a turn about z, so the vector of camera 1 is near (0, 0, pi) or (0, 0, -pi). A
  // turn of 170 degrees gives 2.967 and does not count.
  constexpr double kAlmostHalfTurn = 3.041592653589793;
  quarter_turned_ = camera_records_.size() == 2 &&
                    std::abs(double{RotationVector(camera_records_[1])[2]}) > kAlmostHalfTurn;

  // The loop reads `quarter_turned_` through `get_camera_rotation`, so the flag must be set first.
  // Clearing keeps a repeated call from appending to old matrices.
  extrinsic_matrices_.clear();
  for (int i = 0; i < static_cast<int>(camera_records_.size()); ++i)
    extrinsic_matrices_.push_back(vesk::cameraRotationMatrix(get_camera_rotation(i)) *
                                  get_camera_transform(i));
}

// Code 1 stands for a clockwise quarter turn of the image, 2 for a counterclockwise one, 0 for
// none.
int KbRad4::get_camera_rotation(int camera) const {
  if (!quarter_turned_) return 0;
  return camera == 0 ? 2 : camera == 1 ? 1 : 0;
}

KbRad4Intrinsics KbRad4::get_rotated_intrinsics(int camera) const {
  const KbRad4Camera& raw = vesk::CameraAt(camera_records_, camera);
  const int code = get_camera_rotation(camera);
  KbRad4Intrinsics turned = raw.intrinsics;
  if (code == 0) return turned;

  std::swap(turned.fx, turned.fy);
  turned.skew = 0;
  // Both lines read from `raw` because `turned.cx` is already overwritten when cy is worked out.
  // For a 640 x 480 image with principal point (300, 200), code 1 gives (479 - 200, 300) = (279,
  // 300) and code 2 gives (200, 639 - 300) = (200, 339).
  turned.cx = code == 1 ? raw.height - 1 - raw.intrinsics.cy : raw.intrinsics.cy;
  turned.cy = code == 1 ? raw.intrinsics.cx : raw.width - 1 - raw.intrinsics.cx;
  return turned;
}

// Divides by the depth, the second component, to get the ray (x, y, 1) for `Project`. The depth
// must not be zero, and a negative one gives the pixel of the mirrored point.
vesk::Point2 KbRad4::project(int camera, const Eigen::Vector3f& point, bool rotated_intrinsics) const {
  const KbRad4Intrinsics intrinsics = rotated_intrinsics ? get_rotated_intrinsics(camera)
                                                         : vesk::CameraAt(camera_records_, camera).intrinsics;
  return Project(intrinsics, point.x() / point.y(), point.z() / point.y());
}

vesk::Point2 KbRad4::RectilinearToPixel(const vesk::Point2& point, int camera,
                                        bool rotated_intrinsics) const {
  return project(camera, {point.x(), 1, point.y()}, rotated_intrinsics);
}

vesk::Point2 KbRad4::RectilinearToPixel(const vesk::Point2& point, int camera) const {
  return RectilinearToPixel(point, camera, true);
}

vesk::Point2 KbRad4::PixelToRectilinear(const vesk::Point2& pixel, int camera) const {
  const KbRad4Intrinsics in = get_rotated_intrinsics(camera);
  const cv::Matx33f matrix(in.fx, 0, in.cx, 0, in.fy, in.cy, 0, 0, 1);
  // Takes back what `Project` added to x: (pixel y - cy) / fy is y', and the skew part is fx *
  // skew * y'. With fx = fy = 400, skew = 0.01 and a pixel 100 below cy, that is 1 pixel.
  const float skewed = in.fx * in.skew * (pixel.y() - in.cy) / in.fy;  // OpenCV knows no skew

  std::array<cv::Vec2f, 1> ray;
  cv::fisheye::undistortPoints(std::array{cv::Vec2f(pixel.x() - skewed, pixel.y())}, ray, matrix, in.k);
  return {ray[0][0], ray[0][1]};
}

void KbRad4::fill_undistortion_table(float* table, int columns, int rows, int camera) const {
  const KbRad4Intrinsics intrinsics = get_rotated_intrinsics(camera);
  const KbRad4Camera& raw = camera_records_[static_cast<std::size_t>(camera)];
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      // The half puts the ray at the middle of its cell: 8 columns run from (0 - 4 + 0.5) / 8 =
      // -0.4375 to 0.4375. The indices must stay signed, as half of them go negative here.
      const vesk::Point2 pixel = Project(intrinsics, (column - columns / 2 + 0.5F) * 0.125F,  //
                                         (row - rows / 2 + 0.5F) * 0.125F);
      *table++ = pixel.x() / raw.width;
      *table++ = 1 - pixel.y() / raw.height;
    }
  }
}

// The count comes first, then 23 floats per camera: 5 for the affine part, 4 for k, 2 zeros and 12
// extrinsics, so two cameras make 47. The values are those of the raw image, without the quarter
// turn.
std::vector<float> KbRad4::as_vector() const {
  VESK_LOG_TRACE(console, "Using KbRad4 tensor output");
  std::vector<float> tensor;
  tensor.reserve(1 + 23 * camera_records_.size());
  tensor.push_back(static_cast<float>(camera_records_.size()));
  for (const KbRad4Camera& camera : camera_records_) {
    const KbRad4Intrinsics& in = camera.intrinsics;
    const std::array<float, 12> extrinsics = vesk::TensorValues(vesk::ToLegacyConvention(camera.transform()));
    tensor.insert(tensor.end(), {in.fx, in.fy, in.cx, in.cy, in.skew});
    tensor.insert(tensor.end(), in.k.begin(), in.k.end());
    tensor.insert(tensor.end(), {0, 0});
    tensor.insert(tensor.end(), extrinsics.begin(), extrinsics.end());
  }
  return tensor;
}

std::vector<vesk::TensorExtrinsics> KbRad4::get_extrinsics_rt() const {
  std::vector<vesk::TensorExtrinsics> extrinsics;
  // The offset is where the 12 extrinsics start in `as_vector`: 12 for camera 0, after the count
  // and 11 floats, and 35 for camera 1. The two methods must change together.
  for (std::size_t i = 0; i < camera_records_.size(); ++i)
    extrinsics.push_back(
        {vesk::TensorValues(vesk::ToLegacyConvention(camera_records_[i].transform())), 23 * i + 12});
  return extrinsics;
}

std::string KbRad4::pretty_print() const {
  std::string text = "The tensor from KbRad4\n";
  for (const float value : as_vector()) text += fmt::format("{:f}\n", value);
  return text;
}

Value KbRad4::to_json() const {
  Value::Array cameras;
  for (const KbRad4Camera& camera : camera_records_) cameras.push_back(CameraToJson(camera));
  Value json = Value::Hash{{"cameras", std::move(cameras)}};

  // Written only if it was given; a transform that `GetTransformToVeskLegacy` works out itself is
  // not stored.
  if (legacy_transform_) {
    KbRad4Camera placed;
    placed.set_transform(*legacy_transform_);
    json.set("vesk_legacy_transform", PlacementToJson(placed));
  }
  return json;
}

std::vector<float> KbRad4::get_distortion_coefficients(int camera) const {
  const auto& k = vesk::CameraAt(camera_records_, camera).intrinsics.k;
  return {k.begin(), k.end()};
}

std::vector<float> KbRad4::get_camera_matrix(int camera) const {
  const KbRad4Intrinsics& in = vesk::CameraAt(camera_records_, camera).intrinsics;
  return {in.fx, 0, in.cx, 0, in.fy, in.cy, 0, 0, 1};
}

Matrix4 KbRad4::get_extrinsic_matrix(int camera) const {
  if (camera < 0 || static_cast<std::size_t>(camera) >= extrinsic_matrices_.size())
    throw std::runtime_error("Out of bounds access to KbRad4 extrinsic matrices");
  return extrinsic_matrices_[static_cast<std::size_t>(camera)];
}

Matrix4 KbRad4::get_scale_offset_matrix(int camera) const {
  const KbRad4Camera& raw = vesk::CameraAt(camera_records_, camera);
  Matrix4 matrix;
  // Takes the first and third coordinates from [-4, 4] onto the full image and leaves the second,
  // the depth, alone. With width 640, x = -4 gives 0, x = 0 gives 320 and x = 4 gives 640.
  matrix << raw.width / 8, 0, 0, raw.width / 2,  //
      0, 1, 0, 0,                                //
      0, 0, raw.height / 8, raw.height / 2,      //
      0, 0, 0, 1;
  return matrix;
}

std::int64_t KbRad4::get_baseline() const {
  if (camera_records_.size() < 2) return 0;

  const Eigen::Map<const Eigen::Vector3f> first(camera_records_[0].translation.data());
  const Eigen::Map<const Eigen::Vector3f> second(camera_records_[1].translation.data());
  // Metres become micrometres: 0.064 m gives about 64000. The difference of the translations is
  // the distance between the cameras as long as the first has translation zero.
  return vesk::ToInteger<std::int64_t>(double{(first - second).norm()} * 1e6);
}

void KbRad4::Rotate180() {
  if (camera_records_.size() == 2) {
    KbRad4Camera& first = camera_records_[0];
    KbRad4Camera& second = camera_records_[1];
    // The cameras trade places, so the way from camera 0 to camera 1 is now walked backwards. The
    // first keeps its placement as the origin.
    second.set_transform(second.transform().inverse());
    std::swap(first.intrinsics, second.intrinsics);
  }
  // This depends on `quarter_turned_` and so must come before the update below sets it anew. A
  // half turn sends cx = 300 to 339 at width 640.
  if (reorient_when_inverted()) {
    for (KbRad4Camera& camera : camera_records_) {
      camera.intrinsics.cx = camera.width - 1 - camera.intrinsics.cx;
      camera.intrinsics.cy = camera.height - 1 - camera.intrinsics.cy;
      camera.set_transform(vesk::TurnImages(camera.transform()));
    }
  }
  update_extrinsic_matrices();
  // Makes a new holder instead of changing the old one, so copies that share the old one keep maps
  // that fit their own cameras.
  update_stereographic_maps();
}

vesk::CalibrationBlob KbRad4::to_blob() const {
  vesk::CalibrationBlob blob;
  blob.type = get_type();
  blob.shared = true;
  // The cameras go in without `legacy_transform_`, and the constructor that reads a blob starts
  // without one.
  blob.data = vesk::WriteCameraBlob(camera_records_);
  return blob;
}

// Placements are relative to camera 0, hence the identity. The result is empty for an unlisted
// frame or an unknown legacy transform.
std::optional<Matrix4> KbRad4::get_transform_to(vesk::CoordinateFrame frame) const {
  switch (frame) {
    case vesk::CoordinateFrame::VeskLegacy:
      return GetTransformToVeskLegacy();
    case vesk::CoordinateFrame::CamZero:
      return Matrix4::Identity();
  }
  return {};
}

void KbRad4::set_extrinsics(const std::vector<Matrix4>&) { throw std::runtime_error("Unsupported"); }

}  // namespace qm
