/*
 * Merges the devices of several managers into one cached list and tells listeners about changes. A
 * reported change is only queued; a single worker thread then rebuilds the cache and calls the
 * listeners, so changes are handled one after another. Lookups read the cache under
 * `device_mutex_`, while the listeners have a lock of their own. The list of managers has no lock
 * and must stay as the constructor leaves it.
 */
#include "DeviceLayer/DeviceLayer.h"

#include <algorithm>
#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>
#include <asio/post.hpp>
#include <future>
#include <stdexcept>
#include <utility>

#include "Capture/uvc/DeviceManager.h"
#include "log/Log.h"
#include "platform/Environment.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace vesk {
namespace {

/// What an installation allows; everything unless its file says otherwise.
Value ReadDeviceConfig() {
  constexpr char kFile[] = "CaptureDeviceConfig.json";
  const IResourceManager& resources = ResourceManager::Get();
  Value config;
  if (resources.Exists(kFile, ResourceLocation::System)) {
    ReadJson(*resources.OpenStream(kFile, ResourceLocation::System), config);
  }
  return config;
}

// The cast gives null for a null pointer too, so `HasEnded` never calls `is_open` on a missing
// device.
bool IsCamera(const std::shared_ptr<CaptureDevice>& device) {
  return dynamic_cast<uvc::CaptureDevice*>(device.get()) != nullptr;
}

/// Whether a camera that was ready has lost its stream.
bool HasEnded(const std::shared_ptr<CaptureDevice>& device) { return IsCamera(device) && !device->is_open(); }

}  // namespace

DeviceLayer::DeviceLayer(std::vector<std::shared_ptr<CaptureDeviceManager>> managers, bool allow_uvc,
                         bool allow_fake)
    : managers_(std::move(managers)),
      queue_(std::make_shared<asio::io_context>()),
      change_callback_([this, weak_queue = std::weak_ptr(queue_)] {
        // A callback that arrives after the queue is gone finds nothing to lock and does nothing.
        const auto queue = weak_queue.lock();
        if (!queue) return;
        VESK_LOG(console, info, "vesk::DeviceLayer::OnDeviceChange", "On device change called");
        // Whoever reports a change waits neither for cameras to open nor for the listeners.
        asio::post(*queue, [this] { HandleDeviceChange(); });
      }) {
  const Value config = ReadDeviceConfig();
  if (allow_uvc && config.getOr("allowUVC", true)) {
    managers_.push_back(std::make_shared<uvc::DeviceManager>(ids_));
  }
  if (allow_fake && config.getOr("allowFake", true) &&
      !platform::EnvironmentVariable("VESK_NO_FAKE_CAPTURE")) {
    fake_manager_ = std::make_shared<fake::DeviceManager>(ids_);
    managers_.push_back(fake_manager_);
  }

  bool initialised = false;
  for (const auto& manager : managers_) {
    // Set before `initialise`, so that a change reported during it is queued already.
    manager->device_change_callback = change_callback_;
    for (uint32_t id : manager->get_device_ids()) {
      if (const auto device = manager->get_device(id))
        device->set_on_device_change_callback(change_callback_);
    }
    // `|=` doesn't cut short: each manager is initialised, and one success is enough.
    initialised |= manager->initialise();
  }
  if (!initialised) {
    VESK_LOG_ERROR(console, "Critial: DeviceLayer initialisation failed");
    throw std::runtime_error("DeviceLayer initialisation failed!");
  }

  // The queue keeps this first change until the worker runs it, so the cache may still be empty
  // when the constructor returns.
  OnDeviceChange();
  worker_ = platform::Thread("device layer", [this] {
    // Without the guard `run` would return as soon as the queue is empty, and later changes would
    // go unhandled.
    const auto work = asio::make_work_guard(*queue_);
    queue_->run();
  });
}

void DeviceLayer::Stop() {
  // A second call ends here, as the worker has been joined. Listeners must not call this: they run
  // on the worker, which can't join itself.
  if (!worker_.joinable()) return;
  for (const auto& manager : managers_) manager->shutdown();
  asio::post(*queue_, [this] { queue_->stop(); });  // after what is queued already
  worker_.join();
}

// An id in this list may have no device in `GetDevice`: a device that isn't a camera is listed
// even when it failed to open.
std::vector<uint32_t> DeviceLayer::GetDeviceIds() const {
  const std::lock_guard lock(device_mutex_);
  return device_ids_;
}

std::shared_ptr<CaptureDevice> DeviceLayer::GetDevice(uint32_t id) const {
  const std::lock_guard lock(device_mutex_);
  const auto device = devices_.find(id);
  // The shared pointer keeps the device alive for the caller after the cache has dropped it.
  return device == devices_.end() ? nullptr : device->second;
}

std::map<uint32_t, std::shared_ptr<CaptureDevice>> DeviceLayer::GetDevices() const {
  const std::lock_guard lock(device_mutex_);
  return devices_;
}

void DeviceLayer::AddListener(DeviceUpdateListener* listener) {
  const std::lock_guard lock(listener_mutex_);
  listeners_.push_back(listener);
}

void DeviceLayer::RemoveListener(DeviceUpdateListener* listener) {
  // The worker holds this lock while it calls the listeners, so a removal from another thread
  // waits for the round to end, and the listener isn't called after that.
  const std::lock_guard lock(listener_mutex_);
  listeners_.remove(listener);
}

bool DeviceLayer::RebootDevice(uint32_t id) {
  for (const auto& manager : managers_) {
    if (manager->is_initialised() && manager->reboot_device(id)) {
      VESK_LOG_INFO(console, "Ejecting device {}", id);
      return true;
    }
  }
  return false;
}

void DeviceLayer::NotifyDeviceHasChanged() {
  VESK_LOG_INFO(console, "Notify device change called");
  OnDeviceChange();
  // The worker takes the queue in order, so this is fulfilled only after the change queued above
  // has been handled. It needs a worker that is running and free: call it before `Stop` and not
  // from a listener.
  std::promise<void> done;
  asio::post(*queue_, [&done] { done.set_value(); });
  done.get_future().wait();
}

void DeviceLayer::HandleDeviceChange() {
  // An exception that got out would leave `run` and end the worker. When the cache can't be
  // rebuilt, the listeners aren't called.
  try {
    PopulateCache();
    // `device_mutex_` is free again by now, so listeners can look up devices. They are called even
    // when the cache stayed as it was.
    const std::lock_guard lock(listener_mutex_);
    for (DeviceUpdateListener* listener : listeners_) listener->DevicesUpdated();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "On device change failed: {}", error.what());
  } catch (...) {
    VESK_LOG_ERROR(console, "On device change failed: unknown exception");
  }
  UpdateOutdated();  // while the others are in use
}

void DeviceLayer::PopulateCache() {
  const std::lock_guard lock(device_mutex_);
  const std::vector<uint32_t> ids = ListDeviceIds();
  const bool all_stream = std::all_of(devices_.begin(), devices_.end(),
                                      [](const auto& entry) { return !HasEnded(entry.second); });
  // An id that was left out makes the lists differ: with 1 and 2 present and camera 2 not ready,
  // {1, 2} is compared with {1}, and so the camera is tried again.
  if (ids == device_ids_ && all_stream) return;

  // Noted before the cache is cleared, because a new camera that isn't open yet looks just like
  // one that has ended. Only an id that was in use can have lost its stream.
  std::set<uint32_t> in_use;
  for (const auto& [id, device] : devices_) in_use.insert(id);
  device_ids_.clear();
  devices_.clear();
  for (uint32_t id : ids) {
    const auto device = FindDevice(id);
    if (!device) continue;  // taken out meanwhile: the next change finds it again
    if (in_use.count(id) && HasEnded(device)) {
      // It left and came back before anybody looked, and its users have given it up. So it leaves now and
      // comes back as a new object with the next change.
      ForgetDevice(id);
      OnDeviceChange();
      continue;
    }
    // Runs under `device_mutex_`, so lookups from other threads wait until the new list is
    // complete.
    const bool ready = OpenDevice(device, id);
    if (ready) devices_[id] = device;
    // A camera that isn't ready leaves its id out, so that the next change tries it again.
    if (ready || !IsCamera(device)) device_ids_.push_back(id);
  }
}

std::vector<uint32_t> DeviceLayer::ListDeviceIds() const {
  std::vector<uint32_t> ids;
  for (const auto& manager : managers_) {
    // A manager that failed to initialise is passed over here and in the searches below; the
    // others carry on without it.
    if (!manager->is_initialised()) continue;
    const auto more = manager->get_device_ids();
    ids.insert(ids.end(), more.begin(), more.end());
  }
  return ids;
}

void DeviceLayer::ForgetDevice(uint32_t id) {
  // Which manager an id came from isn't recorded, so each initialised one is told.
  for (const auto& manager : managers_) {
    if (manager->is_initialised()) manager->remove_device(id);
  }
}

std::shared_ptr<CaptureDevice> DeviceLayer::FindDevice(uint32_t id) const {
  for (const auto& manager : managers_) {
    if (!manager->is_initialised()) continue;
    // The first manager that knows the id wins. Null means that the device went away after the ids
    // were listed.
    if (auto device = manager->get_device(id)) return device;
  }
  return nullptr;
}

}  // namespace vesk
