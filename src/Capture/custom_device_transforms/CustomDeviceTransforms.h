#pragma once

#include <Eigen/Core>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "utility/Value.h"

namespace qm {

/// The device transforms that users have set, by the serial number of the camera; "default" serves every
/// camera that has none of its own.
///
/// Each camera has a store. It reads "custom_device_transforms.json" once and later changes only its own
/// entries there, so that stores never undo each other's changes. Any thread may use it.
class CustomDeviceTransforms {
 public:
  /// A file that is no JSON object is logged and read as empty.
  CustomDeviceTransforms();

  /// Empty when there is no entry, or one that isn't 16 numbers.
  std::optional<Eigen::Matrix4f> get(const std::string& key) const;

  // These hold at once.
  void set(const std::string& key, const Eigen::Matrix4f& transform);
  void unset(const std::string& key);
  /// Brings these entries to the file, or their end. Throws when that can't be written.
  void save(const std::vector<std::string>& keys) const;

  void logJSON() const;

 private:
  const std::filesystem::path path_;
  mutable std::mutex mutex_;
  vesk::Value::Hash entries_;  // guarded by mutex_
};

}  // namespace qm
