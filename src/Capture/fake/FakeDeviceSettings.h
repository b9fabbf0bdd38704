#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "Capture/device_characteristics/CaptureDeviceCharacteristics.h"
#include "DataStructures/TrackingMode.h"
#include "resource_manager/ResourceManager.h"

namespace vesk {

/// Describes a camera that plays a recording.
struct FakeDeviceSettings {
  /// An MP4 recording knows its own camera, a raw one doesn't.
  bool is_mp4() const {
    const std::filesystem::path extension = std::filesystem::path(video).extension();
    return extension == ".bin2" || extension == ".mp4";
  }

  /// The recording.
  std::string video;
  /// The calibration of a raw recording: 71 numbers in a ".txt" file, or a ".json" file.
  std::string calibration;
  /// The recorded camera. An MP4 recording knows its own geometry and takes only a frame rate that was set.
  CaptureDeviceCharacteristics characteristics;
  std::optional<std::string> imu;
  std::optional<std::string> imu_calibration;
  /// Without it a raw recording has no frames.
  bool load_video = true;
  bool load_imu = false;
  bool looping = true;
  /// Delivers frames as fast as they are read, not at the pace of the recording.
  bool fast_playback = true;
  /// Unless given, that of the recording, or else Desktop.
  std::optional<TrackingMode> default_tracking_mode;
  /// Where the four files above are.
  ResourceLocation location = ResourceLocation::User;
  bool device_transform_configurable = false;
  /// Empty: a serial number made from the device id, and what is set for the device ends with it.
  std::string serial_override;
  std::vector<float> temperatures;
};

/// The recording that the service plays when it is told to run without a camera. Requests for other playback
/// devices start from it.
inline FakeDeviceSettings makeDefaultFakeDeviceConfig() {
  FakeDeviceSettings settings;
  settings.video = "test_assets/desktop-no-hand-one-hand-two-hand.bin.zst";
  settings.calibration = "test_assets/desktop-flat-calib-file.txt";
  settings.location = ResourceLocation::System;
  settings.characteristics = CaptureDeviceCharacteristics::CreateDefault(1);
  return settings;
}

}  // namespace vesk
