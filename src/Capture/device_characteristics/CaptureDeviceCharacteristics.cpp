/*
 * Supplies camera records from a built-in table or from a JSON file. A type or file that doesn't
 * exist yields a default-constructed record instead of an error, so callers have to look at the
 * fields. A rate read from either source leaves `fpsIsSet` false; `setFps` alone marks it as asked
 * for.
 */
#include "Capture/device_characteristics/CaptureDeviceCharacteristics.h"

#include "Capture/device_characteristics/UsbIds.h"
#include "log/Log.h"
#include "utility/Json.h"
#include "utility/Value.h"

namespace vesk {

const std::vector<CaptureDeviceCharacteristics>& CaptureDeviceCharacteristics::Defaults() {
  using namespace usb;
  // A row's position is its camera type, so new rows belong at the end. The values follow the
  // order in which the members are declared.
  static const std::vector<CaptureDeviceCharacteristics> types{
      {"uvc", false, 1280, 240, false, 2, 115, kKvnVendor, kKvnProduct},
      {"uvc", true, 768, 384, false, 2, 90, kOv580Vendor, kTq880Product},
      {"uvc", true, 1024, 512, false, 2, 120, kOv580Vendor, kVesk2Product},
      {"uvc", true, 1280, 480, false, 2, 60, kOv580Vendor, kDravikRig2Product},
      {"uvc", true, 1024, 512, false, 2, 120, kMVistaVendor, kMVistaProduct},
  };
  return types;
}

CaptureDeviceCharacteristics CaptureDeviceCharacteristics::CreateDefault(int camera_type) {
  const auto& types = Defaults();
  // A negative type becomes a huge index, so one comparison rejects both -1 and 5, the first
  // number past the table.
  const auto index = static_cast<std::size_t>(camera_type);
  return index < types.size() ? types[index] : CaptureDeviceCharacteristics{};
}

CaptureDeviceCharacteristics CaptureDeviceCharacteristics::CreateFromFile(const std::string& file_name,
                                                                          ResourceLocation location) {
  CaptureDeviceCharacteristics record;
  const IResourceManager& resources = ResourceManager::Get();
  if (!resources.Exists(file_name, location)) {
    VESK_LOG_WARN(console, "Using default device characteristics");
    return record;
  }

  Value file;
  ReadJson(*resources.OpenStream(file_name, location), file);
  record.captureBackend = file["captureBackend"].ToString();
  record.centeringImage = file["centeringImage"].as<bool>();
  record.frameWidth = file["frameWidth"].as<int32_t>();
  record.frameHeight = file["frameHeight"].as<int32_t>();
  record.transpose = file["transpose"].as<bool>();
  // A file may say "isStereo" instead of giving a count: true makes 1 + 1 = 2 images, false makes
  // 1. It wins when both keys are present.
  record.imageCount =
      file.contains("isStereo") ? 1 + file["isStereo"].as<bool>() : file["imageCount"].as<int32_t>();
  record.fps = file["fps"].as<double>();
  record.vendor_id = file["vendor_id"].as<int32_t>();
  record.product_id = file["product_id"].as<int32_t>();
  return record;
}

void CaptureDeviceCharacteristics::setFps(double value) {
  // Written as a negation so that NaN is refused as well.
  if (!(value > 0)) return;
  fps = value;
  fpsIsSet = true;
}

}  // namespace vesk
