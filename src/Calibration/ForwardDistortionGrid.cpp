#include "Calibration/ForwardDistortionGrid.h"

#include <fmt/format.h>

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <stdexcept>
#include <tuple>

#include "Calibration/CameraBlob.h"
#include "Calibration/Checks.h"
#include "Calibration/KbRad4.h"
#include "Calibration/LegacyConvention.h"
#include "log/Log.h"
#include "utility/Value.h"

namespace qm {
namespace {

using vesk::Matrix4;
using vesk::Point2;
using vesk::Value;

constexpr std::size_t kTensorExtrinsics = 4 + std::tuple_size_v<decltype(GridIntrinsics::inverseDistortion)>;
constexpr std::size_t kTensorSize = kTensorExtrinsics + 12;

/// A text as it stands in a camera's record.
struct RecordedText {
  std::array<char, 16> characters{};  ///< ends with a zero
  std::uint64_t length = 0;
  std::uint64_t capacity = 15;

  RecordedText() = default;
  /// Keeps what fits.
  explicit RecordedText(const std::string& text)
      : length(text.copy(characters.data(), characters.size() - 1)) {}

  /// Longer texts were never part of the record: they read as empty.
  std::string text() const {
    return length < characters.size() ? std::string(characters.data(), length) : "";
  }
};

/// A camera in the binary form.
struct RecordedCamera {
  std::array<float, 4> pinhole{};  ///< fx, fy, cx, cy
  decltype(GridIntrinsics::inverseDistortion) inverseDistortion{};
  RecordedText name;
  RecordedText type;
  std::array<float, 12> transformation{};  ///< the rotation row by row, then the translation
  RecordedText from;
  RecordedText to;
  float width = 0;
  float height = 0;
};

static_assert(offsetof(RecordedCamera, name) == 30280);
static_assert(offsetof(RecordedCamera, transformation) == 30344);
static_assert(offsetof(RecordedCamera, from) == 30392);
static_assert(offsetof(RecordedCamera, width) == 30456);
static_assert(sizeof(RecordedCamera) == 30464);

GridCamera fromRecord(const RecordedCamera& record) {
  const auto [fx, fy, cx, cy] = record.pinhole;
  GridCamera camera;
  camera.intrinsics = {fx, fy, cx, cy, record.inverseDistortion, record.name.text(), record.type.text()};
  camera.transformation.matrix.topRows<3>()
      << Eigen::Matrix<float, 3, 3, Eigen::RowMajor>(record.transformation.data()),
      Eigen::Vector3f(record.transformation.data() + 9);
  camera.transformation.from = record.from.text();
  camera.transformation.to = record.to.text();
  camera.width = record.width;
  camera.height = record.height;
  return camera;
}

RecordedCamera toRecord(const GridCamera& camera) {
  const GridIntrinsics& in = camera.intrinsics;
  const CameraTransformation& placed = camera.transformation;
  return {{in.fx, in.fy, in.cx, in.cy},
          in.inverseDistortion,
          RecordedText(in.name),
          RecordedText(in.type),
          vesk::TensorValues(placed.matrix),
          RecordedText(placed.from),
          RecordedText(placed.to),
          camera.width,
          camera.height};
}

const Value::Array& elements(const Value& json, const char* key) {
  const Value* member = json.find(key);
  if (!member) throw std::runtime_error(fmt::format("The grid calibration has no \"{}\"", key));
  return member->asArray();
}

/// The infrared camera that an entry of the file is about, if any.
std::optional<std::size_t> cameraNamed(const std::string& name) {
  if (name.find("cam_ir") == std::string::npos) return std::nullopt;
  return name.find("left") != std::string::npos ? 0 : 1;
}

/// The cells are blended in double precision.
Eigen::Vector2d cellAt(const GridIntrinsics& in, int row, int column) {
  const float* cell = &in.inverseDistortion[6 + 2 * (GridIntrinsics::kColumns * row + column)];
  return {cell[0], cell[1]};
}

}  // namespace

bool operator==(const GridCamera& a, const GridCamera& b) {
  const auto fields = [](const GridCamera& camera) {
    const GridIntrinsics& in = camera.intrinsics;
    const CameraTransformation& placed = camera.transformation;
    return std::tie(in.fx, in.fy, in.cx, in.cy, in.inverseDistortion, in.name, in.type, placed.matrix,
                    placed.from, placed.to, camera.width, camera.height);
  };
  return fields(a) == fields(b);
}

ForwardDistortionGrid::ForwardDistortionGrid(const std::vector<std::uint8_t>& blob) {
  for (const RecordedCamera& record : vesk::ReadCameraBlob<RecordedCamera>(blob, "ForwardDistortionGrid"))
    cameras_.push_back(fromRecord(record));
}

ForwardDistortionGrid::ForwardDistortionGrid(std::vector<GridCamera> cameras,
                                             const std::optional<Matrix4>& legacy_transform)
    : cameras_(std::move(cameras)), legacy_transform_(legacy_transform) {}

ForwardDistortionGrid::ForwardDistortionGrid(float width, float height, const Value& json, bool binned,
                                             const std::optional<Matrix4>& legacy_transform)
    : cameras_(2), legacy_transform_(legacy_transform), binned_(binned) {
  for (const Value& entry : elements(json, "intrinsics")) readIntrinsics(entry, width, height);
  for (const Value& entry : elements(json, "transformations")) readTransformation(entry);

  // The file places both cameras relative to some other frame.
  Matrix4& left = cameras_[0].transformation.matrix;
  Matrix4& right = cameras_[1].transformation.matrix;
  right *= left.inverse();
  left.setIdentity();

  if (!binned) return;
  for (GridCamera& camera : cameras_) {
    GridIntrinsics& in = camera.intrinsics;
    in.fx /= 2;
    in.fy /= 2;
    // Pixels 0 and 1 merge into pixel 0, so what lay at 0.5 between them lies at 0.
    in.cx = in.cx / 2 - 0.25F;
    in.cy = in.cy / 2 - 0.25F;
  }
}

void ForwardDistortionGrid::readIntrinsics(const Value& entry, float width, float height) {
  const std::string name = entry.getOr<std::string>("name", "");
  const auto index = cameraNamed(name);
  if (!index) return;

  GridCamera& camera = cameras_[*index];
  GridIntrinsics& in = camera.intrinsics;
  in.name = name;
  in.type = entry.getOr<std::string>("type", "");
  const std::vector<float> focal = vesk::ReadFloats(entry.get("focalLengthPixels"), 2);
  const std::vector<float> principal = vesk::ReadFloats(entry.get("principalPointPixels"), 2);
  in.fx = focal[0];
  in.fy = focal[1];
  in.cx = principal[0];
  in.cy = principal[1];
  camera.width = width;
  camera.height = height;

  if (const Value* resolution = entry.find("resolutionPixels")) {
    const std::vector<float> expected = vesk::ReadFloats(*resolution, 2);
    if (width != expected[0]) {
      VESK_LOG_WARN(console, "Provided image width {} does not match json calibration resolution width {}.",
                    width, expected[0]);
      invalid_fields_ |= kWidthDiffers;
    }
    if (height != expected[1]) {
      VESK_LOG_WARN(console, "Provided image heigth {} does not match json calibration resolution height {}",
                    height, expected[1]);
      invalid_fields_ |= kHeightDiffers;
    }
  }

  if (const Value* distortion = entry.find("inverseDistortionParameters")) {
    const std::vector<float> parameters = vesk::ReadFloats(*distortion, in.inverseDistortion.size());
    std::copy(parameters.begin(), parameters.end(), in.inverseDistortion.begin());
  } else {
    invalid_fields_ |= kDistortionMissing;
  }
}

void ForwardDistortionGrid::readTransformation(const Value& entry) {
  if (!entry.is<Value::Hash>()) throw std::runtime_error("Value is not a hash");
  const std::string to = entry.getOr<std::string>("to", "");
  const auto index = cameraNamed(to);
  if (!index) return;

  const std::vector<float> xyzw = vesk::ReadFloats(entry.get("quaternionXYZW"), 4);
  const std::vector<float> translation = vesk::ReadFloats(entry.get("translationMeters"), 3);
  CameraTransformation& placed = cameras_[*index].transformation;
  placed.matrix.topLeftCorner<3, 3>() = Eigen::Quaternionf(xyzw.data()).toRotationMatrix();
  placed.matrix.topRightCorner<3, 1>() = Eigen::Vector3f(translation.data());
  placed.from = entry.getOr<std::string>("from", "");
  placed.to = to;
}

std::vector<std::uint8_t> ForwardDistortionGrid::to_bytes() const {
  std::vector<RecordedCamera> records;
  for (const GridCamera& camera : cameras_) records.push_back(toRecord(camera));
  return vesk::WriteCameraBlob(records);
}

Value ForwardDistortionGrid::to_native_json() const {
  Value::Array intrinsics;
  Value::Array transformations;
  for (const GridCamera& camera : cameras_) {
    const GridIntrinsics& in = camera.intrinsics;
    intrinsics.push_back(Value::Hash{{"focalLengthPixels", Value::Array{in.fx, in.fy}},
                                     {"principalPointPixels", Value::Array{in.cx, in.cy}},
                                     {"name", in.name},
                                     {"type", in.type}});
    const CameraTransformation& placed = camera.transformation;
    const Eigen::Quaternionf rotation(Eigen::Matrix3f(placed.matrix.topLeftCorner<3, 3>()));
    const Eigen::Vector3f translation = placed.matrix.topRightCorner<3, 1>();
    transformations.push_back(Value::Hash{{"from", placed.from},
                                          {"quaternionXYZW", vesk::ArrayToValue(rotation.coeffs())},
                                          {"to", placed.to},
                                          {"translationMeters", vesk::ArrayToValue(translation)}});
  }
  return Value::Hash{{"intrinsics", std::move(intrinsics)}, {"transformations", std::move(transformations)}};
}

std::vector<float> ForwardDistortionGrid::as_vector() const {
  VESK_LOG_TRACE(console, "Using ForwardDistortionGrid tensor output");
  std::vector<float> tensor;
  tensor.reserve(cameras_.size() * kTensorSize);
  for (const GridCamera& camera : cameras_) {
    const GridIntrinsics& in = camera.intrinsics;
    const auto extrinsics = vesk::TensorValues(vesk::ToLegacyConvention(camera.transformation.matrix));
    tensor.insert(tensor.end(), {in.fx, in.fy, in.cx, in.cy});
    tensor.insert(tensor.end(), in.inverseDistortion.begin(), in.inverseDistortion.end());
    tensor.insert(tensor.end(), extrinsics.begin(), extrinsics.end());
  }
  return tensor;
}

std::string ForwardDistortionGrid::pretty_print() const {
  std::string text = "The tensor from ForwardDistortionGrid\n";
  for (const float value : as_vector()) text += fmt::format("{:f}\n", value);
  return text;
}

Value ForwardDistortionGrid::to_json() const {
  std::vector<KbRad4Camera> cameras;
  for (const GridCamera& camera : cameras_) {
    const GridIntrinsics& in = camera.intrinsics;
    KbRad4Camera& plain = cameras.emplace_back();
    plain.intrinsics = {in.fx, in.fy, in.cx, in.cy, 0, {}};
    plain.set_transform(camera.transformation.matrix);
    plain.width = camera.width;
    plain.height = camera.height;
  }
  return KbRad4(std::move(cameras), legacy_transform_).to_json();
}

Value ForwardDistortionGrid::to_complete_json() const {
  const Value file = to_native_json();
  Value::Array intrinsics = file.get("intrinsics").asArray();
  for (std::size_t i = 0; i < cameras_.size(); ++i) {
    intrinsics[i].set("distortionModel", "GRID_INVERSE");
    intrinsics[i].set("inverseDistortionParameters",
                      vesk::ArrayToValue(cameras_[i].intrinsics.inverseDistortion));
  }
  Value json = to_json();
  json.set("intrinsics", std::move(intrinsics));
  json.set("transformations", file.get("transformations"));
  return json;
}

Matrix4 ForwardDistortionGrid::get_extrinsic_matrix(int camera) const {
  if (camera < 0 || static_cast<std::size_t>(camera) >= cameras_.size())
    throw std::runtime_error("Out of bounds access to ForwardDistortionGrid extrinsic matrices");
  return vesk::ToLegacyConvention(cameras_[camera].transformation.matrix);
}

Point2 ForwardDistortionGrid::PixelToRectilinear(const Point2&, int) const {
  VESK_LOG_ERROR(console, "Not implemented for ForwardDistortionGrid");
  return Point2::Constant(std::numeric_limits<float>::quiet_NaN());
}

Point2 ForwardDistortionGrid::RectilinearToPixel(const Point2& point, int camera) const {
  constexpr int kLastColumn = GridIntrinsics::kColumns - 1;
  constexpr int kLastRow = GridIntrinsics::kRows - 1;
  const GridIntrinsics& in = vesk::CameraAt(cameras_, camera).intrinsics;
  const auto columns = vesk::ToInteger<std::int32_t>(in.inverseDistortion[0]);
  const auto rows = vesk::ToInteger<std::int32_t>(in.inverseDistortion[1]);
  if (columns != GridIntrinsics::kColumns || rows != GridIntrinsics::kRows)
    throw std::runtime_error(fmt::format("Unexpected calibration data size. Expecting {}:{} Actually {}:{}",
                                         GridIntrinsics::kRows, GridIntrinsics::kColumns, rows, columns));

  const Eigen::Vector2d scale(in.inverseDistortion[2], in.inverseDistortion[3]);
  const Eigen::Vector2d offset(in.inverseDistortion[4], in.inverseDistortion[5]);
  const Eigen::Vector2d place = point.cast<double>().cwiseProduct(scale) + offset;
  if (place.hasNaN()) return Point2::Constant(std::numeric_limits<float>::quiet_NaN());

  const double x = std::clamp(place.x() * kLastColumn, 0.0, double{kLastColumn});
  const double y = std::clamp(place.y() * kLastRow, 0.0, double{kLastRow});
  const int column = std::min(static_cast<int>(x), kLastColumn - 1);
  const int row = std::min(static_cast<int>(y), kLastRow - 1);
  const double a = x - column;
  const double b = y - row;
  const Eigen::Vector2d distorted =
      (1 - b) * ((1 - a) * cellAt(in, row, column) + a * cellAt(in, row, column + 1)) +
      b * ((1 - a) * cellAt(in, row + 1, column) + a * cellAt(in, row + 1, column + 1));
  return {static_cast<float>(distorted.x() * in.fx + in.cx),
          static_cast<float>(distorted.y() * in.fy + in.cy)};
}

Matrix4 ForwardDistortionGrid::get_scale_offset_matrix(int) const {
  VESK_LOG_ERROR(console, "Not implemented for ForwardDistortionGrid");
  return Matrix4::Identity();
}

std::int64_t ForwardDistortionGrid::get_baseline() const {
  if (cameras_.size() < 2) return 0;

  const auto position = [this](int i) { return cameras_[i].transformation.matrix.topRightCorner<3, 1>(); };
  return vesk::ToInteger<std::int64_t>(double{(position(0) - position(1)).norm()} * 1e6);
}

/// The cameras change places, but keep their names. The new camera 0 is where the other one was, so that the
/// transform from there to the legacy device frame holds.
void ForwardDistortionGrid::Rotate180() {
  if (cameras_.size() == 2) {
    GridCamera& first = cameras_[0];
    GridCamera& second = cameras_[1];
    second.transformation.matrix = second.transformation.matrix.inverse().eval();
    std::swap(first.intrinsics, second.intrinsics);
    std::swap(first.intrinsics.name, second.intrinsics.name);
  }
  for (GridCamera& camera : cameras_) {
    GridIntrinsics& in = camera.intrinsics;
    const float size = binned_ ? 0.5F : 1;
    in.cx = size * camera.width - 1 - in.cx;
    in.cy = size * camera.height - 1 - in.cy;
    camera.transformation.matrix = vesk::TurnImages(camera.transformation.matrix);

    // What the grid held at (x, y), it now holds at (-x, -y), negated.
    auto& grid = in.inverseDistortion;
    grid[4] = 1 - grid[4];
    grid[5] = 1 - grid[5];
    Eigen::Map<Eigen::Matrix2Xf> cells(&grid[6], 2, GridIntrinsics::kColumns * GridIntrinsics::kRows);
    cells = -cells.rowwise().reverse().eval();
  }
}

vesk::CalibrationBlob ForwardDistortionGrid::to_blob() const { return {get_type(), true, to_bytes(), {}}; }

std::optional<Matrix4> ForwardDistortionGrid::get_transform_to(vesk::CoordinateFrame frame) const {
  if (frame == vesk::CoordinateFrame::VeskLegacy) return legacy_transform_;
  if (frame == vesk::CoordinateFrame::CamZero) return Matrix4::Identity();
  return std::nullopt;
}

void ForwardDistortionGrid::set_extrinsics(const std::vector<Matrix4>& extrinsics) {
  if (extrinsics.size() != cameras_.size())
    throw std::invalid_argument("Number of extrinsics matrices does not match the number of cameras");
  for (std::size_t i = 0; i < cameras_.size(); ++i)
    cameras_[i].transformation.matrix.topRows<3>() = extrinsics[i].topRows<3>();
}

std::vector<vesk::TensorExtrinsics> ForwardDistortionGrid::get_extrinsics_rt() const {
  std::vector<vesk::TensorExtrinsics> extrinsics;
  for (const GridCamera& camera : cameras_)
    extrinsics.push_back({vesk::TensorValues(vesk::ToLegacyConvention(camera.transformation.matrix)),
                          kTensorExtrinsics + kTensorSize * extrinsics.size()});
  return extrinsics;
}

}  // namespace qm
