#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "Capture/CaptureDeviceManager.h"
#include "Capture/uvc/CaptureDevice.h"
#include "platform/Thread.h"

namespace vesk::uvc {

/// Finds the attached USB cameras and keeps one object for each.
///
/// Its own thread looks once a second whether cameras have come or gone. A camera is known by the path on
/// which it sits and has the same id whenever it comes back there. Any thread may call it.
class DeviceManager : public CaptureDeviceManager, public std::enable_shared_from_this<DeviceManager> {
 public:
  /// The user's "default_device.json" may describe one more camera type.
  explicit DeviceManager(std::shared_ptr<DeviceIDSource> ids);
  ~DeviceManager() override;

  bool initialise() override;
  void shutdown() override;
  bool is_initialised() const override;

  /// Also drops the cameras that have left and makes objects for those that have come.
  std::vector<uint32_t> get_device_ids() override;
  std::shared_ptr<vesk::CaptureDevice> get_device(uint32_t id) override;
  void remove_device(uint32_t id) override;
  bool reboot_device(uint32_t id) override;

 private:
  using Devices = std::map<uint32_t, std::shared_ptr<CaptureDevice>>;

  /// An attached camera of a type that the system knows.
  struct Attached {
    std::shared_ptr<camwright::backend> cameras;
    const CaptureDeviceCharacteristics& characteristics;
    std::string path;
  };

  void watch();
  void check_for_changes();
  void restart(const Attached& attached);
  /// The last holder of a camera that was taken out of service has let go of it.
  void device_released(const std::string& path, bool can_restart);

  // With mutex_ held:
  std::vector<Attached> find_attached() const;
  std::shared_ptr<CaptureDevice> make_device(const Attached& camera);
  /// Answers the devices as they were, to be released without the lock.
  Devices refresh_devices();

  const std::vector<CaptureDeviceCharacteristics> characteristics_;  // the last that fits a camera counts
  const std::shared_ptr<DeviceIDSource> ids_;

  /// Guards the members below. No camera is released under it, since that takes time and may call
  /// `device_released`.
  mutable std::mutex mutex_;
  std::shared_ptr<camwright::backend> cameras_;  // while initialised
  Devices devices_;
  std::map<std::string, uint32_t> known_ids_;  // of every camera that was ever here, by path
  std::set<std::string> unusable_;             // attached, but its object can't be made
  std::set<std::string> ejected_;              // out of service and still in use
  std::set<std::string> to_restart_;           // out of service until the next check has restarted it

  platform::Thread watcher_;
  std::mutex stop_mutex_;  // guards stopping_
  std::condition_variable stop_requested_;
  bool stopping_ = false;
};

}  // namespace vesk::uvc
