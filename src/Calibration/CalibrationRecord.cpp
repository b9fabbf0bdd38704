/*
 * Loads a calibration record from bytes or from JSON, writes it as JSON and compares records.
 * Loading tries the bytes first and turns to the text if the signature doesn't match. The JSON
 * reader fills a fresh record and computes its checksum, whereas a binary record keeps the one it
 * came with. The descriptors further down list the members of the same four structs, so a new
 * member has to be added to the struct, its comparison, both JSON directions and its descriptor
 * alike.
 */
#include "Calibration/CalibrationRecord.h"

#include <chrono>
#include <cstring>
#include <istream>
#include <numeric>
#include <ostream>
#include <sstream>
#include <tuple>

#include "Calibration/Checks.h"
#include "serialization/serializers.h"
#include "utility/Json.h"

namespace vesk {

namespace {

// Adds up the 152 bytes before the checksum field as 38 words, wrapping modulo 2^32. Copying with
// memcpy gives the struct's bytes as integers without breaking the aliasing rules.
std::uint32_t Checksum(const SerializedCalibration& record) {
  std::array<std::uint32_t, offsetof(SerializedCalibration, checksum) / 4> words;
  std::memcpy(words.data(), &record, sizeof(words));
  return std::accumulate(words.begin(), words.end(), std::uint32_t{0});
}

// ReadCamera looks up these same keys, so a key renamed here has to be renamed there.
Value CameraToJson(const CameraCalibration& camera) {
  const IntrinsicCalibration& in = camera.intrinsics;
  const ExtrinsicCalibration& ex = camera.extrinsics;
  return Value::Hash{
      {"intrinsics", Value::Hash{{"f", in.f},
                                 {"offset", ArrayToValue(in.offset)},
                                 {"tangential", ArrayToValue(in.tangential)},
                                 {"radial", ArrayToValue(in.radial)}}},
      {"extrinsics",
       Value::Hash{{"f", ex.f}, {"x0", ex.x0}, {"y0", ex.y0}, {"rotation", ArrayToValue(ex.rotation)}}}};
}

// The length has to match exactly: a radial list of five or seven numbers throws, instead of
// leaving a coefficient unset or dropping one.
template <std::size_t N>
void ReadFloatArray(const Value& array, std::array<float, N>& numbers) {
  if (array.size() != N) throw std::runtime_error("Array length mismatch");
  for (std::size_t i = 0; i < N; ++i) numbers[i] = array[i].as<float>();
}

void ReadCamera(Value& json, CameraCalibration& camera) {
  Value& in = json["intrinsics"];
  camera.intrinsics.f = in["f"].as<float>();
  ReadFloatArray(in["offset"], camera.intrinsics.offset);
  ReadFloatArray(in["tangential"], camera.intrinsics.tangential);
  ReadFloatArray(in["radial"], camera.intrinsics.radial);

  Value& ex = json["extrinsics"];
  camera.extrinsics.f = ex["f"].as<float>();
  camera.extrinsics.x0 = ex["x0"].as<float>();
  camera.extrinsics.y0 = ex["y0"].as<float>();
  ReadFloatArray(ex["rotation"], camera.extrinsics.rotation);
}

// Drops the fraction, then keeps the low eight bits: 2.9 gives 2, and so does 258.
std::uint8_t ReadByte(const Value& number) {
  return static_cast<std::uint8_t>(ToInteger<std::int32_t>(number.as<double>()));
}

// Parses the time from its text form and drops any fraction of a second.
std::uint32_t ReadSeconds(const Value& time) {
  std::istringstream text(time.ToString());
  const Value::TimePoint point = ReadTimePoint(text).as<Value::TimePoint>();
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(point.time_since_epoch());
  return static_cast<std::uint32_t>(seconds.count());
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

// The checksum counts too, so records with equal contents still differ while only one of them has
// its sum up to date.
bool operator==(const SerializedCalibration& a, const SerializedCalibration& b) {
  const auto fields = [](const SerializedCalibration& r) {
    return std::tie(r.signature, r.version, r.score, r.timestamp, r.baseline, r.Q2init, r.cameras,
                    r.checksum);
  };
  return fields(a) == fields(b);
}

// A later change to a field leaves the sum stale, so this has to run after the last one.
void writeCalibrationChecksum(SerializedCalibration& record) { record.checksum = Checksum(record); }

bool verifyCalibrationChecksum(const SerializedCalibration& record) {
  return record.checksum == Checksum(record);
}

// The checksum is left out, since the reader computes it anew; an edited text therefore needs no
// corrected sum.
std::ostream& writeCalibrationJson(std::ostream& stream, const SerializedCalibration& record) {
  const Value::TimePoint time{std::chrono::seconds(record.timestamp)};
  const Value json = Value::Hash{{"Signature", ArrayToValue(record.signature)},
                                 {"Version", record.version},
                                 {"Score", record.score},
                                 {"timestamp", time},
                                 {"baseline", record.baseline},
                                 {"Q2init", record.Q2init},
                                 {"left", CameraToJson(record.cameras[0])},
                                 {"right", CameraToJson(record.cameras[1])}};
  return stream << WriteJson(json, kIndentedJson);
}

std::istream& readCalibrationJson(std::istream& stream, SerializedCalibration& record) {
  Value json;
  ReadJson(stream, json);
  // Clears whatever the caller's record held and puts the default signature in place; the
  // Signature in the text is not read.
  record = {};
  record.version = ReadByte(json["Version"]);
  record.score = ReadByte(json["Score"]);
  record.baseline = json["baseline"].as<float>();
  record.Q2init = json["Q2init"].as<float>();
  record.timestamp = ReadSeconds(json["timestamp"]);
  ReadCamera(json["left"], record.cameras[0]);
  ReadCamera(json["right"], record.cameras[1]);
  // Has to follow the assignments above, because the sum covers those fields.
  writeCalibrationChecksum(record);
  return stream;
}

SerializedCalibration loadCalibrationRecord(std::istream& stream) {
  SerializedCalibration record;
  stream.read(reinterpret_cast<char*>(&record), sizeof(record));
  // A JSON text can't pass for a binary record, as it can't begin with the letters C and A.
  if (stream && record.signature == SerializedCalibration{}.signature) return record;

  stream.seekg(0);
  readCalibrationJson(stream, record);
  if (!stream) throw std::runtime_error("Failed to load calibration data");
  return record;
}

// For code 1 the point (0, 0, 1) goes to (1, 0, 0), and (1, 0, 0) goes to (0, 0, -1). Code 2 swaps
// the signs, which makes it the inverse. The y axis and the last row and column stay as in the
// identity.
Matrix4 cameraRotationMatrix(int code) {
  Matrix4 matrix = Matrix4::Identity();
  if (code != 1 && code != 2) return matrix;

  const float sign = code == 1 ? 1.0F : -1.0F;
  matrix(0, 0) = matrix(2, 2) = 0;
  matrix(0, 2) = sign;
  matrix(2, 0) = -sign;
  return matrix;
}

template <>
const descriptor& get_descriptor<IntrinsicCalibration>() {
  using Record = IntrinsicCalibration;
  // Built on the first call and shared by later ones. The fields stand in the order of the
  // struct's members, as they do in the three specialisations below.
  static const descriptor fields{field(&Record::f), field(&Record::offset), field(&Record::tangential),
                                 field(&Record::radial)};
  return fields;
}

template <>
const descriptor& get_descriptor<ExtrinsicCalibration>() {
  using Record = ExtrinsicCalibration;
  static const descriptor fields{field(&Record::f), field(&Record::x0), field(&Record::y0),
                                 field(&Record::rotation)};
  return fields;
}

template <>
const descriptor& get_descriptor<CameraCalibration>() {
  using Record = CameraCalibration;
  static const descriptor fields{field(&Record::intrinsics), field(&Record::extrinsics)};
  return fields;
}

template <>
const descriptor& get_descriptor<SerializedCalibration>() {
  using Record = SerializedCalibration;
  static const descriptor fields{field(&Record::signature), field(&Record::version),  field(&Record::score),
                                 field(&Record::timestamp), field(&Record::baseline), field(&Record::Q2init),
                                 field(&Record::cameras),   field(&Record::checksum)};
  return fields;
}

namespace {

// Pairs each of the four record types with the specialisation above that describes it; the
// function is named here, not called.
const descriptor_entry kEntries[]{{typeid(SerializedCalibration), &get_descriptor<SerializedCalibration>},
                                  {typeid(CameraCalibration), &get_descriptor<CameraCalibration>},
                                  {typeid(ExtrinsicCalibration), &get_descriptor<ExtrinsicCalibration>},
                                  {typeid(IntrinsicCalibration), &get_descriptor<IntrinsicCalibration>}};

}  // namespace

}  // namespace vesk
