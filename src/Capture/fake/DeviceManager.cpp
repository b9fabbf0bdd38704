/*
 * Keeps playback devices in a map by id and tells a callback when one comes or goes. Creating a
 * device loads its recording before the mutex is taken, so that lookups from other threads needn't
 * wait for the load. Lookups by id answer nothing until the manager is initialised, while creation
 * and removal don't check for that. The callback for an added or removed device runs after the
 * mutex is released, so it may call back into the manager.
 */
#include "Capture/fake/DeviceManager.h"

#include <utility>

#include "Capture/fake/CaptureDevice.h"
#include "log/Log.h"

namespace vesk::fake {

DeviceManager::DeviceManager(std::shared_ptr<DeviceIDSource> ids)
    : ids_(ids ? std::move(ids) : std::make_shared<DeviceIDSource>()) {}

std::vector<uint32_t> DeviceManager::get_device_ids() {
  std::vector<uint32_t> ids;
  if (!initialised_) return ids;
  const std::lock_guard lock(mutex_);
  for (const auto& [id, device] : devices_) ids.push_back(id);
  return ids;
}

std::shared_ptr<vesk::CaptureDevice> DeviceManager::get_device(uint32_t id) {
  if (!initialised_) return nullptr;
  const std::lock_guard lock(mutex_);
  const auto device = devices_.find(id);
  return device == devices_.end() ? nullptr : device->second;
}

void DeviceManager::remove_device(uint32_t id) {
  {
    decltype(devices_)::node_type removed;  // released without the lock
    const std::lock_guard lock(mutex_);
    removed = devices_.extract(id);
    if (!removed) return;
  }
  if (device_change_callback) device_change_callback();
}

bool DeviceManager::plays_other(uint32_t id, const std::string& video) {
  const std::lock_guard lock(mutex_);
  const auto device = devices_.find(id);
  return device != devices_.end() && device->second->video() != video;
}

uint32_t DeviceManager::create_capture_device(const FakeDeviceSettings& settings) {
  // Taken before the recording loads, so a failed load uses up an id that no device gets.
  const uint32_t id = ids_->next();
  try {
    const auto device = std::make_shared<CaptureDevice>(id, settings);
    if (device_change_callback) device->set_on_device_change_callback(device_change_callback);
    const std::lock_guard lock(mutex_);
    devices_[id] = device;
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Failed to load fake device due to: {}", error.what());
    throw DeviceException(error.what());
  }
  VESK_LOG_INFO(console, "Fake device added");
  if (device_change_callback) device_change_callback();
  return id;
}

}  // namespace vesk::fake
