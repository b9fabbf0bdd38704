/*
 * Brings hands, markers and positions of devices from a device's own frame to the origin that
 * clients have chosen. Each public function takes its argument by value, changes that copy and
 * returns it, so one report can be converted for several origins in turn. All build on
 * `TransformTo`; the device list needs its inverse, which leads from the origin back to the
 * device.
 */
#include "client_layer/OriginConversions.h"

#include <Eigen/LU>
#include <exception>

#include "HandTracker/hand_model/HandTransform.h"

namespace vesk {
namespace {

// Column vectors go through the right factor first, so the order of the product must stay.
Eigen::Matrix4f TransformTo(ClientOrigin origin, const TransformSet& transforms) {
  const Matrix4& to_origin =
      origin == ClientOrigin::PrimaryCamera ? transforms.toCameraZeroFrame : transforms.toLegacyFrame;
  return to_origin * transforms.mountCorrection;
}

/// As many as the calibration has, perhaps none.
std::vector<Matrix4> Extrinsics(const DeviceInfo& device, const Eigen::Matrix4f& from_origin) {
  std::vector<Matrix4> extrinsics;
  if (!device.calibration) return extrinsics;
  // The first camera that throws ends the loop, and the ones before it are kept: with a
  // `camera_count` of 4 and a calibration for 2, two matrices come back.
  try {
    for (int camera = 0; camera < device.camera_count; ++camera)
      extrinsics.push_back(device.calibration->get_extrinsic_matrix(camera) * from_origin);
  } catch (const std::exception&) {  // a camera that the calibration lacks
  }
  return extrinsics;
}

}  // namespace

TrackingEvent convert_tracking_event(TrackingEvent event, ClientOrigin origin, float hand_scale_factor) {
  const HandTransform transform(TransformTo(origin, event.transforms) * hand_scale_factor);
  transform.transformHands(event.hands, event.hand_count);
  return event;
}

FiducialEvent convert_fiducial_event(FiducialEvent event, ClientOrigin origin) {
  const HandTransform transform(TransformTo(origin, event.transforms));
  // The names are references into the marker, so the assignments at the end of the loop change
  // `event` itself.
  for (auto& [id, timestamp, error, rotation, translation] : event.markers) {
    VESK_VECTOR position{translation[0], translation[1], translation[2]};
    VESK_QUATERNION orientation{rotation[0], rotation[1], rotation[2], rotation[3]};
    transform.transformPose(position, orientation);
    translation = {position.x, position.y, position.z};
    rotation = {orientation.x, orientation.y, orientation.z, orientation.w};
  }
  return event;
}

std::vector<DeviceInfo> convert_device_list(ClientOrigin origin, std::vector<DeviceInfo> devices) {
  for (DeviceInfo& device : devices) {
    // May hold a scale, from millimetres to metres: nothing here is taken for a rigid transform.
    const Eigen::Matrix4f from_origin = TransformTo(origin, device.transforms).inverse();
    device.origin_device_transform = device.transforms.deviceTransform * from_origin;
    device.camera_extrinsics = Extrinsics(device, from_origin);
  }
  return devices;
}

}  // namespace vesk
