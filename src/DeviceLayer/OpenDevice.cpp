#include <chrono>
#include <utility>

#include "Capture/uvc/Pause.h"
#include "DeviceLayer/DeviceLayer.h"
#include "Streaming/Notify.h"
#include "log/Log.h"

namespace vesk {
namespace {

void Close(CaptureDevice& device, uint32_t id) {
  try {
    device.close();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Failed to close capture device ID {}: {}", id, error.what());
  }
}

}  // namespace

bool DeviceLayer::OpenDevice(const std::shared_ptr<CaptureDevice>& device, uint32_t id) {
  try {
    if (TryToOpen(*device, id)) return true;
  } catch (const firmware_out_of_date& versions) {
    outdated_.push_back({id, device, versions});
    return false;
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Failed to open capture device ID {}: {}", id, error.what());
  }
  // A failed attempt may have left it streaming, half configured.
  Close(*device, id);
  return false;
}

bool DeviceLayer::TryToOpen(CaptureDevice& device, uint32_t id) {
  VESK_LOG_INFO(console, "Opening capture device with ID {}", id);
  if (!device.is_open() && !device.open()) {
    VESK_LOG_ERROR(console, "Failed to open capture device ID {}", id);
    return false;
  }

  const std::string firmware = device.get_firmware_version();
  const std::string serial_number = device.get_serial_number();
  if (firmware == "UNKNOWN" && serial_number == "UNKNOWN" && dynamic_cast<uvc::CaptureDevice*>(&device)) {
    VESK_LOG_ERROR(console, "Firmware and serial number for capture device ID {} are UNKNOWN", id);
    return false;
  }
  VESK_LOG_INFO(console, "Device Type: {}, Firmware: {}, Serial Number: {}", device.get_device_type(),
                firmware, serial_number);
  failed_updates_.erase(serial_number);
  return true;
}

/// An updated camera restarts and comes back as a new device.
void DeviceLayer::UpdateOutdated() {
  for (const auto& [id, device, versions] : std::exchange(outdated_, {})) {
    if (auto* camera = dynamic_cast<uvc::CaptureDevice*>(device.get())) UpdateFirmware(*camera, id, versions);
    Close(*device, id);
  }
}

void DeviceLayer::UpdateFirmware(uvc::CaptureDevice& camera, uint32_t id,
                                 const firmware_out_of_date& versions) {
  const std::string serial_number = camera.get_serial_number();
  if (failed_updates_.count(serial_number)) {
    VESK_LOG_WARN(console,
                  "Device {} has been blacklisted. Possibly due to a previous firmware upgrade failure.",
                  serial_number);
    return;
  }

  try {
    const bool somebody_reads = Notify(
        "Your device's firmware is out of date and needs to be upgraded. Please do not unplug your "
        "device for the next 60s while we update it.",
        false);
    for (int second = 0; somebody_reads && second < 10 && FindDevice(id); ++second)
      uvc::Pause(std::chrono::seconds(1));
    // An update must not be interrupted. None begins once the service stops or the camera is taken out.
    if (!camera.is_open() || !FindDevice(id)) return;
    VESK_LOG_WARN(console, "Device's firmware is out of date (v{}). Attempting to update to (v{}) ...",
                  versions.contained, versions.required);
    ForgetDevice(id);
    // Only a normal opening clears the name: a camera that still reports its old version isn't updated again.
    failed_updates_.insert(serial_number);
    camera.update_firmware();
    Notify("Your device's firmware has been successfully updated.", false);
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "Error updating firmware: {}. Ignoring device: {}", error.what(), serial_number);
    Notify(
        "The device's firmware update failed. Please unplug the device from your computer, restart the "
        "device, and plug the device back in to retry the process.",
        true);
  }
}

}  // namespace vesk
