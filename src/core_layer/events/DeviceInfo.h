#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Calibration/TransformSet.h"
#include "Capture/CaptureDevice.h"
#include "DataStructures/CameraOrientation.h"
#include "DataStructures/TrackingMode.h"

namespace vesk {

/// What the service tells of a device. The core layer makes it, the client layer fills in the last two
/// members for each client.
struct DeviceInfo {
  std::string serial_number;
  std::string device_hardware;  ///< the model's name
  std::string device_firmware;
  uint32_t device_id = 0;
  std::array<float, 3> reserved{};  ///< zeros that clients get as they are
  bool running = false;             ///< tracking, when this was made
  /// Whether it gives hands or would if it were asked to. Empty until that is known.
  std::optional<bool> can_track;
  uint32_t product_id = 0;  ///< `eVeskDevicePID`, 0 when the model isn't known
  int64_t baseline = 0;     ///< between the first two cameras, micrometres
  CameraOrientation camera_orientation = CameraOrientation::FixedNormal;
  TrackingMode tracking_mode = TrackingMode::Hmd;
  OwnSettings own_settings;
  bool device_transform_is_available = false;
  bool device_transform_is_set = false;  ///< by a user
  bool device_transform_configurable = false;
  TransformSet transforms;
  uint8_t camera_count = 0;
  std::shared_ptr<const Calibration> calibration;  ///< may be empty
  int32_t image_width = 0;                         ///< of one camera
  int32_t image_height = 0;
  uint8_t device_usb_speed = 0;

  struct Camera {
    uint32_t device_id = 0;
    std::string serial_number;
  };
  /// Where this stands for one of several models on a camera, which then isn't listed itself.
  std::optional<Camera> camera;

  /// Seen from the origin that the client has chosen; the extrinsics one for each camera.
  std::optional<std::vector<Matrix4>> camera_extrinsics;
  std::optional<Matrix4> origin_device_transform;
};

}  // namespace vesk
