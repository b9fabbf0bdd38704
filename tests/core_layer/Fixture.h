/*
 * Gives the core layer tests a device layer held in memory, cameras without hardware, and helpers
 * that talk to a CoreLayer through its queues. The start method plugs devices in and starts a core
 * that builds its runners over one shared diary; later changes through TestDeviceLayer::set reach
 * it as listener calls. Requests go in with push, and next takes reports out until one fits.
 */
#pragma once

#include <gmock/gmock.h>

#include <map>
#include <mutex>
#include <set>

#include "Calibration/FlatCalibration.h"
#include "TrackingRunner/Fixture.h"
#include "core_layer/CoreLayer.h"

namespace vesk::test {

/// Devices that a test plugs in and out.
class TestDeviceLayer : public IDeviceLayer {
 public:
  using Devices = std::map<uint32_t, std::shared_ptr<CaptureDevice>>;

  /// Tells the listeners.
  void set(Devices devices) {
    {
      const std::lock_guard lock(mutex_);
      // The swap leaves the old devices in the parameter, so none is destroyed while the mutex is
      // held.
      devices_.swap(devices);
    }
    // Called after the lock is released, because a listener may ask for the devices, and that
    // takes the same mutex.
    OnDeviceChange();
  }

  std::vector<uint32_t> GetDeviceIds() const override {
    std::vector<uint32_t> ids;
    for (const auto& [id, device] : GetDevices()) ids.push_back(id);
    return ids;
  }
  // Indexes a temporary copy: an unknown id gives null and adds nothing to devices_.
  std::shared_ptr<CaptureDevice> GetDevice(uint32_t id) const override { return GetDevices()[id]; }
  Devices GetDevices() const override {
    const std::lock_guard lock(mutex_);
    return devices_;
  }
  uint32_t NextDeviceId() override { return next_id_++; }
  void AddListener(DeviceUpdateListener* listener) override {
    const std::lock_guard lock(listener_mutex_);
    listeners_.insert(listener);
  }
  void RemoveListener(DeviceUpdateListener* listener) override {
    const std::lock_guard lock(listener_mutex_);
    listeners_.erase(listener);
  }
  bool RebootDevice(uint32_t id) override {
    last_reboot = id;
    return id != 0;
  }
  void OnDeviceChange() override {
    // Held during the calls, so RemoveListener returns only when no notification is running. A
    // listener must not add or remove listeners from within DevicesUpdated, as it would wait for
    // itself.
    const std::lock_guard lock(listener_mutex_);
    for (DeviceUpdateListener* listener : listeners_) listener->DevicesUpdated();
  }

  // The id last passed to RebootDevice, 0 until then.
  std::atomic<uint32_t> last_reboot = 0;

 private:
  mutable std::mutex mutex_;
  Devices devices_;
  std::mutex listener_mutex_;
  std::set<DeviceUpdateListener*> listeners_;
  // Starts well above the small ids that tests plug in, so the two don't collide.
  std::atomic<uint32_t> next_id_ = 100;
};

/// A camera with a calibration, without which nothing can be recorded.
class RecordableCamera : public DiaryCamera {
 public:
  using DiaryCamera::DiaryCamera;
  ImageResolution get_resolution() const override { return {8, 16}; }
  std::shared_ptr<Calibration> get_calibration() const override { return calibration_; }

 private:
  const std::shared_ptr<Calibration> calibration_ =
      std::make_shared<FlatCalibration>(std::vector<float>(71), "a \"flat\" one");
};

/// A core layer whose cameras and hand trackers keep a diary.
class CoreLayerTest : public testing::Test {
 protected:
  void start(TestDeviceLayer::Devices plugged) {
    // No core listens yet on the first start; it finds these devices by itself.
    devices.set(std::move(plugged));
    core = std::make_unique<CoreLayer>(config, devices, nullptr,
                                       [this](const Config& config, TrackingRunner::Listener& listener,
                                              uint32_t id, const std::shared_ptr<CaptureDevice>& device,
                                              CameraOrientation orientation, const MaskConfig& mask) {
                                         // Read at each attempt to build a runner, so a test can
                                         // break a device and later mend it.
                                         if (id == broken_device) throw std::runtime_error("broken");
                                         return std::make_unique<TrackingRunner>(
                                             config, listener, id, device, orientation, mask,
                                             std::make_shared<DiaryResources>(diary));
                                       });
    core->Start();
  }

  std::shared_ptr<DiaryCamera> camera() { return std::make_shared<DiaryCamera>(diary); }

  template <typename Request, typename... Args>
  void push(Args&&... args) {
    core->PushInputEvent(std::make_shared<Request>(std::forward<Args>(args)...));
  }

  /// The next report of that kind that fits; all before it are dropped. Empty when none comes.
  template <typename Report>
  std::shared_ptr<const Report> next(const std::function<bool(const Report&)>& fits = {}) {
    // The limit covers the whole search, however many unfitting reports arrive. Each pop waits at
    // most 50 ms, and a null from it fails the cast just as another kind of report does.
    const auto limit = std::chrono::steady_clock::now() + 10s;
    while (std::chrono::steady_clock::now() < limit) {
      const auto report = std::dynamic_pointer_cast<const Report>(core->PopOutputEvent(50ms));
      if (report && (!fits || fits(*report))) return report;
    }
    return nullptr;
  }
  /// The ids in the next list of devices.
  std::vector<uint32_t> nextDevices() {
    std::vector<uint32_t> ids;
    const auto list = next<CoreDeviceList>();
    // Fails the test when no list comes, since the empty result would otherwise look like a list
    // without devices.
    EXPECT_TRUE(list);
    if (list)
      for (const DeviceInfo& device : list->devices) ids.push_back(device.device_id);
    return ids;
  }
  // Drops all reports before the first hands of that device, including lists, so a list that
  // matters must be read first.
  bool sendsHands(uint32_t id) {
    return next<CoreTrackingEvent>([&](const auto& event) { return event.tracking_event.device_id == id; }) !=
           nullptr;
  }

  const TemporaryFolder folder;
  Config config{folder / "settings.json"};
  Diary diary;
  TestDeviceLayer devices;
  std::atomic<uint32_t> broken_device = 0;
  // Declared last and so destroyed first, while the config, diary and devices that it was given
  // still exist.
  std::unique_ptr<CoreLayer> core;
};

}  // namespace vesk::test
