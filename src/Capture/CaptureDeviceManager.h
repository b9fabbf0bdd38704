#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "Capture/CaptureDevice.h"

namespace vesk {

/// Numbers the devices of the process from 1 on, and never uses a number twice. Any thread may take one.
class DeviceIDSource {
 public:
  uint32_t next() { return next_++; }

 private:
  std::atomic<uint32_t> next_ = 1;
};

/// Keeps the capture devices of one kind: the attached cameras, or recordings that are played back.
///
/// The device layer creates the managers, sets their callback, initialises them and then asks for their
/// devices whenever the callback was called. Devices may outlive their manager.
class CaptureDeviceManager {
 public:
  CaptureDeviceManager() = default;
  CaptureDeviceManager(const CaptureDeviceManager&) = delete;
  CaptureDeviceManager& operator=(const CaptureDeviceManager&) = delete;
  virtual ~CaptureDeviceManager() = default;

  /// False when there is nothing that could have devices. Until then no device is listed.
  virtual bool initialise() = 0;
  virtual void shutdown() = 0;
  virtual bool is_initialised() const = 0;

  virtual std::vector<uint32_t> get_device_ids() = 0;
  /// Empty for an id that isn't listed.
  virtual std::shared_ptr<CaptureDevice> get_device(uint32_t id) = 0;

  /// Forgets a device. A camera that is still attached comes back under its id as a new object.
  virtual void remove_device(uint32_t id) = 0;
  /// Takes a device out of service, to restart it once everybody has let go of it if it can, and then to list
  /// it again. False when the manager doesn't do that or doesn't know the device.
  virtual bool reboot_device(uint32_t /*id*/) { return false; }

  /// Called on any thread when the devices may have changed; it must return at once. The manager gives it to
  /// its devices too. Set before `initialise` and never changed.
  std::function<void()> device_change_callback;
};

}  // namespace vesk
