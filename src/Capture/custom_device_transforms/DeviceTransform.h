#pragma once

#include <Eigen/Core>
#include <mutex>
#include <optional>
#include <string>

#include "Capture/custom_device_transforms/CustomDeviceTransforms.h"

namespace vesk {

/// Where one camera sits within the device it is mounted in: where a user has put it, else where the headset
/// has it, else nobody knows, and that reads as the identity.
///
/// Belongs to the camera; any thread may use it. Cameras are named by serial number and `get_device_type`;
/// without a serial number nothing is saved.
class DeviceTransform {
 public:
  /// Empty until `find` or `set`.
  std::optional<Eigen::Matrix4f> found() const;
  /// Searches once and remembers the result.
  Eigen::Matrix4f find(const std::string& serial_number, const std::string& device_type);

  // These take effect at once.
  void set(const std::string& serial_number, const Eigen::Matrix4f& transform);
  /// Searches anew.
  void unset(const std::string& serial_number, const std::string& device_type);
  /// Brings the change to the user's file. Throws when that can't be written.
  void save(const std::string& serial_number) const {
    if (!serial_number.empty()) custom_transforms_.save(serial_number);
  }

  bool is_known() const;
  bool is_custom() const;

 private:
  enum class Source { None, Headset, User };
  struct Found {
    Eigen::Matrix4f transform;
    Source source;
  };

  Found search(const std::string& serial_number, const std::string& device_type) const;

  std::mutex changes_;  ///< one at a time, so that what is saved is what holds; taken before `mutex_`
  qm::CustomDeviceTransforms custom_transforms_;
  mutable std::mutex mutex_;
  std::optional<Found> found_;  // guarded by mutex_
};

}  // namespace vesk
