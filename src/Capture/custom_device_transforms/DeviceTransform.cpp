#include "Capture/custom_device_transforms/DeviceTransform.h"

#include <Eigen/LU>

#include "Capture/custom_device_transforms/DefaultDeviceTransforms.h"
#include "SystemInfo/HostDeviceName.h"
#include "log/Log.h"

namespace vesk {
namespace {

/// A camera's own entry leads from the frame of the calibration in force when it was set. This one beside it
/// tells how that frame led to the centre.
std::string CentreKey(const std::string& key) { return key + " to centre"; }

}  // namespace

std::optional<Eigen::Matrix4f> DeviceTransform::found(const Eigen::Matrix4f& to_centre) const {
  const std::lock_guard lock(mutex_);
  if (!found_) return std::nullopt;
  return found_->from_centre ? found_->transform * to_centre : found_->transform;
}

Eigen::Matrix4f DeviceTransform::find(const std::string& serial_number, const std::string& device_type,
                                      const Eigen::Matrix4f& to_centre) {
  if (const auto transform = found(to_centre)) return *transform;
  const Found result = search(serial_number, device_type);
  {
    const std::lock_guard lock(mutex_);
    if (!found_) found_ = result;  // it may have been set meanwhile
  }
  return *found(to_centre);
}

void DeviceTransform::set(const std::string& serial_number, const Eigen::Matrix4f& transform,
                          const std::optional<Eigen::Matrix4f>& to_centre) {
  if (to_centre) {
    custom_transforms_.set(serial_number, transform * *to_centre);
    custom_transforms_.set(CentreKey(serial_number), *to_centre);
  } else {
    custom_transforms_.set(serial_number, transform);
    custom_transforms_.unset(CentreKey(serial_number));
  }
  const std::lock_guard lock(mutex_);
  found_ = {transform, to_centre.has_value(), Source::User};
}

void DeviceTransform::unset(const std::string& serial_number, const std::string& device_type) {
  custom_transforms_.unset(serial_number);
  custom_transforms_.unset(CentreKey(serial_number));
  const Found result = search(serial_number, device_type);
  const std::lock_guard lock(mutex_);
  found_ = result;
}

void DeviceTransform::save(const std::string& serial_number) const {
  if (serial_number.empty()) return;
  custom_transforms_.save({serial_number, CentreKey(serial_number)});
}

bool DeviceTransform::is_known() const {
  const std::lock_guard lock(mutex_);
  return found_ && found_->source != Source::None;
}

bool DeviceTransform::is_custom() const {
  const std::lock_guard lock(mutex_);
  return found_ && found_->source == Source::User;
}

std::optional<DeviceTransform::Found> DeviceTransform::custom(const std::string& key) const {
  const auto transform = custom_transforms_.get(key);
  if (!transform) return std::nullopt;
  if (const auto to_centre = custom_transforms_.get(CentreKey(key))) {
    const Eigen::Matrix4f from_centre = *transform * to_centre->inverse();
    if (from_centre.allFinite()) return Found{from_centre, true, Source::User};
  }
  return Found{*transform, false, Source::User};
}

DeviceTransform::Found DeviceTransform::search(const std::string& serial_number,
                                               const std::string& device_type) const {
  for (const std::string& key : {serial_number, std::string("default")}) {
    if (const auto found = custom(key)) return *found;
  }
  if (const auto transform = qm::DefaultDeviceTransform(qm::GetHostDeviceName(), device_type)) {
    return {*transform, false, Source::Headset};
  }
  VESK_LOG_DEBUG(console, "No default device transform found for this device. Returning Identity");
  return {Eigen::Matrix4f::Identity(), false, Source::None};
}

}  // namespace vesk
