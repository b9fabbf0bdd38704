/*
 * Packs calibrations into the tables that accompany images, and builds them again. A table holds a
 * model number, the image size and raw bytes whose format depends on the model. On reading, the
 * first camera's table selects the model, and one reader per format checks and unpacks the bytes.
 * Readers report damage by throwing; calib_from_fb() turns that into a warning and a null result.
 */
#include "VeskProtocol/FlatbufferConversions.h"

#include <cstring>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "Calibration/CalibrationRecord.h"
#include "Calibration/FisheyeCalibration.h"
#include "Calibration/FlatCalibration.h"
#include "Calibration/KbRad4.h"
#include "Calibration/VeskCalibration.h"
#include "log/Log.h"

namespace vesk {
namespace {

using FlatBuffers::CalibrationGen2;

/// How image messages number the camera models.
enum class Code : int16_t {
  // These numbers travel in messages, so changing one breaks the exchange with peers that use the
  // old one. They are kept apart from `CalibrationType`, and CodeOf() translates.
  None = 0,
  Legacy = 1,
  Fisheye = 2,
  Flat = 3,
  KbRad4 = 4,
  ForwardDistortionGrid = 6
};

Code CodeOf(CalibrationType type) {
  switch (type) {
    case CalibrationType::Legacy:
      return Code::Legacy;
    case CalibrationType::Fisheye:
      return Code::Fisheye;
    case CalibrationType::Flat:
      return Code::Flat;
    case CalibrationType::KbRad4:
      return Code::KbRad4;
    case CalibrationType::ForwardDistortionGrid:
      return Code::ForwardDistortionGrid;
  }
  return Code::None;
}

// Copies the bytes. A table without the data field gives an empty vector, which the size checks of
// the readers then handle.
std::vector<uint8_t> DataOf(const CalibrationGen2& image) {
  const auto* data = image.data();
  return data == nullptr ? std::vector<uint8_t>() : std::vector<uint8_t>(data->begin(), data->end());
}

[[noreturn]] void FailForSize(size_t size) {
  throw std::runtime_error("The data ends after " + std::to_string(size) + " bytes");
}

std::shared_ptr<Calibration> ReadLegacy(const CalibrationGen2& image) {
  struct {
    std::array<char, sizeof(SerializedCalibration)> record;
    ImageOffsets img_offset;
    std::array<float, 2> img_scale;
  } parts;
  // The bytes are copied over the struct as a whole, so its size is part of the format. Padding or
  // a changed member would shift what follows.
  static_assert(sizeof(parts) == 180);

  const std::vector<uint8_t> data = DataOf(image);
  if (data.size() < sizeof(parts)) FailForSize(data.size());
  std::memcpy(&parts, data.data(), sizeof(parts));
  // The string is built from a range, so zero bytes within the record don't cut it short.
  std::istringstream record(std::string(parts.record.begin(), parts.record.end()));
  return std::make_shared<VeskCalibration>(static_cast<float>(image.width()),
                                           static_cast<float>(image.height()), loadCalibrationRecord(record),
                                           parts.img_offset, parts.img_scale);
}

std::vector<float> Floats(const uint8_t* bytes, size_t count) {
  std::vector<float> floats(count);
  // Copied rather than cast, since the bytes needn't be aligned for floats. The data pointer of an
  // empty vector may be null, which memcpy must not get.
  if (count > 0) std::memcpy(floats.data(), bytes, count * sizeof(float));
  return floats;
}

std::shared_ptr<Calibration> ReadFisheye(const CalibrationGen2& left, const CalibrationGen2& right) {
  const auto floats = [](const CalibrationGen2& image) {
    const std::vector<uint8_t> data = DataOf(image);
    // Bytes beyond the last whole float are dropped: 10 bytes give 2 floats.
    return Floats(data.data(), data.size() / sizeof(float));
  };
  return std::make_shared<FisheyeCalibration>(left.width(), left.height(), floats(left), floats(right));
}

/// The number of floats in 64 bits, the floats, and the name up to the end.
std::shared_ptr<Calibration> ReadFlat(const CalibrationGen2& image) {
  const std::vector<uint8_t> data = DataOf(image);
  uint64_t count = 0;
  if (data.size() < sizeof(count)) FailForSize(data.size());
  std::memcpy(&count, data.data(), sizeof(count));
  // Dividing the room avoids the overflow that multiplying a huge count would cause. With 20
  // bytes, 12 follow the count, so at most 3 floats fit; a count of 2 leaves 4 bytes for the name.
  if (count > (data.size() - sizeof(count)) / sizeof(float)) FailForSize(data.size());

  const uint8_t* const numbers = data.data() + sizeof(count);
  const std::string name(numbers + count * sizeof(float), data.data() + data.size());
  return std::make_shared<FlatCalibration>(Floats(numbers, count), name);
}

}  // namespace

flatbuffers::Offset<CalibrationGen2> calib_to_fb(flatbuffers::FlatBufferBuilder& builder,
                                                 const CalibrationBlob& calibration, int camera, int width,
                                                 int height) {
  // Shared data goes out unchanged for either camera. Otherwise at() throws for a camera without
  // data, and also for a negative number, which becomes a huge index.
  const std::vector<uint8_t>& bytes =
      calibration.shared ? calibration.data : calibration.camera_data.at(static_cast<size_t>(camera));
  // Has to come directly before the vector is created. It aligns the bytes as floats, although
  // their element type asks for no alignment.
  builder.ForceVectorAlignment(bytes.size(), sizeof(uint8_t), alignof(float));
  const auto data = builder.CreateVector(bytes);

  // FlatBuffers can't build a vector while a table is open, so the data had to be finished before
  // this.
  FlatBuffers::CalibrationGen2Builder table(builder);
  table.add_type(static_cast<int16_t>(CodeOf(calibration.type)));
  table.add_width(width);
  table.add_height(height);
  table.add_data(data);
  return table.Finish();
}

std::shared_ptr<Calibration> calib_from_fb(const std::array<const CalibrationGen2*, 2>& images) {
  const auto [left, right] = images;
  if (left == nullptr) return nullptr;
  try {
    switch (static_cast<Code>(left->type())) {
      case Code::Legacy:
        return ReadLegacy(*left);
      case Code::Fisheye:
        // This model alone needs both images, as each holds the numbers of its own camera.
        return right == nullptr ? nullptr : ReadFisheye(*left, *right);
      case Code::Flat:
        return ReadFlat(*left);
      case Code::KbRad4:
        return std::make_shared<qm::KbRad4>(DataOf(*left));
      case Code::None:
      case Code::ForwardDistortionGrid:
        return nullptr;
    }
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "Error deserialising calibration: {}", error.what());
  }
  return nullptr;
}

}  // namespace vesk
