#pragma once

#include <Eigen/Core>
#include <optional>
#include <string>

namespace qm {

/// How a headset's maker or an adapter mounts a camera: from the camera's millimetres to the headset's
/// metres. The camera is named as `get_device_type` names it. Empty for any other pair.
std::optional<Eigen::Matrix4f> DefaultDeviceTransform(const std::string& headset, const std::string& camera);

}  // namespace qm
