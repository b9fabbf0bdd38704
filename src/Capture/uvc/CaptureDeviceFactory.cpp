/*
 * Chooses the class for a camera by its pair of USB vendor and product numbers and makes the
 * object without opening it. The pairs are tried in turn and the first that fits decides; the
 * backend, characteristics and path go to the constructor unchanged. A new model needs its pair
 * here as well as characteristics that the device manager can find.
 */
#include "Capture/uvc/CaptureDeviceFactory.h"

#include <stdexcept>

#include "Capture/device_characteristics/UsbIds.h"
#include "Capture/uvc/DravikRig2CaptureDevice.h"
#include "Capture/uvc/KvnCaptureDevice.h"
#include "Capture/uvc/SorrelCaptureDevice.h"
#include "Capture/uvc/Vesk2CaptureDevice.h"
#include "log/Log.h"

namespace vesk::uvc {

std::shared_ptr<CaptureDevice> create_capture_device(const std::shared_ptr<camwright::backend>& cameras,
                                                     const CaptureDeviceCharacteristics& characteristics,
                                                     const std::string& id) {
  // Both numbers must fit, since three of the products share the vendor `kOv580Vendor`.
  const auto is = [&](int32_t vendor, int32_t product) {
    return characteristics.vendor_id == vendor && characteristics.product_id == product;
  };
  if (is(usb::kKvnVendor, usb::kKvnProduct)) {
    VESK_LOG_INFO(console, "KVN detected");
    return std::make_shared<KvnCaptureDevice>(cameras, characteristics, id);
  }
  if (is(usb::kOv580Vendor, usb::kTq880Product)) {
    VESK_LOG_INFO(console, "TQ880 type device detected");
    return std::make_shared<SorrelCaptureDevice>(cameras, characteristics, id);
  }
  if (is(usb::kOv580Vendor, usb::kVesk2Product)) {
    VESK_LOG_INFO(console, "Vesk Sensor 2 type device detected");
    return std::make_shared<Vesk2CaptureDevice>(cameras, characteristics, id);
  }
  if (is(usb::kOv580Vendor, usb::kDravikRig2Product)) {
    VESK_LOG_INFO(console, "Dravik Rig 2 type device detected");
    return std::make_shared<DravikRig2CaptureDevice>(cameras, characteristics, id);
  }
  // This pair leads to the same class as `kVesk2Product`; only the log tells them apart here.
  if (is(usb::kMVistaVendor, usb::kMVistaProduct)) {
    VESK_LOG_INFO(console, "Vesk Sensor 2 (mVista) type device detected");
    return std::make_shared<Vesk2CaptureDevice>(cameras, characteristics, id);
  }
  // A camera type from the user's file can get this far with numbers that no branch knows.
  // `DeviceManager::make_device` catches the exception and notes the path as unusable.
  throw std::runtime_error("Unsupported UVC device to be created.");
}

}  // namespace vesk::uvc
