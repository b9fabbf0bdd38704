#include "Calibration/FlatCalibration.h"

#include <fmt/format.h>

#include <limits>
#include <stdexcept>
#include <utility>

#include "Calibration/Bytes.h"
#include "Calibration/Checks.h"
#include "utility/Value.h"

namespace vesk {
namespace {

const Point2 kNoPoint = Point2::Constant(std::numeric_limits<float>::quiet_NaN());

}  // namespace

FlatCalibration::FlatCalibration(std::vector<float> data, std::string format)
    : data_(std::move(data)), format_(std::move(format)) {}

FlatCalibration::FlatCalibration(const Value& json) : format_(json.get("format").ToString()) {
  const std::string name = json.get("name").ToString();
  if (name != "flat")
    throw std::runtime_error(fmt::format("FlatCalibration cannot be deserialised from: {}", name));

  const Value data = json.get("data");
  data_ = ReadFloats(data, data.size());
}

std::string FlatCalibration::pretty_print() const {
  return "pretty_print not yet implemented for Flat Calibration";
}

Value FlatCalibration::to_json() const {
  return Value::Hash{{"name", "flat"}, {"format", format_}, {"data", ArrayToValue(data_)}};
}

std::vector<float> FlatCalibration::get_distortion_coefficients(int) const { return std::vector<float>(8); }

std::vector<float> FlatCalibration::get_camera_matrix(int) const { return {1, 0, 0, 0, 1, 0, 0, 0, 1}; }

Point2 FlatCalibration::PixelToRectilinear(const Point2&, int) const { return kNoPoint; }

Point2 FlatCalibration::RectilinearToPixel(const Point2&, int) const { return kNoPoint; }

std::int64_t FlatCalibration::get_baseline() const {
  return data_.size() < 2 ? 0 : ToInteger<std::int32_t>(data_[1] * 1000);
}

CalibrationBlob FlatCalibration::to_blob() const {
  const std::uint64_t count = data_.size();
  CalibrationBlob blob;
  blob.type = get_type();
  blob.shared = true;
  AppendBytes(blob.data, &count, 1);
  AppendBytes(blob.data, data_.data(), data_.size());
  AppendBytes(blob.data, format_.c_str(), format_.size() + 1);
  return blob;
}

std::optional<Matrix4> FlatCalibration::get_transform_to(CoordinateFrame frame) const {
  if (frame != get_native_frame()) return {};
  return Matrix4::Identity();
}

void FlatCalibration::set_extrinsics(const std::vector<Matrix4>&) { throw std::runtime_error("Unsupported"); }

}  // namespace vesk
