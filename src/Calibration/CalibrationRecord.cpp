#include "Calibration/CalibrationRecord.h"

#include <cstring>
#include <numeric>
#include <tuple>

namespace vesk {
namespace {

std::uint32_t Checksum(const SerializedCalibration& record) {
  std::array<std::uint32_t, offsetof(SerializedCalibration, checksum) / 4> words;
  std::memcpy(words.data(), &record, sizeof(words));
  return std::accumulate(words.begin(), words.end(), std::uint32_t{0});
}

}  // namespace

bool operator==(const IntrinsicCalibration& a, const IntrinsicCalibration& b) {
  return std::tie(a.f, a.offset, a.tangential, a.radial) == std::tie(b.f, b.offset, b.tangential, b.radial);
}

bool operator==(const ExtrinsicCalibration& a, const ExtrinsicCalibration& b) {
  return std::tie(a.f, a.x0, a.y0, a.rotation) == std::tie(b.f, b.x0, b.y0, b.rotation);
}

bool operator==(const CameraCalibration& a, const CameraCalibration& b) {
  return a.intrinsics == b.intrinsics && a.extrinsics == b.extrinsics;
}

bool operator==(const SerializedCalibration& a, const SerializedCalibration& b) {
  const auto fields = [](const SerializedCalibration& r) {
    return std::tie(r.signature, r.version, r.score, r.timestamp, r.baseline, r.Q2init, r.cameras,
                    r.checksum);
  };
  return fields(a) == fields(b);
}

void writeCalibrationChecksum(SerializedCalibration& record) { record.checksum = Checksum(record); }

bool verifyCalibrationChecksum(const SerializedCalibration& record) {
  return record.checksum == Checksum(record);
}

Matrix4 cameraRotationMatrix(int code) {
  Matrix4 matrix = Matrix4::Identity();
  if (code != 1 && code != 2) return matrix;

  const float sign = code == 1 ? 1.0F : -1.0F;
  matrix(0, 0) = matrix(2, 2) = 0;
  matrix(0, 2) = sign;
  matrix(2, 0) = -sign;
  return matrix;
}

}  // namespace vesk
