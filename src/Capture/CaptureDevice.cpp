/*
 * Supplies what cameras share by default: a model selection with a single choice, already chosen,
 * and a change callback that may be replaced while another thread notifies.
 */
#include "Capture/CaptureDevice.h"

#include <utility>

namespace vesk {

SelectionAttributes CaptureDevice::get_selection_attributes() {
  const ImageResolution size = get_image_size();
  const Resolution resolution{static_cast<int32_t>(size.width), static_cast<int32_t>(size.height)};

  SelectionAttributes attributes;
  attributes.resolution.options = {resolution};
  attributes.resolution.value = resolution;
  attributes.cameraCount.options = {get_camera_count()};
  attributes.cameraCount.value = get_camera_count();
  return attributes;
}

void CaptureDevice::set_on_device_change_callback(std::function<void()> callback) {
  std::lock_guard lock(callback_mutex_);
  on_device_change_ = std::move(callback);
}

void CaptureDevice::clear_on_device_change_callback() { set_on_device_change_callback({}); }

bool CaptureDevice::notify_device_change() const {
  std::function<void()> callback;
  {
    // Copied under the lock but called after it is released, so the callback may replace or clear
    // itself without deadlock. It may therefore still run just after another thread cleared it.
    std::lock_guard lock(callback_mutex_);
    callback = on_device_change_;
  }
  if (!callback) return false;
  callback();
  return true;
}

}  // namespace vesk
