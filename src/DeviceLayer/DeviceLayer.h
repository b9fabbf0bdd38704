#pragma once

#include <functional>
#include <list>
#include <mutex>
#include <set>
#include <string>

#include "Capture/CaptureDeviceManager.h"
#include "Capture/fake/DeviceManager.h"
#include "Capture/uvc/CaptureDevice.h"
#include "DeviceLayer/IDeviceLayer.h"
#include "platform/Thread.h"

namespace asio {
class io_context;
}

namespace vesk {

/// Opens the devices that the managers find, updates cameras whose firmware is too old, and tells its
/// listeners.
///
/// The service has one for its whole life. All opening and updating happens on the layer's own thread, one
/// change after the other, updates last; a change that the managers or devices report is only queued there.
class DeviceLayer : public IDeviceLayer {
 public:
  /// `managers` are asked before the layer's own, which the flags, "CaptureDeviceConfig.json" and
  /// `VESK_NO_FAKE_CAPTURE` may rule out. Throws when no manager can be used.
  explicit DeviceLayer(std::vector<std::shared_ptr<CaptureDeviceManager>> managers = {},
                       bool allow_uvc = true, bool allow_fake = true);
  /// Stops.
  ~DeviceLayer() override { Stop(); }

  /// Looks for no device any more. Waits for a firmware update in progress, and begins none.
  void Stop();

  std::vector<uint32_t> GetDeviceIds() const override;
  std::shared_ptr<CaptureDevice> GetDevice(uint32_t id) const override;
  std::map<uint32_t, std::shared_ptr<CaptureDevice>> GetDevices() const override;
  uint32_t NextDeviceId() override { return ids_->next(); }
  void AddListener(DeviceUpdateListener* listener) override;
  void RemoveListener(DeviceUpdateListener* listener) override;
  bool RebootDevice(uint32_t id) override;
  void OnDeviceChange() override { change_callback_(); }

  /// Empty when playback is ruled out.
  std::shared_ptr<fake::DeviceManager> getFakeDeviceManager() const { return fake_manager_; }

  /// As `OnDeviceChange`, but waits until the listeners have been told. Not for the layer's own thread.
  void NotifyDeviceHasChanged();

 private:
  /// A camera that stays open for its new firmware.
  struct Outdated {
    uint32_t id;
    std::shared_ptr<CaptureDevice> camera;
    firmware_out_of_date versions;
  };

  void HandleDeviceChange();
  void PopulateCache();

  // Over all managers.
  std::vector<uint32_t> ListDeviceIds() const;
  std::shared_ptr<CaptureDevice> FindDevice(uint32_t id) const;
  void ForgetDevice(uint32_t id);

  // Opening, in OpenDevice.cpp. True when the device is open and ready; else it is closed or outdated.
  bool OpenDevice(const std::shared_ptr<CaptureDevice>& device, uint32_t id);
  bool TryToOpen(CaptureDevice& device, uint32_t id);
  void UpdateOutdated();
  void UpdateFirmware(uvc::CaptureDevice& camera, uint32_t id, const firmware_out_of_date& versions);

  const std::shared_ptr<DeviceIDSource> ids_ = std::make_shared<DeviceIDSource>();
  std::vector<std::shared_ptr<CaptureDeviceManager>> managers_;  // fixed by the constructor
  std::shared_ptr<fake::DeviceManager> fake_manager_;            // one of them

  std::mutex listener_mutex_;
  std::list<DeviceUpdateListener*> listeners_;  // guarded by listener_mutex_

  /// Held while devices are opened. Guards the two below.
  mutable std::mutex device_mutex_;
  std::vector<uint32_t> device_ids_;
  std::map<uint32_t, std::shared_ptr<CaptureDevice>> devices_;

  // Used by the worker only:
  std::vector<Outdated> outdated_;
  std::set<std::string> failed_updates_;  ///< serial numbers: updated, and not opened since

  std::shared_ptr<asio::io_context> queue_;
  /// Queues `HandleDeviceChange`. Managers and devices have it too and may outlive the layer, so it holds the
  /// queue weakly.
  const std::function<void()> change_callback_;
  vesk::platform::Thread worker_;
};

}  // namespace vesk
