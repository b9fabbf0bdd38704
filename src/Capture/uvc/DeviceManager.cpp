/*
 * Keeps the map of camera objects in step with what is plugged in. The watcher thread only
 * compares paths and calls `device_change_callback`; the map takes up new cameras when someone
 * calls `get_device_ids`. A reboot goes through several hands: `reboot_device` takes the camera
 * out of the map, its last holder's release leads to `device_released`, and the watcher's next
 * check restarts it. After that the path counts as usable again and gets a new object under its
 * old id. Objects leave the map under `mutex_` but are released after it.
 */
#include "Capture/uvc/DeviceManager.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "Capture/uvc/CaptureDeviceFactory.h"
#include "log/Log.h"

namespace vesk::uvc {
namespace {

// The user's type goes last because `find_attached` searches from the end, so it overrides a
// default with the same USB numbers. If the file can't be used, the defaults still serve.
std::vector<CaptureDeviceCharacteristics> KnownCameraTypes() {
  std::vector<CaptureDeviceCharacteristics> types = CaptureDeviceCharacteristics::Defaults();
  try {
    types.push_back(
        CaptureDeviceCharacteristics::CreateFromFile("default_device.json", ResourceLocation::User));
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "The camera type in default_device.json can't be used: {}", error.what());
  }
  return types;
}

}  // namespace

DeviceManager::DeviceManager(std::shared_ptr<DeviceIDSource> ids)
    : characteristics_(KnownCameraTypes()), ids_(ids ? std::move(ids) : std::make_shared<DeviceIDSource>()) {}

DeviceManager::~DeviceManager() { shutdown(); }

bool DeviceManager::initialise() {
  VESK_LOG_INFO(console, "Doing UVC tracking initialisation");
  if (is_initialised()) return true;

  auto cameras = camwright::create_backend();
  if (!cameras) {
    VESK_LOG_INFO(console, "UVC backend unavailable.");
    return false;
  }
  {
    const std::lock_guard lock(mutex_);
    cameras_ = std::move(cameras);
  }
  // After an earlier `shutdown` this is still true, and `watch` would return at once if it weren't
  // reset before the thread starts.
  stopping_ = false;
  watcher_ = platform::Thread("camera watcher", [this] { watch(); });
  return true;
}

// The watcher must have ended before `cameras_` is cleared, because `find_attached` uses it
// without a check. Don't call this from a change callback on the watcher's thread, which can't
// join itself. `known_ids_` stays, so cameras keep their ids if the manager is initialised again.
void DeviceManager::shutdown() {
  {
    // Setting the flag under the lock keeps the watcher from missing the notification between its
    // look at the flag and its wait.
    const std::lock_guard lock(stop_mutex_);
    stopping_ = true;
  }
  stop_requested_.notify_all();
  watcher_.join();

  Devices devices;
  {
    const std::lock_guard lock(mutex_);
    devices.swap(devices_);
    cameras_ = nullptr;
  }
  // Others may still hold these cameras, which must no longer call the listener. The map's own
  // references go when the function ends, without `mutex_`.
  for (const auto& [id, device] : devices) device->clear_on_device_change_callback();
}

bool DeviceManager::is_initialised() const {
  const std::lock_guard lock(mutex_);
  return cameras_ != nullptr;
}

std::vector<uint32_t> DeviceManager::get_device_ids() {
  // Declared before the lock and so destroyed after it: cameras that have left are released once
  // `mutex_` is free.
  Devices released;
  std::vector<uint32_t> ids;
  const std::lock_guard lock(mutex_);
  if (!cameras_) return ids;
  released = refresh_devices();
  for (const auto& [id, device] : devices_) ids.push_back(id);
  return ids;
}

std::shared_ptr<vesk::CaptureDevice> DeviceManager::get_device(uint32_t id) {
  const std::lock_guard lock(mutex_);
  const auto device = devices_.find(id);
  return device == devices_.end() ? nullptr : device->second;
}

// This doesn't ban the camera. If it's still attached, the next check finds it usable but not held
// and reports a change, and `get_device_ids` makes a new object with the same id.
void DeviceManager::remove_device(uint32_t id) {
  Devices::node_type removed;
  const std::lock_guard lock(mutex_);
  removed = devices_.extract(id);
}

bool DeviceManager::reboot_device(uint32_t id) {
  {
    Devices::node_type ejected;
    const std::lock_guard lock(mutex_);
    ejected = devices_.extract(id);
    // A camera that is already on its way through a reboot counts as success, so asking twice does
    // no harm. An id that is neither held nor under way gives false.
    if (!ejected)
      return std::any_of(known_ids_.begin(), known_ids_.end(), [&](const auto& known) {
        return known.second == id && (ejected_.count(known.first) || to_restart_.count(known.first));
      });

    CaptureDevice& camera = *ejected.mapped();
    // From here until the release, `refresh_devices` passes over the path and makes no second
    // object for a camera that is still in use.
    ejected_.insert(camera.get_id());
    // The callback runs in the base class's destructor, where the model's `supports_reboot` can no
    // longer be reached, so the answer and the path are copied now. The weak pointer lets a camera
    // outlive the manager. If the map held the last reference, the callback runs at the end of
    // this block, after the lock is gone, since `ejected` was declared before it.
    camera.set_on_release_callback(
        [manager = weak_from_this(), path = camera.get_id(), can_restart = camera.supports_reboot()] {
          if (const auto self = manager.lock()) self->device_released(path, can_restart);
        });
  }
  // Called without `mutex_`, because a listener may well ask for the device ids, which locks it.
  if (device_change_callback) device_change_callback();
  return true;
}

void DeviceManager::device_released(const std::string& path, bool can_restart) {
  {
    // Both sets change under one lock, so no check can find the path in neither and return the
    // camera to service before its restart. A camera that can't restart is simply free again.
    const std::lock_guard lock(mutex_);
    if (can_restart) to_restart_.insert(path);
    ejected_.erase(path);
  }
  VESK_LOG_INFO(console, "device {} released", path);
}

void DeviceManager::watch() {
  std::unique_lock lock(stop_mutex_);
  while (!stopping_) {
    // The lock is given up during the check so that `shutdown` can set the flag meanwhile. An
    // exception costs one round, not the thread.
    lock.unlock();
    try {
      check_for_changes();
    } catch (const std::exception& error) {
      VESK_LOG_ERROR(console, "Looking for cameras failed: {}", error.what());
    }
    lock.lock();
    stop_requested_.wait_for(lock, std::chrono::seconds(1), [this] { return stopping_; });
  }
}

// Sorts the attached cameras by path and compares the usable ones with those held. With A and B
// usable and only A held, the listener is called, and again at each check until `get_device_ids`
// has taken up B. Ejected, unusable and restarting cameras are left out, since they would
// otherwise cause a report every second.
void DeviceManager::check_for_changes() {
  std::vector<Attached> to_restart;
  std::set<std::string> usable, unusable, held;
  {
    const std::lock_guard lock(mutex_);
    for (const Attached& camera : find_attached()) {
      if (to_restart_.count(camera.path)) {
        to_restart.push_back(camera);
      } else if (unusable_.count(camera.path)) {
        unusable.insert(camera.path);
      } else if (!ejected_.count(camera.path)) {
        usable.insert(camera.path);
      }
    }
    unusable_ = std::move(unusable);  // who has left gets another chance
    for (const auto& [id, device] : devices_) held.insert(device->get_id());
  }
  // Restarting opens the camera and locks `mutex_` itself, so it has to happen outside the block
  // above.
  for (const Attached& camera : to_restart) restart(camera);
  if (usable != held && device_change_callback) device_change_callback();
}

void DeviceManager::restart(const Attached& attached) {
  try {
    const auto camera = create_capture_device(attached.cameras, attached.characteristics, attached.path);
    VESK_LOG_INFO(console, "device {} rebooting ({})", camera->get_serial_number(), attached.path);
    camera->CaptureDevice::open();  // without the model's own steps, which may refuse an old camera
    camera->reboot();
    camera->close();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Rebooting the camera at {} failed: {}", attached.path, error.what());
  }
  // The path is freed even when the reboot failed, so it isn't tried forever. By now the temporary
  // object is gone, so it no longer competes for the camera.
  const std::lock_guard lock(mutex_);
  to_restart_.erase(attached.path);
}

std::vector<DeviceManager::Attached> DeviceManager::find_attached() const {
  std::vector<camwright::device_info> devices;
  cameras_->enumerate(devices);

  std::vector<Attached> found;
  for (const auto& device : devices) {
    const auto type = std::find_if(characteristics_.rbegin(), characteristics_.rend(), [&](const auto& type) {
      return type.captureBackend == "uvc" && type.vendor_id == device.vendor_id &&
             type.product_id == device.product_id;
    });
    // The characteristics are kept by reference, which holds because `characteristics_` is
    // constant and lives as long as the manager.
    if (type != characteristics_.rend()) found.push_back({cameras_, *type, device.path});
  }
  return found;
}

DeviceManager::Devices DeviceManager::refresh_devices() {
  Devices devices;
  for (const Attached& camera : find_attached()) {
    if (ejected_.count(camera.path) || to_restart_.count(camera.path)) continue;

    const auto known = known_ids_.find(camera.path);
    const auto held = known == known_ids_.end() ? devices_.end() : devices_.find(known->second);
    // A camera that is already held keeps its object, so those who use it notice nothing.
    if (held != devices_.end()) {
      devices.insert(*held);
    } else if (auto device = make_device(camera)) {
      // A new id is drawn only for a path never seen before, and only once the object exists. A
      // camera that had id 3, left and came back to its path has id 3 again.
      const uint32_t id = known == known_ids_.end() ? ids_->next() : known->second;
      known_ids_[camera.path] = id;
      devices[id] = std::move(device);
    }
  }
  // Afterwards `devices` is the former map. Cameras that stayed are in both, so only those that
  // left can lose their last reference when the caller drops it.
  devices_.swap(devices);
  return devices;
}

std::shared_ptr<CaptureDevice> DeviceManager::make_device(const Attached& camera) {
  try {
    auto device = create_capture_device(camera.cameras, camera.characteristics, camera.path);
    device->set_on_device_change_callback(device_change_callback);
    unusable_.erase(camera.path);
    return device;
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "The camera at {} can't be used: {}", camera.path, error.what());
    // This only keeps the watcher from reporting the camera again and again. Each `get_device_ids`
    // still tries to make the object, and a success removes the mark.
    unusable_.insert(camera.path);
    return nullptr;
  }
}

}  // namespace vesk::uvc
