/*
 * Resolves a camera's transform from the user's entry for its serial number, then the user's
 * "default" entry, then the built-in table, and caches the result with its source. `set` and
 * `unset` change the user's store first and the cache second, one caller at a time. `mutex_`
 * guards just the cache and is not held during a search.
 */
#include "Capture/custom_device_transforms/DeviceTransform.h"

#include "Capture/custom_device_transforms/DefaultDeviceTransforms.h"
#include "SystemInfo/HostDeviceName.h"
#include "log/Log.h"

namespace vesk {

std::optional<Eigen::Matrix4f> DeviceTransform::found() const {
  const std::lock_guard lock(mutex_);
  return found_ ? std::optional(found_->transform) : std::nullopt;
}

// The arguments count only while nothing is cached; later calls return the cached transform
// whatever they name.
Eigen::Matrix4f DeviceTransform::find(const std::string& serial_number, const std::string& device_type) {
  if (const auto transform = found()) return *transform;
  const Found result = search(serial_number, device_type);
  const std::lock_guard lock(mutex_);
  if (!found_) found_ = result;  // it may have been set meanwhile
  return found_->transform;
}

void DeviceTransform::set(const std::string& serial_number, const Eigen::Matrix4f& transform) {
  const std::lock_guard change(changes_);
  custom_transforms_.set(serial_number, transform);
  const std::lock_guard lock(mutex_);
  found_ = {transform, Source::User};
}

// The result can still be a user's transform, because "default" applies once the camera's own
// entry is gone. `is_custom` then stays true.
void DeviceTransform::unset(const std::string& serial_number, const std::string& device_type) {
  const std::lock_guard change(changes_);
  custom_transforms_.unset(serial_number);
  const Found result = search(serial_number, device_type);
  const std::lock_guard lock(mutex_);
  found_ = result;
}

// The source tells an identity that stands for an unknown mount from one that a user has set.
bool DeviceTransform::is_known() const {
  const std::lock_guard lock(mutex_);
  return found_ && found_->source != Source::None;
}

bool DeviceTransform::is_custom() const {
  const std::lock_guard lock(mutex_);
  return found_ && found_->source == Source::User;
}

DeviceTransform::Found DeviceTransform::search(const std::string& serial_number,
                                               const std::string& device_type) const {
  for (const std::string& key : {serial_number, std::string("default")}) {
    if (const auto transform = custom_transforms_.get(key)) return {*transform, Source::User};
  }
  if (const auto transform = qm::DefaultDeviceTransform(qm::GetHostDeviceName(), device_type)) {
    return {*transform, Source::Headset};
  }
  VESK_LOG_DEBUG(console, "No default device transform found for this device. Returning Identity");
  return {Eigen::Matrix4f::Identity(), Source::None};
}

}  // namespace vesk
