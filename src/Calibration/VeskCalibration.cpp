/*
 * Models a rigid stereo pair: it maps points between pixels and the rectified plane, and turns
 * matched points into positions. A checksummed record or JSON supplies the source values; both
 * ways then place the cameras half a baseline either side of the origin, prepare them and fit
 * their inverse sets. The constructor that takes finished cameras leaves their positions to the
 * caller. Record, JSON and blob carry source values only, so whatever is derived from them is
 * computed again on loading. Turning the device upside down rebuilds the whole object with the
 * cameras exchanged.
 */
#include "Calibration/VeskCalibration.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <sstream>
#include <stdexcept>
#include <tuple>

#include "Calibration/Bytes.h"
#include "Calibration/Checks.h"
#include "Calibration/LegacyGrid.h"
#include "geometry/CameraRays.h"
#include "utility/Lookup.h"
#include "utility/Value.h"

namespace vesk {
namespace {

constexpr std::uint8_t kNewestVersion = 128;

// Fills only what the record stores. The position comes from placeCameras and the derived values
// from prepareCameras, so a camera made here can't map points yet.
LegacyCamera fromRecord(const CameraCalibration& record) {
  const auto& [intrinsics, extrinsics] = record;
  LegacyCamera camera;
  camera.f = intrinsics.f;
  camera.offset = {intrinsics.offset[0], intrinsics.offset[1]};
  camera.tangential = intrinsics.tangential;
  camera.radial = intrinsics.radial;
  camera.extrinsicF = extrinsics.f;
  camera.x0 = extrinsics.x0;
  camera.y0 = extrinsics.y0;
  camera.rotation = extrinsics.rotation;
  return camera;
}

// The inverse of fromRecord. Position and fitted sets are dropped, as they follow from the
// baseline and the stored values.
CameraCalibration toRecord(const LegacyCamera& camera) {
  return {{camera.f, {camera.offset.x(), camera.offset.y()}, camera.tangential, camera.radial},
          {camera.extrinsicF, camera.x0, camera.y0, camera.rotation}};
}

// The copy has no bound of its own: it relies on ReadFloats to return no more than N numbers.
template <std::size_t N>
std::array<float, N> readArray(const Value::Hash& json, const char* key) {
  const std::vector<float> numbers = ReadFloats(Lookup(json, key), N);
  std::array<float, N> result{};
  std::copy(numbers.begin(), numbers.end(), result.begin());
  return result;
}

CameraCalibration readCamera(const Value::Hash& json) {
  const Value::Hash intrinsics = Lookup(json, "intrinsics").getHash();
  CameraCalibration camera;
  camera.intrinsics.f = Lookup(intrinsics, "f").as<float>();
  camera.intrinsics.offset = readArray<2>(intrinsics, "offset");
  camera.intrinsics.tangential = readArray<2>(intrinsics, "tangential");
  camera.intrinsics.radial = readArray<6>(intrinsics, "radial");

  const Value::Hash extrinsics = Lookup(json, "extrinsics").getHash();
  camera.extrinsics.f = Lookup(extrinsics, "f").as<float>();
  camera.extrinsics.x0 = Lookup(extrinsics, "x0").as<float>();
  camera.extrinsics.y0 = Lookup(extrinsics, "y0").as<float>();
  camera.extrinsics.rotation = readArray<3>(extrinsics, "rotation");
  // JSON lists the angles first to last, cameras and records last to first.
  std::reverse(camera.extrinsics.rotation.begin(), camera.extrinsics.rotation.end());
  return camera;
}

// The structured binding names the stored angles last to first, which undoes the reversal in
// readCamera: stored (3, 2, 1) is written as [1, 2, 3]. The image offset belongs to the
// calibration, not to the camera record, so it is passed separately.
Value cameraToJson(const CameraCalibration& camera, const Point2& imageOffset) {
  const auto& [intrinsics, extrinsics] = camera;
  const auto [rot2, rot1, rot0] = extrinsics.rotation;
  return Value::Hash{
      {"img_offset", Value::Array{imageOffset.x(), imageOffset.y()}},
      {"intrinsics", Value::Hash{{"f", intrinsics.f},
                                 {"offset", ArrayToValue(intrinsics.offset)},
                                 {"tangential", ArrayToValue(intrinsics.tangential)},
                                 {"radial", ArrayToValue(intrinsics.radial)}}},
      {"extrinsics", Value::Hash{{"f", extrinsics.f},
                                 {"rotation", Value::Array{rot0, rot1, rot2}},
                                 {"x0", extrinsics.x0},
                                 {"y0", extrinsics.y0}}},
  };
}

/// The camera as it looks from a device that is mounted upside down.
LegacyCamera turned(const LegacyCamera& camera) {
  // Only source values and the position are set. The fitted sets stay empty, so the result has to
  // go through a constructor with fitting on.
  LegacyCamera result;
  result.f = camera.f;
  // A half turn takes P on the calibrated plane to -1 - P, and the offset moves with it: 189.5
  // becomes -190.5.
  result.offset = Point2(-1, -1) - camera.offset;
  result.tangential = {-camera.tangential[0], -camera.tangential[1]};
  // The radial factor depends on the squared radius alone, which a half turn leaves as it is; the
  // tangential terms have a direction and change sign.
  result.radial = camera.radial;
  result.extrinsicF = camera.f;
  result.x0 = -camera.x0;
  result.y0 = -camera.y0;
  result.rotation = {-camera.rotation[0], -camera.rotation[1], camera.rotation[2]};
  // Camera 1 at -baseline / 2 lands at +baseline / 2, the place of camera 0, which is what the
  // exchange in Rotate180 needs.
  result.position = -camera.position;
  return result;
}

Matrix4 translationAlongX(float x) {
  Matrix4 matrix = Matrix4::Identity();
  matrix(0, 3) = x;
  return matrix;
}

template <typename T>
bool sameBytes(const T& a, const T& b) {
  return std::memcmp(&a, &b, sizeof(T)) == 0;
}

}  // namespace

// The members are filled before the body checks the record, but nothing is derived from them until
// all three checks have passed. A failed check throws, so no half-read calibration exists. Version
// 128 is accepted, 129 refused.
VeskCalibration::VeskCalibration(float width, float height, const SerializedCalibration& record,
                                 const ImageOffsets& img_offset, const std::array<float, 2>& img_scale)
    : baseline_(record.baseline),
      Q2init_(record.Q2init),
      version_(record.version),
      cameras_{fromRecord(record.cameras[0]), fromRecord(record.cameras[1])},
      width_(width),
      height_(height),
      img_offset_(img_offset),
      img_scale_(img_scale) {
  if (record.signature != SerializedCalibration{}.signature)
    throw calibration_exception("Unexpected header signature for the calibration");
  if (!verifyCalibrationChecksum(record))
    throw calibration_exception("Fatal error: Corrupt calibration data (Incorrect checksum)");
  if (record.version > kNewestVersion)
    throw calibration_exception("Fatal error: Corrupt calibration data (Incorrect version)");

  placeCameras();
  prepareCameras(true);
}

// The JSON holds no image size, so the caller has to know it. A missing version reads as 0, not as
// the member's default of 2.
VeskCalibration::VeskCalibration(float width, float height, const Value& json)
    : baseline_(json.getOr("baseline", 0.0F)),
      Q2init_(json.getOr("Q2init", 0.0F)),
      version_(static_cast<std::uint8_t>(json.getOr("version", std::int32_t{0}))),
      width_(width),
      height_(height) {
  const std::string name = json.get("name").ToString();
  if (name != "vesk")
    throw std::runtime_error(fmt::format("VeskCalibration cannot be deserialised from: {}", name));

  const std::vector<float> scale = ReadFloats(json.get("img_scale"), 2);
  img_scale_ = {scale[0], scale[1]};

  const char* const names[] = {"left", "right"};
  for (int i = 0; i < 2; ++i) {
    const Value::Hash camera = json.get(names[i]).getHash();
    const auto offset = readArray<2>(camera, "img_offset");
    // The four offsets are stored as left x, left y, right x, right y; camera i starts at 2 * i.
    std::copy(offset.begin(), offset.end(), img_offset_.begin() + 2 * i);
    cameras_[i] = fromRecord(readCamera(camera));
  }

  placeCameras();
  prepareCameras(true);
}

// Doesn't call placeCameras: left and right must arrive with their positions set, or both stay
// wherever the caller left them.
VeskCalibration::VeskCalibration(float width, float height, float baseline, float Q2init,
                                 const LegacyCamera& left, const LegacyCamera& right,
                                 const ImageOffsets& img_offset, const std::array<float, 2>& img_scale,
                                 bool fit)
    : baseline_(baseline),
      Q2init_(Q2init),
      cameras_{left, right},
      width_(width),
      height_(height),
      img_offset_(img_offset),
      img_scale_(img_scale) {
  prepareCameras(fit);
}

void VeskCalibration::placeCameras() {
  // Camera 0 sits on the positive side: a baseline of 40 mm puts it at x = 20 and camera 1 at x =
  // -20. The extrinsic matrices and Rotate180 depend on these signs.
  cameras_[0].position = {baseline_ / 2, 0, 0};
  cameras_[1].position = {-baseline_ / 2, 0, 0};
}

void VeskCalibration::prepareCameras(bool fit) {
  // The cameras get equal and opposite shifts: a baseline of 40 and a Q2init of 0.01 give 0.2 and
  // -0.2.
  const double shift = baseline_ * 0.5 * Q2init_;
  cameras_[0].Prepare(shift);
  cameras_[1].Prepare(-shift);
  // Without fitting, the sets and limits that came with the cameras are kept, as for a camera that
  // has only its fitted set.
  if (!fit) return;
  for (LegacyCamera& camera : cameras_) camera.FitInverseSets();
}

Point2 VeskCalibration::imageOffset(int camera) const {
  return camera == 0 ? Point2(img_offset_[0], img_offset_[1]) : Point2(img_offset_[2], img_offset_[3]);
}

SerializedCalibration VeskCalibration::to_record() const {
  // A default record already has the signature that the reading constructor compares with.
  SerializedCalibration record;
  record.version = version_;
  record.baseline = baseline_;
  record.Q2init = Q2init_;
  record.cameras = {toRecord(cameras_[0]), toRecord(cameras_[1])};
  // Comes last, because a field changed afterwards would no longer match the checksum, and the
  // record would be refused on reading.
  writeCalibrationChecksum(record);
  return record;
}

void VeskCalibration::fill_undistortion_table(float* table, int columns, int rows, int camera) const {
  const Point2 offset = imageOffset(camera);
  const Point2 size(width_, height_);
  const Grid image =
      GridSpec(offset - scale(), (size - Point2(1, 1)).cwiseProduct(scale()) + offset, width_, height_, true);
  // 64 columns over a span of 8 give steps of 1/8, and the points are cell centres: the first is
  // -4 + 1/16 = -3.9375.
  const Grid rays = GridSpec({-4, -4}, {4, 4}, columns, rows, false);
  MapGrid(this->camera(camera), kToPixels | kWriteXY, table, rays, columns, rows, false, image);

  // Image rows count from the top, the table's fractions from the bottom.
  for (int i = 0; i < columns * rows; ++i) table[2 * i + 1] = 1 - table[2 * i + 1];
}

/// With D = baseline / disparity: (-(xLeft + xRight) D / 2, D, y D).
Eigen::Vector3d VeskCalibration::triangulate(double y, double xLeft, double xRight, double* disparity) const {
  // Written before the division. The two x must differ, since equal ones give a disparity of zero
  // and no finite point. With a baseline of 40, xLeft 0.3, xRight 0.1 and y 0.5, the depth is 200
  // and the point (-40, 200, 100).
  if (disparity != nullptr) *disparity = xLeft - xRight;
  const double depth = baseline_ / (xLeft - xRight);
  return {-(xLeft + xRight) / 2 * depth, depth, y * depth};
}

Eigen::Vector3d VeskCalibration::triangulate(float y, float xLeft, float xRight) const {
  const float depth = baseline_ / (xLeft - xRight);
  return {-double{xLeft + xRight} / 2 * depth, depth, y * depth};
}

Eigen::Vector3d VeskCalibration::triangulate_rate(float y, float xLeft, float xRight, float rateLeft,
                                                  float rateRight) const {
  const float depth = baseline_ / (xLeft - xRight);
  // The derivative of baseline / (xLeft - xRight) with respect to y. The returned vector applies
  // the product rule to each coordinate of triangulate, and the lone depth in the last one comes
  // from y itself changing. A change to triangulate has to be repeated here.
  const float depthRate = (rateRight - rateLeft) * depth / (xLeft - xRight);
  return {-((xLeft + xRight) * depthRate + (rateLeft + rateRight) * depth) / 2, depthRate,
          y * depthRate + depth};
}

bool VeskCalibration::operator==(const VeskCalibration& other) const {
  const auto values = [](const VeskCalibration& c) {
    return std::tie(c.baseline_, c.Q2init_, c.version_, c.cameras_, c.width_, c.height_);
  };
  // Offsets and scales are compared bit by bit, unlike the other members: 0 and -0 count as
  // different, and a NaN equals one with the same bits.
  return values(*this) == values(other) && sameBytes(img_offset_, other.img_offset_) &&
         sameBytes(img_scale_, other.img_scale_);
}

std::vector<float> VeskCalibration::as_vector() const {
  const auto [scaleX, scaleY] = img_scale_;
  const bool equalScales = scaleX == scaleY;
  // The first and third numbers depend on whether the pixel scales agree: scales 1 and 2 give 1 -
  // 1 / 2 = 0.5 and 1, equal scales give 0 and 0.5.
  std::vector<float> tensor{equalScales ? 0 : 1 - scaleX / scaleY, baseline_, equalScales ? 0.5F : 1.0F};
  // Three leading numbers and 34 for each camera: 3 + 2 * 34 = 71. Values are found by position
  // alone, so the order of the appends is part of the format.
  tensor.reserve(71);

  const auto append = [&tensor](const auto& values) {
    tensor.insert(tensor.end(), std::begin(values), std::end(values));
  };
  for (int i = 0; i < 2; ++i) {
    const LegacyCamera& camera = cameras_[i];
    append(imageOffset(i));
    tensor.push_back(camera.f);
    append(camera.rotation);
    tensor.insert(tensor.end(), {camera.x0, camera.y0});
    append(camera.offset);
    append(camera.radial);
    append(camera.tangential);
    // Flattened row by row, whatever order the matrix has in memory.
    append(camera.Ns.reshaped<Eigen::RowMajor>());
    tensor.push_back(camera.limitSP);
    append(camera.radialSP);
  }
  return tensor;
}

std::string VeskCalibration::pretty_print() const {
  std::ostringstream text;
  text << "Vesk Calibration\n"
       << "baseline " << baseline_ << " mm\n"
       << "left:\n"
       << cameras_[0] << "right:\n"
       << cameras_[1];
  return text.str();
}

Value VeskCalibration::to_json() const {
  return Value::Hash{
      {"name", "vesk"},
      {"baseline", baseline_},
      {"Q2init", Q2init_},
      {"version", version_},
      {"img_scale", ArrayToValue(img_scale_)},
      {"left", cameraToJson(toRecord(cameras_[0]), imageOffset(0))},
      {"right", cameraToJson(toRecord(cameras_[1]), imageOffset(1))},
  };
}

std::vector<float> VeskCalibration::get_distortion_coefficients(int camera) const {
  if (camera != 0 && camera != 1) return {};
  const auto [a1, a2, a3, b1, b2, b3] = cameras_[camera].radialRP;
  const auto [p1, p2] = cameras_[camera].tangential;
  // The third radial coefficient comes after the tangential pair, and both tangential terms change
  // sign.
  return {a1, a2, -p1, -p2, a3, b1, b2, b3};
}

std::vector<float> VeskCalibration::get_camera_matrix(int camera) const {
  if (camera != 0 && camera != 1) return {};
  // Lengths are divided by half the last pixel index, not given in pixels: at a width of 641 the
  // half is 320, and f = 160 becomes 0.5.
  const Point2 centre((width_ - 1) / 2, (height_ - 1) / 2);
  const Point2 focal = cameras_[camera].f * centre.cwiseInverse();
  const Point2 principal = (imageOffset(camera) + cameras_[camera].offset).cwiseQuotient(centre);
  return {focal.x(), 0, principal.x(), 0, focal.y(), principal.y(), 0, 0, 1};
}

Matrix4 VeskCalibration::get_extrinsic_matrix(int camera) const {
  // The negative of the camera's position, so the matrix takes a point from the device frame to
  // the camera's: with a baseline of 40, camera 0 at x = 20 moves to 0.
  return translationAlongX(camera == 0 ? -baseline_ / 2 : baseline_ / 2);
}

Point2 VeskCalibration::PixelToRectilinear(const Point2& pixel, int camera) const {
  // The pixel goes to the calibrated plane first: with scale 2 and offset 10, pixel 5 lies at 20.
  // RectilinearToPixel undoes the steps in reverse order, (20 - 10) / 2 = 5.
  return geometry::stereographicToRectilinear(
      this->camera(camera).MapPS(pixel.cwiseProduct(scale()) + imageOffset(camera)));
}

Point2 VeskCalibration::RectilinearToPixel(const Point2& point, int camera) const {
  const Point2 p = this->camera(camera).MapSP(geometry::rectilinearToStereographic(point));
  return (p - imageOffset(camera)).cwiseQuotient(scale());
}

Matrix4 VeskCalibration::get_scale_offset_matrix(int) const {
  Matrix4 matrix;
  // Takes the range -4 to 4 of the undistortion table to 0 to width: for 384, x = -4 gives -192 +
  // 192 = 0 and x = 4 gives 384. The height acts on the third coordinate, and the second passes
  // unchanged.
  matrix << width_ / 8, 0, 0, width_ / 2,  //
      0, 1, 0, 0,                          //
      0, 0, height_ / 8, height_ / 2,      //
      0, 0, 0, 1;
  return matrix;
}

// Millimetres become whole micrometres: 40 mm gives 40000.
std::int64_t VeskCalibration::get_baseline() const { return ToInteger<std::int32_t>(baseline_ * 1000); }

/// The cameras change places. What lay at the pixel p lies at last - p, and on the calibrated plane at -1 - P
/// instead of P = scale p + offset: the new offset is -1 - offset - scale last.
void VeskCalibration::Rotate180() {
  // The plane distance from the first pixel to the last. With width 384, scale 1 and offset 0 it
  // is 383, so the new offset is -384; new pixel 0 then lies at -384 = -1 - 383, where old pixel
  // 383 belongs.
  const Point2 span = scale().cwiseProduct(Point2(width_ - 1, height_ - 1));
  // Taken from camera 1, as the cameras change places; the offsets have to be exchanged together
  // with the cameras.
  const Point2 left = Point2(-1, -1) - imageOffset(1) - span;
  const Point2 right = Point2(-1, -1) - imageOffset(0) - span;
  *this = VeskCalibration(width_, height_, baseline_, Q2init_, turned(cameras_[1]), turned(cameras_[0]),
                          {left.x(), left.y(), right.x(), right.y()}, img_scale_, true);
}

CalibrationBlob VeskCalibration::to_blob() const {
  CalibrationBlob blob{CalibrationType::Legacy, true, {}, {}};
  const SerializedCalibration record = to_record();
  // Raw bytes follow each other without separators: record, four offsets, two scales. A reader
  // must take them in this order and with the same layout.
  AppendBytes(blob.data, &record, 1);
  AppendBytes(blob.data, img_offset_.data(), img_offset_.size());
  AppendBytes(blob.data, img_scale_.data(), img_scale_.size());
  return blob;
}

std::optional<Matrix4> VeskCalibration::get_transform_to(CoordinateFrame frame) const {
  if (frame == CoordinateFrame::VeskLegacy) return Matrix4::Identity();
  // The same shift as the extrinsic matrix of camera 0.
  if (frame == CoordinateFrame::CamZero) return translationAlongX(-baseline_ / 2);
  return std::nullopt;
}

void VeskCalibration::set_extrinsics(const std::vector<Matrix4>&) { throw std::runtime_error("Unsupported"); }

std::vector<TensorExtrinsics> VeskCalibration::get_extrinsics_rt() const {
  throw std::runtime_error("Unsupported");
}

}  // namespace vesk
