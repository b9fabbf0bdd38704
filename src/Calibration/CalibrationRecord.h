#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <iosfwd>

#include "Calibration/Calibration.h"

namespace vesk {

struct IntrinsicCalibration {
  float f = 0;
  std::array<float, 2> offset{};
  std::array<float, 2> tangential{};  ///< p1, p2
  std::array<float, 6> radial{};      ///< a1, a2, a3, b1, b2, b3
};

struct ExtrinsicCalibration {
  float f = 0;
  float x0 = 0;
  float y0 = 0;
  std::array<float, 3> rotation{};  ///< last angle first
};

struct CameraCalibration {
  IntrinsicCalibration intrinsics;
  ExtrinsicCalibration extrinsics;
};

/// The 156 bytes in which a camera stores its calibration, little-endian.
///
/// Versions 0 and 2 carry the legacy two-camera model in the fields named here. Version 3 carries a
/// Kannala-Brandt calibration, whose cameras lie in the same 68-byte blocks with a layout of their own, which
/// `qm::KbRad4` reads and writes.
struct SerializedCalibration {
  std::array<std::uint8_t, 2> signature{'C', 'A'};
  std::uint8_t version = 2;
  std::uint8_t score = 0;
  std::uint32_t timestamp = 0;  ///< seconds since 1970
  float baseline = 0;           ///< millimetres
  float Q2init = 0;             ///< half the baseline times this is a rectified camera's shift
  std::array<CameraCalibration, 2> cameras{};
  std::uint32_t checksum = 0;
};

static_assert(sizeof(IntrinsicCalibration) == 44);
static_assert(sizeof(ExtrinsicCalibration) == 24);
static_assert(sizeof(CameraCalibration) == 68);
static_assert(offsetof(SerializedCalibration, timestamp) == 4);
static_assert(offsetof(SerializedCalibration, cameras) == 16);
static_assert(offsetof(SerializedCalibration, checksum) == 152);
static_assert(sizeof(SerializedCalibration) == 156);

/// Field by field; floats compare as numbers, so a record with a NaN differs from itself.
bool operator==(const IntrinsicCalibration& a, const IntrinsicCalibration& b);
bool operator==(const ExtrinsicCalibration& a, const ExtrinsicCalibration& b);
bool operator==(const CameraCalibration& a, const CameraCalibration& b);
bool operator==(const SerializedCalibration& a, const SerializedCalibration& b);

/// The checksum is the sum of all words before it.
void writeCalibrationChecksum(SerializedCalibration& record);
bool verifyCalibrationChecksum(const SerializedCalibration& record);

/// The file form of a record, as people read and edit it. It isn't the JSON form of any camera model.
std::ostream& writeCalibrationJson(std::ostream& stream, const SerializedCalibration& record);
/// Throws when the text isn't a complete record; `record` is then partly filled.
std::istream& readCalibrationJson(std::istream& stream, SerializedCalibration& record);

/// Reads a record in its binary or its JSON form. The checksum of a binary one is left to whoever uses it.
SerializedCalibration loadCalibrationRecord(std::istream& stream);

/// The turn that belongs to a camera rotation code: 1 and 2 are opposite quarter turns about the y axis, any
/// other code is none.
Matrix4 cameraRotationMatrix(int code);

}  // namespace vesk
