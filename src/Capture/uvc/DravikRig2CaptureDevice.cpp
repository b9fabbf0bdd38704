/*
 * Prepares a stereo camera whose calibration comes from a JSON file on the computer, chosen by the
 * serial number. `prepare` goes from the serial number and USB speed through the calibration to
 * the stream, then to the LED range, image offsets and remaining settings. A wrong USB speed or a
 * bad calibration throws before the stream is configured, while missing offsets or an unusual
 * frame rate are only logged.
 */
#include "Capture/uvc/DravikRig2CaptureDevice.h"

#include <Eigen/LU>
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <utility>

#include "Calibration/ForwardDistortionGrid.h"
#include "config/Config.h"
#include "log/Log.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace vesk::uvc {
namespace {

Value read_calibration_file(const std::string& serial_number) {
  // Only the part before the first dash counts: serial number 1234-56 leads to
  // dravik-fdg-cal-1234.json. Without a dash the whole number is used.
  const std::string name =
      fmt::format("dravik-fdg-cal-{}.json", serial_number.substr(0, serial_number.find('-')));
  // Separators would let the serial number point into another directory. The parameter is unsigned
  // so that bytes from 0x80 on aren't taken for negative and thus for control characters.
  const auto leads_elsewhere = [](unsigned char character) {
    return character == '/' || character == '\\' || character < ' ' || character == 0x7F;
  };
  if (std::any_of(name.begin(), name.end(), leads_elsewhere))
    throw std::invalid_argument("Failed Reading Dravik Calibration: the serial number can't name a file");

  std::ifstream file(std::filesystem::path(ResourceManager::Get().Directory(ResourceLocation::System)) /
                     name);
  if (!file) throw std::invalid_argument("Failed Reading Dravik Calibration: " + name);
  return ReadJsonFile(std::move(file));
}

/// From camera 0 to the legacy device frame: S^-1 T^-1 S, where S turns the legacy axes and millimetres into
/// the rig's and metres, and T is where camera 0 sits in the rig.
Matrix4 legacy_frame_transform() {
  Matrix4 S;
  // Turns x, y, z into -x, z, y and scales by a thousandth: (100, 200, 300) in millimetres becomes
  // (-0.1, 0.3, 0.2) in metres.
  S << -0.001F, 0, 0, 0,  //
      0, 0, 0.001F, 0,    //
      0, 0.001F, 0, 0,    //
      0, 0, 0, 1;
  Matrix4 T;
  T << 0.9913142F, 0.11212172F, -0.06873781F, -0.07373318F,  //
      -0.029319137F, 0.6979176F, 0.71557766F, 0.012122813F,  //
      0.12820514F, -0.707347F, 0.6951429F, -0.0015294955F,   //
      0, 0, 0, 1;
  // Read from right to left: into the rig's axes, from the rig to camera 0, and back to the legacy
  // axes. The scale cancels out in the rotation, but the shift of about 0.0747 m comes out as
  // about 74.7 mm.
  return S.inverse() * T.inverse() * S;
}

}  // namespace

DravikRig2CaptureDevice::DravikRig2CaptureDevice(const std::shared_ptr<camwright::backend>& cameras,
                                                 const CaptureDeviceCharacteristics& characteristics,
                                                 std::string id)
    : Vesk2CaptureDevice(cameras, characteristics, std::move(id)) {
  device_type_ = "Dravik Rig 2";
}

void DravikRig2CaptureDevice::prepare() {
  const Config& config = Config::Reread();
  if (!camera_->get_string_prop(camwright::CAP_PROP_SERIAL_NUMBER, &serial_number_)) {
    VESK_LOG_WARN(console, "Internal development device: no device serial number available");
  }
  query_pulse_width_resolution();
  if (usb_speed_ != 3) {
    throw std::runtime_error(
        fmt::format("USB {} not support for {}. Reconnect to USB3", usb_speed_, device_type_));
  }

  // The grid gets the full size of one image even when binning is on, and is told of the binning
  // separately; only the stream's size is divided. With characteristics of 2560 by 800 the grid
  // gets 1280 by 800, and a binned stream 640 by 400.
  const int width = characteristics_.frameWidth / 2;
  const int height = characteristics_.frameHeight;
  const bool binned = config.get(settings::kDravikRig2ForceResolutionBinning);
  const auto grid = std::make_shared<qm::ForwardDistortionGrid>(
      static_cast<float>(width), static_cast<float>(height), read_calibration_file(serial_number_), binned,
      legacy_frame_transform());
  // Anything but zero means that the file lacks something, so the grid is checked before it's
  // installed.
  if (grid->invalid_fields()) {
    throw std::runtime_error(
        fmt::format("Missing or invalid fields in calibration file: {}", grid->invalid_fields()));
  }
  install_calibration(grid);

  const auto fps = config.get(settings::kDravikRig2FpsValue);
  // Other rates are used as they are; the user is only warned.
  if (fps != 30 && fps != 60) {
    VESK_LOG_WARN(console, "CAUTION: FPS is set to {}. Recommended setting is 30 or 60.", fps);
  }
  const int divisor = binned ? 2 : 1;
  if (binned) {
    VESK_LOG_INFO(console, "Image resolution will be binned by factor 2.");
  }
  configure_stream({static_cast<uint16_t>(width / divisor), static_cast<uint16_t>(height / divisor), fps});

  query_led_pulse_range();
  if (!read_image_offsets()) {
    VESK_LOG_INFO(console, "Read failed. Assuming zero image offsets.");
  }
  set_fps(fps);
  set_frame_subtraction(config.get(settings::kFrameSubtraction));
  set_device_status(0);
}

}  // namespace vesk::uvc
