/*
 * Tests the device layer with managers and devices made up for the purpose. A test fills a
 * Manager's public map by hand, the layer asks it for ids and devices, and each Device opens by
 * calling the function that the test gave it. So a test can make opening fail, or change the list
 * in the middle of it. Playback adds a recording for the layer's own manager of fake devices.
 */
#include <gmock/gmock.h>
#include <stdlib.h>

#include <future>
#include <stdexcept>

#include "../Capture/PlainCamera.h"
#include "../recording/TestRecording.h"
#include "DeviceLayer/DeviceLayer.h"
#include "recording/Mp4RecordingFormat.h"

namespace vesk {
namespace {

using testing::ElementsAre;
using testing::Key;

class Device : public PlainCamera {
 public:
  explicit Device(std::function<bool()> opening) : opening_(std::move(opening)) {}

  // If opening_ throws, open_ keeps its old value, so a device that was closed stays closed.
  bool open() override { return open_ = opening_(); }
  void close() override { open_ = false; }
  bool is_open() const override { return open_; }

 private:
  const std::function<bool()> opening_;
  bool open_ = false;
};

class Manager : public CaptureDeviceManager {
 public:
  bool initialise() override { return true; }
  void shutdown() override {}
  bool is_initialised() const override { return true; }
  std::vector<uint32_t> get_device_ids() override {
    std::vector<uint32_t> ids;
    for (const auto& [id, device] : devices) ids.push_back(id);
    return ids;
  }
  std::shared_ptr<CaptureDevice> get_device(uint32_t id) override {
    return devices.count(id) ? devices.at(id) : nullptr;
  }
  void remove_device(uint32_t id) override { devices.erase(id); }

  std::map<uint32_t, std::shared_ptr<CaptureDevice>> devices;
};

/// A folder with a recording.
class Playback : public test::RecordingTest {
 protected:
  Playback() { test::WriteRecording<qm::Mp4RecordingFormat>(folder / "a.bin2", 2); }
};

TEST(DeviceLayer, NeedsAManagerThatWorks) {
  unsetenv("VESK_SIMULATED_CAMERAS");
  EXPECT_THROW(DeviceLayer({}, true, false), std::runtime_error);
  EXPECT_EQ(DeviceLayer({std::make_shared<Manager>()}, true, false).getFakeDeviceManager(), nullptr);
  EXPECT_NE(DeviceLayer().getFakeDeviceManager(), nullptr);
  // What counts is that the variable is set: even "0" turns fake capture off, and no manager is
  // left.
  setenv("VESK_NO_FAKE_CAPTURE", "0", 1);
  EXPECT_THROW(DeviceLayer(), std::runtime_error);
  unsetenv("VESK_NO_FAKE_CAPTURE");
}

TEST(DeviceLayer, OneDeviceThatFailsStopsNoOther) {
  const auto manager = std::make_shared<Manager>();
  manager->devices[1] = std::make_shared<Device>([]() -> bool { throw std::runtime_error("broken"); });
  manager->devices[2] = std::make_shared<Device>([] { return false; });
  manager->devices[3] = std::make_shared<Device>([] { return true; });

  struct : DeviceUpdateListener {
    void DevicesUpdated() override { ++updates; }
    int updates = 0;
  } listener;
  DeviceLayer layer({manager}, false, false);
  layer.NotifyDeviceHasChanged();
  layer.AddListener(&listener);
  layer.AddListener(&listener);
  // The listener is registered for this notification, but neither for the one before nor for the
  // one after. It was added twice and counts two updates, and one RemoveListener is enough to
  // silence it.
  layer.NotifyDeviceHasChanged();
  layer.RemoveListener(&listener);
  layer.NotifyDeviceHasChanged();
  EXPECT_EQ(listener.updates, 2);

  // The ids include devices that could not be opened; GetDevices has just the one that could.
  EXPECT_THAT(layer.GetDeviceIds(), ElementsAre(1, 2, 3));
  EXPECT_THAT(layer.GetDevices(), ElementsAre(Key(3)));
  EXPECT_EQ(layer.GetDevice(1), nullptr);
  EXPECT_FALSE(layer.RebootDevice(3));
}

TEST(DeviceLayer, FindsADeviceAgainThatWasTakenOutWhileItOpenedAnother) {
  const auto manager = std::make_shared<Manager>();
  const auto second = std::make_shared<Device>([] { return true; });
  std::promise<void> taken_out;
  // Opening the first device takes the second out of the manager while the layer is still busy
  // with the list. It may open once only, as a second set_value would throw.
  manager->devices[1] = std::make_shared<Device>([&] {
    manager->devices.erase(2);
    taken_out.set_value();
    return true;
  });
  manager->devices[2] = second;
  DeviceLayer layer({manager}, false, false);
  taken_out.get_future().wait();
  EXPECT_THAT(layer.GetDevices(), ElementsAre(Key(1)));

  manager->devices[2] = second;  // before anybody has looked
  layer.NotifyDeviceHasChanged();
  EXPECT_THAT(layer.GetDevices(), ElementsAre(Key(1), Key(2)));
}

TEST(DeviceLayer, ItsDevicesAndManagersMayOutliveIt) {
  const auto manager = std::make_shared<Manager>();
  const auto device = std::make_shared<Device>([] { return true; });
  manager->devices[1] = device;
  std::make_unique<DeviceLayer>(std::vector<std::shared_ptr<CaptureDeviceManager>>{manager}, false, false)
      .reset();
  // The manager may report a change after the layer has gone, and the call must not reach into it.
  manager->device_change_callback();
}

TEST_F(Playback, ComesAndGoesOnRequest) {
  DeviceLayer layer({}, false, true);
  const auto manager = layer.getFakeDeviceManager();
  FakeDeviceSettings settings;
  settings.video = "missing.bin2";
  EXPECT_THROW(manager->create_capture_device(settings), fake::DeviceException);
  settings.video = "a.bin2";
  EXPECT_EQ(manager->create_capture_device(settings), 2u);
  EXPECT_EQ(manager->create_capture_device(settings), 3u);
  manager->remove_device(2);

  layer.NotifyDeviceHasChanged();
  EXPECT_THAT(layer.GetDevices(), ElementsAre(Key(3)));
  EXPECT_TRUE(layer.GetDevice(3)->read());
  EXPECT_FALSE(layer.RebootDevice(3));
  // Ids are not used again: 2 was removed, yet 4 comes after 3.
  EXPECT_EQ(layer.NextDeviceId(), 4u);
}

}  // namespace
}  // namespace vesk
