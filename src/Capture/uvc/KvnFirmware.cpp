// New firmware for the first camera model: it carries the camera's own identity and goes in word by word.
#include <stdexcept>

#include "Capture/camwright/RegisterKnock.h"
#include "Capture/uvc/KvnCaptureDevice.h"
#include "Capture/uvc/Pause.h"
#include "Firmware/KvnFirmwareImage.h"
#include "Firmware/release/KvnDigest.h"
#include "log/Log.h"
#include "resource_bundle/Sha1.h"

namespace vesk::uvc {
namespace knock = camwright::knock;

void KvnCaptureDevice::validate_firmware(const std::vector<uint8_t>& image) const {
  if (sha1(image.data(), image.size()).ToHex() != firmware::kKvnDigest)
    throw std::runtime_error("KVN firmware loaded is corrupt.");
}

void KvnCaptureDevice::update_firmware(const std::vector<uint8_t>& image, std::optional<SemVersion>) {
  constexpr size_t kBlock = 256;
  VESK_LOG_INFO(console, "KVN Firmware Update");
  KvnFirmwareImage firmware(image);
  VESK_LOG_INFO(console, "- patching payload: {}", serial_number_);
  firmware.setUniqueIdentifier(serial_number_);
  firmware.validate();
  // The camera expects a last block that is partly or wholly empty.
  firmware.data.resize((firmware.data.size() / kBlock + 1) * kBlock);

  start_update();
  VESK_LOG_WARN(console, "Firmware Update Started! DO NOT DETACH");
  send(firmware.data);
  VESK_LOG_INFO(console, "- 100ms pause");
  Pause(std::chrono::milliseconds(100));
  VESK_LOG_WARN(console, "Firmware Update Succeeded - Do not unplug the device.");
  VESK_LOG_INFO(console, "- ResetDevice");
  command(knock::kRestart);
}

void KvnCaptureDevice::start_update() {
  VESK_LOG_INFO(console, "- knock windows-style update");
  command(knock::kStartUpdate);
  VESK_LOG_INFO(console, "- wait for knock answer");
  for (int i = 0; i < 1000; ++i) {
    if (registers_.read(knock::kCommandRegister) == knock::kAnswer) return;
    Pause(std::chrono::milliseconds(10));
  }
  VESK_LOG_ERROR(console, "FATAL ERROR: Firmware update failed, could not reset device.");
  throw std::runtime_error("Firmware update failed, could not reset device.");
}

void KvnCaptureDevice::send(const std::vector<uint8_t>& image) {
  int progress = -10;  // percent, in steps of ten
  for (size_t i = 0; i < image.size(); i += 2) {
    if (!camera_->set(camwright::CAP_PROP_FIRMWARE_WORD, image[i] | image[i + 1] << 8)) {
      VESK_LOG_ERROR(console,
                     "FATAL ERROR: FIRMWARE UPDATE FAILED! Please restart this program and try again.");
      throw std::runtime_error("Firmware update failed: failed to write to device memory.");
    }
    if (static_cast<int>(100 * i / image.size()) - progress <= 8) continue;
    progress += 10;
    VESK_LOG_INFO(console, "- Progress: {}", progress);
  }
}

void KvnCaptureDevice::command(uint32_t word) {
  registers_.write(knock::kCommandRegister, reinterpret_cast<const uint8_t*>(&word), sizeof word);
}

}  // namespace vesk::uvc
