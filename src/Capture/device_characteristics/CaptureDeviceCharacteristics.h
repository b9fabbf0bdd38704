#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "resource_manager/ResourceManager.h"

namespace vesk {

/// What a kind of camera is: its USB identity and the frames it streams. A plain value: the device manager
/// keeps a list of them, matches each attached camera against it and hands the record to the camera class.
struct CaptureDeviceCharacteristics {
  /// The built-in records, by camera type.
  static const std::vector<CaptureDeviceCharacteristics>& Defaults();
  /// One of them; all zero for a type that there isn't.
  static CaptureDeviceCharacteristics CreateDefault(int camera_type);

  /// Reads a record from a JSON file; all zero when there is none. Throws when the file holds no JSON object.
  static CaptureDeviceCharacteristics CreateFromFile(const std::string& file_name, ResourceLocation location);

  /// Asks playback for a frame rate of its own. Anything not above zero changes nothing.
  void setFps(double value);

  /// "uvc" for USB cameras; the USB device manager matches no other.
  std::string captureBackend;
  bool centeringImage = false;
  /// The streamed frame, in pixels.
  int32_t frameWidth = 0;
  int32_t frameHeight = 0;
  bool transpose = false;
  /// Images in one frame.
  int32_t imageCount = 0;
  double fps = 0;
  int32_t vendor_id = 0;
  int32_t product_id = 0;
  /// Only `setFps` sets it.
  bool fpsIsSet = false;
};

}  // namespace vesk
