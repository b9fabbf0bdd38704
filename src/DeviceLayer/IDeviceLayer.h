#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "Capture/CaptureDevice.h"

namespace vesk {

/// Wants to know when devices come and go.
class DeviceUpdateListener {
 public:
  virtual ~DeviceUpdateListener() = default;

  /// Called on the device layer's thread after each change. May ask the layer for its devices, but must not
  /// add or remove listeners.
  virtual void DevicesUpdated() = 0;
};

/// The devices that are open and ready to track with. Any thread may ask; while cameras are being opened,
/// questions about devices wait.
class IDeviceLayer {
 public:
  virtual ~IDeviceLayer() = default;

  /// In a fixed order. Includes devices that could not be opened.
  virtual std::vector<uint32_t> GetDeviceIds() const = 0;
  /// Empty when there is no usable device of this id.
  virtual std::shared_ptr<CaptureDevice> GetDevice(uint32_t id) const = 0;
  virtual std::map<uint32_t, std::shared_ptr<CaptureDevice>> GetDevices() const = 0;

  /// An id for a device that exists only above this layer.
  virtual uint32_t NextDeviceId() = 0;

  /// The listener must be removed before it is destroyed. One that was added twice is told twice, and one
  /// removal ends both.
  virtual void AddListener(DeviceUpdateListener* listener) = 0;
  virtual void RemoveListener(DeviceUpdateListener* listener) = 0;

  /// Takes a camera out of service, restarts it if it can, and brings it back under its id. Also true while
  /// that goes on, and false for any other device.
  virtual bool RebootDevice(uint32_t id) = 0;

  /// Queues a look at all devices; the listeners are told after it.
  virtual void OnDeviceChange() = 0;
};

}  // namespace vesk
