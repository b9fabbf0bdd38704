#pragma once

#include <map>
#include <mutex>
#include <stdexcept>
#include <string>

#include "Capture/CaptureDeviceManager.h"
#include "Capture/fake/FakeDeviceSettings.h"

namespace vesk::fake {

class CaptureDevice;

/// Why there is no playback device.
class DeviceException : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

/// Keeps the playback devices, which come and go on request only. Any thread may call it.
class DeviceManager : public CaptureDeviceManager {
 public:
  explicit DeviceManager(std::shared_ptr<DeviceIDSource> ids);

  bool initialise() override { return initialised_ = true; }
  /// Changes nothing: there is nothing to stop.
  void shutdown() override {}
  bool is_initialised() const override { return initialised_; }

  std::vector<uint32_t> get_device_ids() override;
  std::shared_ptr<vesk::CaptureDevice> get_device(uint32_t id) override;
  void remove_device(uint32_t id) override;

  /// Adds a device and answers its id. Throws `DeviceException` when the recording can't be played.
  uint32_t create_capture_device(const FakeDeviceSettings& settings);
  /// Whether there is such a device, made for another recording than this.
  bool plays_other(uint32_t id, const std::string& video);

 private:
  const std::shared_ptr<DeviceIDSource> ids_;
  std::atomic<bool> initialised_ = false;
  std::mutex mutex_;
  std::map<uint32_t, std::shared_ptr<CaptureDevice>> devices_;  // guarded by mutex_
};

}  // namespace vesk::fake
