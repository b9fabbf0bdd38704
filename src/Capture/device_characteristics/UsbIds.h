#pragma once

#include <cstdint>

#include "VeskC/DevicePID.h"

/// How the supported cameras identify themselves on USB. The camera-type table, the camera factory and the
/// simulated cameras all read these.
namespace vesk::usb {

constexpr int32_t kKvnVendor = 0x7A10;
constexpr int32_t kOv580Vendor = 0x7A58;
constexpr int32_t kMVistaVendor = 0x7A6D;

constexpr int32_t kKvnProduct = eVeskDevicePID_Alder;
constexpr int32_t kTq880Product = eVeskDevicePID_TQ880;
constexpr int32_t kVesk2Product = eVeskDevicePID_VeskSensor2;
constexpr int32_t kDravikRig2Product = 0x0302;
constexpr int32_t kMVistaProduct = 0x0304;

}  // namespace vesk::usb
