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
/// A transform leads from the frame of the camera's calibration. One that a user has set from the centre of
/// the camera stays there when the calibration changes, as it does when the camera is turned; all others stay
/// with the frame. So whoever asks tells how the calibration in force leads `to_centre`; the identity gives a
/// transform as it was set.
///
/// Belongs to the camera; any thread may use it. Cameras are named by serial number and `get_device_type`;
/// without a serial number nothing is saved.
class DeviceTransform {
 public:
  /// Empty until `find` or `set`.
  std::optional<Eigen::Matrix4f> found(const Eigen::Matrix4f& to_centre) const;
  /// Searches once and remembers the result.
  Eigen::Matrix4f find(const std::string& serial_number, const std::string& device_type,
                       const Eigen::Matrix4f& to_centre = Eigen::Matrix4f::Identity());

  // These take effect at once.
  /// Without `to_centre` the transform leads from the calibration's frame.
  void set(const std::string& serial_number, const Eigen::Matrix4f& transform,
           const std::optional<Eigen::Matrix4f>& to_centre = {});
  /// Searches anew.
  void unset(const std::string& serial_number, const std::string& device_type);
  /// Brings the change to the user's file. Throws when that can't be written.
  void save(const std::string& serial_number) const;

  bool is_known() const;
  bool is_custom() const;

 private:
  enum class Source { None, Headset, User };
  struct Found {
    Eigen::Matrix4f transform;
    bool from_centre;
    Source source;
  };

  std::optional<Found> custom(const std::string& key) const;
  Found search(const std::string& serial_number, const std::string& device_type) const;

  qm::CustomDeviceTransforms custom_transforms_;
  mutable std::mutex mutex_;
  std::optional<Found> found_;  // guarded by mutex_
};

}  // namespace vesk
