/*
 * Sends a camera calibration as a type number with JSON text, and builds the model class again
 * from the two. The number alone decides which constructor gets the JSON, so both fields have to
 * be set from the same calibration.
 */
#include "VeskProtocol/Calibrations.h"

#include <exception>

#include "Calibration/FisheyeCalibration.h"
#include "Calibration/FlatCalibration.h"
#include "Calibration/ForwardDistortionGrid.h"
#include "Calibration/KbRad4.h"
#include "Calibration/VeskCalibration.h"
#include "log/Log.h"
#include "utility/Json.h"

namespace vesk::VeskCProtobuf {

void Calibration_ToPB(Message::Calibration* message, const Calibration& calibration) {
  const CalibrationType type = calibration.get_type();
  message->set_type(static_cast<std::int32_t>(
      type == CalibrationType::ForwardDistortionGrid ? CalibrationType::KbRad4 : type));
  message->set_data(WriteJson(calibration.to_json()));
}

std::shared_ptr<Calibration> CalibEvent_FromPB(std::uint32_t image_width, std::uint32_t image_height,
                                               const Message::Calibration& message) {
  const auto width = static_cast<float>(image_width);
  const auto height = static_cast<float>(image_height);
  // Parsing waits until a case asks for it. It then runs inside the try block, so malformed JSON
  // ends in the same warning as a constructor that throws, and the data of an unknown type is not
  // parsed at all.
  const auto json = [&] { return Value::parse(message.data()); };
  try {
    switch (static_cast<CalibrationType>(message.type())) {
      case CalibrationType::Legacy:
        return std::make_shared<VeskCalibration>(width, height, json());
      case CalibrationType::Fisheye:
        return std::make_shared<FisheyeCalibration>(image_width, image_height, json());
      case CalibrationType::Flat:
        return std::make_shared<FlatCalibration>(json());
      case CalibrationType::KbRad4:
        return std::make_shared<qm::KbRad4>(width, height, json());
      case CalibrationType::ForwardDistortionGrid:
        return std::make_shared<qm::ForwardDistortionGrid>(width, height, json());
    }
  } catch (const std::exception& error) {
    VESK_LOG_WARN(veskc, "Error deserialising calibration: {} - {}", error.what(), message.type());
  }
  // Reached after a caught exception and for a number that matches no case, so callers must expect
  // null.
  return nullptr;
}

}  // namespace vesk::VeskCProtobuf
