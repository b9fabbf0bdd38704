/*
 * Models a pair of fisheye cameras and maps between their pixels and straight rays with OpenCV's
 * fisheye functions. The data comes from JSON, from two lists of coefficients or ready made, and
 * each way ends in the one constructor that checks the image size. A single order of eleven
 * numbers per camera serves the tensor, the blob and the coefficient lists, so these have to
 * change together. The focal lengths, centres and image size are in pixels, and the rays are
 * points on the plane z = 1.
 */
#include "Calibration/FisheyeCalibration.h"

#include <fmt/format.h>

#include <algorithm>
#include <opencv2/calib3d.hpp>
#include <stdexcept>

#include "Calibration/Bytes.h"
#include "Calibration/Checks.h"
#include "Calibration/NamedNumbers.h"

namespace vesk {
namespace {

constexpr int kLargestSide = 4096;
// The order of the keys matters here and in the two lists below: the values are matched to them by
// position, both when reading and when writing.
constexpr std::array kMatrixKeys{"fx", "fy", "cx", "cy"};
constexpr std::array kDistortionKeys{"k1", "k2", "k3", "k4"};
constexpr std::array kRotationKeys{"rx", "ry", "rz"};

/// The order in which a camera's numbers stand in the tensor and the blob.
std::array<float, 11> Coefficients(const FisheyeCamera& camera) {
  const auto& [k1, k2, k3, k4] = camera.distortion;
  const auto& [rx, ry, rz] = camera.rotation;
  return {camera.fx, camera.fy, camera.cx, camera.cy, k1, k2, k3, k4, rx, ry, rz};
}

// Index 0 holds the baseline, so the camera's own numbers begin at 1.
FisheyeCamera CameraFromCoefficients(const std::vector<float>& c) {
  return {c[1], c[2], c[3], c[4], {c[5], c[6], c[7], c[8]}, {c[9], c[10], c[11]}};
}

// Each list holds the baseline and then eleven camera numbers, twelve in all, as a block of
// to_blob does. The baseline is taken from the left list, and the first number of the right one is
// ignored. The 23 numbers of as_vector are a different layout.
FisheyeCalibrationData DataFromCoefficients(const std::vector<float>& left, const std::vector<float>& right) {
  if (left.size() != 12 || right.size() != 12)
    throw std::runtime_error(
        fmt::format("Incorrect calibration format, attempted deserialisation of fisheyecalibration from "
                    "coefficients: {} {}",
                    left.size(), right.size()));
  return {left[0], CameraFromCoefficients(left), CameraFromCoefficients(right)};
}

FisheyeCamera CameraFromJson(const Value& json) {
  // The references looked up below can point into this hash, so it has to live until the camera is
  // built.
  const Value::Hash camera = json.getHash();
  const Value& intrinsics = Lookup(camera, "intrinsics");
  const Value::Hash extrinsics = Lookup(camera, "extrinsics").getHash();
  const auto [fx, fy, cx, cy] = RequireNamedNumbers(kMatrixKeys, intrinsics);
  return {fx,
          fy,
          cx,
          cy,
          RequireNamedNumbers(kDistortionKeys, Lookup(intrinsics.asHash(), "distortion")),
          RequireNamedNumbers(kRotationKeys, Lookup(extrinsics, "rotation"))};
}

FisheyeCalibrationData DataFromJson(const Value& json) {
  const std::string name = json.get("name").ToString();
  if (name != "fisheye")
    throw std::runtime_error(fmt::format("FisheyeCalibration cannot be deserialised from: {}", name));
  // A missing baseline counts as 0, which puts both cameras in the same place; a missing side has
  // no such default here.
  return {json.getOr("baseline", 0.0F), CameraFromJson(json.get("left")), CameraFromJson(json.get("right"))};
}

Value CameraToJson(const FisheyeCamera& camera) {
  Value intrinsics = NamedNumbers(kMatrixKeys, {camera.fx, camera.fy, camera.cx, camera.cy});
  intrinsics.set("distortion", NamedNumbers(kDistortionKeys, camera.distortion));
  return Value::Hash{{"intrinsics", std::move(intrinsics)},
                     {"extrinsics", Value::Hash{{"rotation", NamedNumbers(kRotationKeys, camera.rotation)}}}};
}

cv::Matx33f CameraMatrix(const FisheyeCamera& camera) {
  return {camera.fx, 0, camera.cx, 0, camera.fy, camera.cy, 0, 0, 1};
}

}  // namespace

// The other constructors delegate to this one, so their data is read before the size is checked.
// Sides of zero have to be refused because the undistortion table divides by them.
FisheyeCalibration::FisheyeCalibration(int width, int height, const FisheyeCalibrationData& data)
    : width_(static_cast<float>(width)), height_(static_cast<float>(height)), data_(data) {
  if (std::min(width, height) < 1 || std::max(width, height) > kLargestSide)
    throw std::runtime_error(
        fmt::format("A fisheye calibration needs images of 1 to {} pixels a side, not {} x {}", kLargestSide,
                    width, height));
}

FisheyeCalibration::FisheyeCalibration(int width, int height, const Value& json)
    : FisheyeCalibration(width, height, DataFromJson(json)) {}

FisheyeCalibration::FisheyeCalibration(int width, int height, const std::vector<float>& left,
                                       const std::vector<float>& right)
    : FisheyeCalibration(width, height, DataFromCoefficients(left, right)) {}

// Fills the table row by row with two floats for each cell, so it needs room for 2 * columns *
// rows of them. Each cell stands for a pixel of a straightened image with the lens's own focal
// lengths and centre, and gets the place in the distorted image to sample. The rotation is not
// applied.
void FisheyeCalibration::fill_undistortion_table(float* table, int columns, int rows, int camera) const {
  const FisheyeCamera& lens = this->camera(camera);
  std::vector<cv::Vec2f> rays;
  rays.reserve(static_cast<std::size_t>(columns) * rows);
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      // Takes the centre of the cell to pixel coordinates whose whole numbers are pixel centres.
      // With a width of 640 and 64 columns, column 0 gives 0.5 * 10 - 0.5 = 4.5, the middle of
      // pixels 0 to 9.
      const float x = (column + 0.5F) * width_ / columns - 0.5F;
      const float y = (row + 0.5F) * height_ / rows - 0.5F;
      rays.emplace_back((x - lens.cx) / lens.fx, (y - lens.cy) / lens.fy);
    }
  }

  std::vector<cv::Vec2f> pixels;
  cv::fisheye::distortPoints(rays, pixels, CameraMatrix(lens), lens.distortion);
  // Results are fractions of the image size with y counted from the bottom: at a height of 400,
  // pixel row 100 becomes 0.75. They aren't clamped, so a ray that leaves the image gives values
  // outside 0 to 1.
  for (const cv::Vec2f& pixel : pixels) {
    *table++ = pixel[0] / width_;
    *table++ = 1 - pixel[1] / height_;
  }
}

// Gives 23 numbers: the baseline at 0, the left camera at 1 to 11 and the right one at 12 to 22.
std::vector<float> FisheyeCalibration::as_vector() const {
  std::vector<float> tensor{data_.baseline};
  for (const FisheyeCamera& camera : {data_.left, data_.right}) {
    const std::array<float, 11> coefficients = Coefficients(camera);
    tensor.insert(tensor.end(), coefficients.begin(), coefficients.end());
  }
  return tensor;
}

std::string FisheyeCalibration::pretty_print() const {
  const auto describe = [](const char* label, const FisheyeCamera& camera) {
    const auto& [k1, k2, k3, k4] = camera.distortion;
    const auto& [rx, ry, rz] = camera.rotation;
    return fmt::format(
        "{}\n"
        "\tFocal lengths\n\t\tX: {}\n\t\tY: {}\n"
        "\tPrinciple Point ({},{})\n"
        "\tDistortion coefficients\n\t\t{}\n\t\t{}\n\t\t{}\n\t\t{}\n"
        "\tRotation Vector\n\t\t[{},{},{}]\n",
        label, camera.fx, camera.fy, camera.cx, camera.cy, k1, k2, k3, k4, rx, ry, rz);
  };
  return "\nFish Eye Calibration\n" + describe("Left Camera", data_.left) +
         describe("Right Camera", data_.right);
}

// Writes the form that DataFromJson reads. The image size isn't part of it, so whoever reads it
// back has to supply the size.
Value FisheyeCalibration::to_json() const {
  return Value::Hash{{"name", "fisheye"},
                     {"baseline", data_.baseline},
                     {"left", CameraToJson(data_.left)},
                     {"right", CameraToJson(data_.right)}};
}

std::vector<float> FisheyeCalibration::get_distortion_coefficients(int camera) const {
  const auto& k = this->camera(camera).distortion;
  return {k.begin(), k.end()};
}

std::vector<float> FisheyeCalibration::get_camera_matrix(int camera) const {
  const cv::Matx33f matrix = CameraMatrix(this->camera(camera));
  // Nine numbers row by row: fx, 0, cx, 0, fy, cy, 0, 0, 1.
  return {matrix.val, matrix.val + 9};
}

// Holds only the shift along x: a baseline of 64 gives -32 for camera 0 and 32 for any other
// index. The rotation vector is applied in the two point conversions below instead.
Matrix4 FisheyeCalibration::get_extrinsic_matrix(int camera) const {
  Matrix4 matrix = Matrix4::Identity();
  matrix(0, 3) = camera == 0 ? -data_.baseline / 2 : data_.baseline / 2;
  return matrix;
}

Point2 FisheyeCalibration::PixelToRectilinear(const Point2& pixel, int camera) const {
  const FisheyeCamera& lens = this->camera(camera);
  std::array<cv::Vec2f, 1> ray;
  // Without a new camera matrix as a last argument, OpenCV returns normalised coordinates, not
  // pixels. The rotation acts on the ray after the distortion is removed.
  cv::fisheye::undistortPoints(std::array{cv::Vec2f(pixel.x(), pixel.y())}, ray, CameraMatrix(lens),
                               lens.distortion, lens.rotation);
  return {ray[0][0], ray[0][1]};
}

Point2 FisheyeCalibration::RectilinearToPixel(const Point2& point, int camera) const {
  const FisheyeCamera& lens = this->camera(camera);
  // Negating a rotation vector keeps the axis and reverses the angle, which undoes the turn made
  // by PixelToRectilinear. For example, (0, 0.1, 0) becomes (0, -0.1, 0).
  const cv::Vec3f back = -cv::Vec3f(lens.rotation.data());
  std::array<cv::Vec2f, 1> pixel;
  cv::fisheye::projectPoints(std::array{cv::Vec3f(point.x(), point.y(), 1)}, pixel, back, cv::Vec3f(),
                             CameraMatrix(lens), lens.distortion);
  return {pixel[0][0], pixel[0][1]};
}

// Spreads the range -4 to 4 over the whole image, whichever camera is asked for. At a width of
// 640, x becomes 80 x + 320, so -4 lands on 0 and 4 on 640.
Matrix4 FisheyeCalibration::get_scale_offset_matrix(int) const {
  Matrix4 matrix;
  matrix << width_ / 8, 0, 0, width_ / 2,  //
      0, height_ / 8, 0, height_ / 2,      //
      0, 0, 1, 0,                          //
      0, 0, 0, 1;
  return matrix;
}

// Scales by 1000 and drops the fraction: 62.5 gives 62500. NaN or a product beyond 32 bits gives
// the lowest 32-bit value, although the result type is wider.
std::int64_t FisheyeCalibration::get_baseline() const {
  return ToInteger<std::int32_t>(data_.baseline * 1000);
}

CalibrationBlob FisheyeCalibration::to_blob() const {
  CalibrationBlob blob;
  blob.type = get_type();
  for (int i = 0; i < 2; ++i) {
    std::vector<std::uint8_t>& block = blob.camera_data[static_cast<std::size_t>(i)];
    const std::array<float, 11> coefficients = Coefficients(camera(i));
    // The baseline is repeated in both blocks, so each holds twelve floats in the order that
    // DataFromCoefficients expects.
    AppendBytes(block, &data_.baseline, 1);
    AppendBytes(block, coefficients.data(), coefficients.size());
  }
  return blob;
}

// The legacy frame is the model's own, midway between the cameras, so it needs no change; camera
// zero lies half a baseline from it. An empty result means that the model has no transform to the
// frame.
std::optional<Matrix4> FisheyeCalibration::get_transform_to(CoordinateFrame frame) const {
  switch (frame) {
    case CoordinateFrame::VeskLegacy:
      return Matrix4::Identity();
    case CoordinateFrame::CamZero:
      return get_extrinsic_matrix(0);
  }
  return {};
}

// Throws for any input, even an empty list, so callers can't move the cameras of this model
// through it.
void FisheyeCalibration::set_extrinsics(const std::vector<Matrix4>&) {
  throw std::runtime_error("Unsupported");
}

std::vector<TensorExtrinsics> FisheyeCalibration::get_extrinsics_rt() const {
  throw std::runtime_error("Unsupported");
}

}  // namespace vesk
