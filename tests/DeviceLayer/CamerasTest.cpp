/*
 * Runs a whole device layer against simulated cameras that come, go, restart, fail and get new
 * firmware. The fixture listens to the layer: each DevicesUpdated call wakes comes(), which asks
 * the test's condition again. Cameras come from a settings file or from a simulation backend that
 * the test installs before it starts the layer, and interceptors on a camera watch, alter or
 * refuse single accesses. Long pauses are replaced by a counter and a hook, so that a test can act
 * in the middle of an update without waiting.
 */
#include <gmock/gmock.h>
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <future>
#include <iterator>
#include <set>

#include "Calibration/Calibration.h"
#include "Capture/camwright/Simulation.h"
#include "Capture/camwright/VideoCapture.h"
#include "Capture/uvc/Pause.h"
#include "DeviceLayer/DeviceLayer.h"
#include "Firmware/LoadFirmware.h"
#include "Streaming/BroadcastServerHost.h"
#include "resource_manager/ResourceManager.h"
#include "support/UserFolder.h"

namespace vesk {
namespace {

using camwright::simulation::Access;
using camwright::simulation::Model;
using camwright::simulation::Settings;
using testing::Each;

std::atomic<int64_t> paused_ms = 0;
// Runs on the thread that pauses, in place of each pause of a second or more. Shorter pauses are
// really slept.
std::function<void()> during_pause = [] {};

/// The device layer of a service with simulated cameras, and a listener that waits for what a test expects.
class CamerasTest : public testing::Test, public DeviceUpdateListener {
 protected:
  CamerasTest() {
    setenv("OSTREL_QDAT_DIR", VESK_BUNDLES, 1);
    std::ofstream(rig_file) << camwright::simulation::RigCalibration();
    paused_ms = 0;
    uvc::ReplacePause([](std::chrono::milliseconds duration) {
      if (duration < std::chrono::seconds(1)) return std::this_thread::sleep_for(duration);
      paused_ms += duration.count();
      during_pause();
    });
  }
  ~CamerasTest() override { std::filesystem::remove(rig_file); }

  // Members are destroyed in reverse order, so updated and mutex would go before the layer that
  // still calls DevicesUpdated. The backend is taken away only after the layer that uses it.
  void TearDown() override {
    layer.reset();  // while there still is a listener
    camwright::simulation::install(nullptr);
  }

  void start() {
    layer = std::make_unique<DeviceLayer>();
    layer->AddListener(this);
    DevicesUpdated();  // the first time may have passed
  }

  void DevicesUpdated() override {
    const std::lock_guard lock(mutex);
    ++updates;
    updated.notify_all();
  }

  /// Asks after every change, for 20 seconds at most.
  template <typename Condition>
  bool comes(Condition condition) {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    // seen starts at 0 while start() has already raised updates to at least 1, so the first
    // question is asked at once. A change that arrives while the condition runs makes updates
    // differ from seen again and is not missed.
    for (int seen = 0;;) {
      std::unique_lock lock(mutex);
      if (!updated.wait_until(lock, limit, [&] { return updates != seen; })) return false;
      seen = updates;
      // The condition asks the layer; with mutex still held, a thread of the layer that calls
      // DevicesUpdated would be stuck.
      lock.unlock();
      if (condition()) return true;
    }
  }

  /// Serial numbers and ids of the usable devices.
  std::map<std::string, uint32_t> ids() const {
    std::map<std::string, uint32_t> ids;
    for (const auto& [id, device] : layer->GetDevices()) ids[device->get_serial_number()] = id;
    return ids;
  }
  std::shared_ptr<CaptureDevice> device(const Settings& settings) const {
    // For a serial number that is not there the map yields id 0, and the tests count on getting no
    // device for it.
    return layer->GetDevice(ids()[settings.serial]);
  }

  const test::UserFolder folder;
  /// The rig looks for its calibration beside the program.
  const std::string rig_serial = "T" + std::to_string(getpid()) + "-1";
  // With process id 123 the serial number begins with T123 and the file name ends in T123.json, so
  // test processes that run side by side keep apart.
  const std::string rig_file =
      ResourceManager::ExecutableDirectory() + "/dravik-fdg-cal-T" + std::to_string(getpid()) + ".json";

  std::unique_ptr<DeviceLayer> layer;
  std::mutex mutex;  // guards updates
  std::condition_variable updated;
  int updates = 0;
};

// Each attach() writes the settings file anew, and the layer has to follow without being told: six
// cameras, then four, then six again.
TEST_F(CamerasTest, ComeAndGoUnderTheSameIds) {
  const auto attach = [&, file = folder / "cameras.json"](const std::string& more) {
    std::ofstream(file) << R"({"cameras": [{"model": "TQ880"}, {"model": "6Wz"}, {"model": "mVista"},
                                {"model": "Dravik Rig 2", "serial": ")"
                        << rig_serial << "\"}" << more << "]}";
    setenv("VESK_SIMULATED_CAMERAS", file.c_str(), 1);
  };
  attach(R"(, {"model": "KVN"}, {"model": "Vesk Sensor 2"})");
  std::ofstream(folder / "default_device.json") << "{ damaged";
  start();
  ASSERT_TRUE(comes([&] { return ids().size() == 6; }));
  const auto all = ids();
  for (const auto& [id, device] : layer->GetDevices()) {
    SCOPED_TRACE(device->get_device_type());
    EXPECT_TRUE(device->read());
    EXPECT_TRUE(device->set_exposure(200'000, false));
    EXPECT_NE(device->get_exposure(), 0u);
    EXPECT_NE(device->get_calibration(), nullptr);
  }

  attach("");
  const std::string restarting = Settings::of(Model::Tq880).serial;
  {
    const auto held = layer->GetDevice(all.at(restarting));
    // held keeps the device in use while it is told to restart. The second call finds the restart
    // under way and still succeeds.
    EXPECT_TRUE(layer->RebootDevice(all.at(restarting)));
    EXPECT_TRUE(layer->RebootDevice(all.at(restarting))) << "is on its way";
  }
  // Four cameras are still listed, and the one that restarts is missing from them.
  ASSERT_TRUE(comes([&] { return ids().size() == 3; }));
  EXPECT_EQ(ids().count(restarting), 0u);
  attach(R"(, {"model": "KVN"}, {"model": "Vesk Sensor 2"})");
  ASSERT_TRUE(comes([&] { return ids().size() == 6; }));
  EXPECT_EQ(ids(), all);
  for (const auto& [id, device] : layer->GetDevices())
    EXPECT_TRUE(device->read()) << device->get_device_type();
}

bool IsRestart(const Access& access) {
  return access.target == Access::OvtUnit && access.data[0] == 0x02 && access.data[5] == 0xDA;
}

TEST_F(CamerasTest, GetNewFirmwareWhenTheirsIsTooOld) {
  const auto cameras = std::make_shared<camwright::simulation::Backend>();
  camwright::simulation::install(cameras);
  const auto plug = [&](Model model, const std::string& serial, const std::string& firmware) {
    Settings settings = Settings::of(model, serial);
    settings.firmware = firmware;
    return cameras->plug(settings);
  };
  const auto flaky = plug(Model::Tq880, "flaky", "3.8.5");
  const auto old = plug(Model::Vesk2, "old", "3.8.6");
  const auto broken = plug(Model::Vesk2, "broken", "3.8.6");
  const auto current = plug(Model::Vesk2, "current", "3.8.7");
  const auto first_model = plug(Model::Kvn, "first model", "1.6.0");

  std::atomic<int> erased = 0, refused = 0;
  // After the first and the second erase one bit is read back flipped, so the image must be
  // written again. The third attempt goes through, which makes three erases in all.
  flaky->intercept([&](Access& access) {
    if (access.target != Access::OvtUnit) return true;
    if (access.write && access.data[0] == 0x09 && access.data[1] == 0x80) ++erased;
    if (!access.write && (erased == 1 || erased == 2)) access.data[8] ^= 1;  // read back wrongly
    return true;
  });
  // Each erase is refused, so this update cannot get anywhere; refused counts how often it was
  // tried.
  broken->intercept([&](Access& access) {
    const bool erase = access.target == Access::OvtUnit && access.write && access.data[1] == 0x80;
    refused += erase;
    return !erase;
  });

  const BroadcastServerHost host;  // somebody may read that cameras must stay plugged in
  std::promise<void> started;
  // The layer may pause before start() has stored the pointer that ids() uses, so the promise
  // holds the hook back until start() has returned. A shared future can be waited for at every
  // pause, and it can be copied, as std::function needs.
  during_pause = [&, wait = started.get_future().share()] {
    wait.wait();
    EXPECT_EQ(ids().count("current"), 1u) << "nobody else waits for an update";
  };
  start();
  started.set_value();
  ASSERT_TRUE(comes([&] { return ids().size() == 4; }));
  EXPECT_EQ(ids().count("broken"), 0u);
  EXPECT_EQ(paused_ms, 4 * 10'000 + 2 * 5'000);

  for (const auto& [camera, bundle] : {std::pair(flaky, "TQ880_v3.8.6"), std::pair(old, "vesk2_v3.8.7")}) {
    std::vector<uint8_t> image;
    ASSERT_TRUE(firmware::load_qdat(VESK_BUNDLES "/firmware/" + std::string(bundle) + ".qdat", image, {}));
    auto flash = camera->flash();
    EXPECT_TRUE(std::equal(image.begin(), image.end(), flash.begin())) << bundle;
    const auto journal = camera->take_journal();
    EXPECT_EQ(std::count_if(journal.begin(), journal.end(), IsRestart), 1) << bundle;
  }
  EXPECT_EQ(flaky->firmware(), "3.8.6");
  EXPECT_EQ(old->firmware(), "3.8.7");
  EXPECT_EQ(first_model->firmware(), "1.7.0");
  EXPECT_EQ(erased, 3);
  // Flash that nothing was written to is still all 0xFF, so the camera with current firmware was
  // left alone.
  EXPECT_THAT(current->flash(), Each(0xFF));

  // Another look at the cameras must not start a second update of the one that refused the first.
  layer->NotifyDeviceHasChanged();
  EXPECT_EQ(refused, 1);
}

TEST_F(CamerasTest, AreUpdatedOnceEvenIfTheyStillReportTheirOldFirmware) {
  const auto cameras = std::make_shared<camwright::simulation::Backend>();
  camwright::simulation::install(cameras);
  Settings settings = Settings::of(Model::Vesk2);
  settings.firmware = "3.8.6";
  std::atomic<int> erased = 0, looks = 0;
  // Whatever was installed, the camera reports 3.8.6, as the number 0x386 in a double. Judged by
  // that alone, it would be due for an update at every look.
  cameras->plug(settings)->intercept([&](Access& access) {
    erased +=
        access.target == Access::OvtUnit && access.write && access.data[0] == 9 && access.data[1] == 0x80;
    if (access.target != Access::Block || access.write ||
        access.number != camwright::CAP_PROP_FIRMWARE_VERSION)
      return true;
    const double old = 0x386;
    std::memcpy(access.data.data(), &old, sizeof old);
    ++looks;
    return true;
  });
  start();
  ASSERT_TRUE(comes([&] { return erased == 1 && looks >= 2; }));
  const int before = looks;
  layer->NotifyDeviceHasChanged();
  ASSERT_TRUE(comes([&] { return looks > before; }));
  EXPECT_EQ(erased, 1);
}

TEST_F(CamerasTest, AreNotUpdatedOnceTheyAreOutOfService) {
  const auto cameras = std::make_shared<camwright::simulation::Backend>();
  camwright::simulation::install(cameras);
  const BroadcastServerHost host;
  start();
  Settings settings = Settings::of(Model::Vesk2);
  settings.firmware = "3.8.6";
  const auto camera = cameras->plug(settings);
  // The hook runs in a pause before anything is written and puts the camera, the first of this
  // layer and so id 1, out of service. The update has to notice that afterwards: this pause of
  // 1,000 ms stays the only long one.
  during_pause = [&] { layer->RebootDevice(1); };
  layer->NotifyDeviceHasChanged();
  EXPECT_EQ(paused_ms, 1'000) << "nobody needs to be told to leave it alone";
  EXPECT_THAT(camera->flash(), Each(0xFF));
}

TEST_F(CamerasTest, ComeBackEvenIfTheyLeftDuringTheUpdateOfAnother) {
  const auto cameras = std::make_shared<camwright::simulation::Backend>();
  camwright::simulation::install(cameras);
  const BroadcastServerHost host;
  start();
  // The second gives way to an old one, so that the others stand before and behind it.
  const Settings all[] = {Settings::of(Model::Tq880), Settings::of(Model::Vesk2), Settings::of(Model::SixWz)};
  std::vector<std::shared_ptr<camwright::simulation::Camera>> plugged;
  std::vector<std::shared_ptr<CaptureDevice>> left;
  // Plugged in one at a time, so that the layer meets them in this order. left keeps the old
  // devices alive; otherwise a new one could get the same address, and the comparison at the end
  // would take it for the old.
  for (const Settings& settings : all) {
    plugged.push_back(cameras->plug(settings));
    layer->NotifyDeviceHasChanged();
    left.push_back(device(settings));
    ASSERT_TRUE(left.back());
  }

  during_pause = [&, has_happened = false]() mutable {
    if (std::exchange(has_happened, true)) return;
    for (int i : {0, 2}) {
      plugged[i]->unplug();
      plugged[i]->plug();
    }
    // Waits until three cameras are listed again, so that a look at the list after the pause finds
    // none missing although two have been replaced.
    std::vector<camwright::device_info> attached;
    while (attached.size() < 3) cameras->enumerate(attached);
  };
  plugged[1]->unplug();
  Settings old = all[1];
  old.firmware = "3.8.6";
  cameras->plug(old);
  for (int i : {0, 2}) {
    EXPECT_TRUE(comes([&] { return device(all[i]) && device(all[i]) != left[i]; })) << i;
    EXPECT_TRUE(device(all[i])->read());
  }
}

/// The settings that a camera was given, by the way and number of each.
std::multiset<std::pair<int, int>> Given(camwright::simulation::Camera& camera) {
  // Accesses may repeat, and a multiset keeps their number, so one that is missing among equal
  // ones still shows.
  std::multiset<std::pair<int, int>> settings;
  for (const Access& access : camera.take_journal()) settings.emplace(access.target, access.number);
  return settings;
}

TEST_F(CamerasTest, AreReadyOrClosedWhateverStepOfOpeningFails) {
  const auto cameras = std::make_shared<camwright::simulation::Backend>();
  camwright::simulation::install(cameras);
  const Settings neighbour = Settings::of(Model::Tq880, "neighbour");
  cameras->plug(neighbour);
  start();
  ASSERT_TRUE(comes([&] { return device(neighbour) != nullptr; }));
  const auto other = device(neighbour);

  for (Model model : {Model::Kvn, Model::Tq880, Model::Vesk2, Model::DravikRig2}) {
    std::multiset<std::pair<int, int>> all;
    // Round 0 refuses nothing, as step is at least 1 when compared, and stores the number of
    // accesses in steps. Each later round refuses one of them: with 12 steps, rounds 1 to 12
    // follow.
    for (int failing = 0, steps = 0; failing <= steps; ++failing) {
      const std::string name = model == Model::DravikRig2 ? rig_serial : std::to_string(int(model));
      const Settings settings = Settings::of(model, name + "-" + std::to_string(failing));
      SCOPED_TRACE(settings.path);
      const auto camera = cameras->plug(settings);
      std::atomic<int> step = 0, attempts = 0;
      camera->intercept([&](Access& access) {
        attempts += access.target == Access::Open;
        return ++step != failing;
      });
      // The second look gives a camera whose opening failed at the first another chance.
      layer->NotifyDeviceHasChanged();
      layer->NotifyDeviceHasChanged();
      // The interceptor refers to step and attempts, which end with this round, and it would go on
      // counting during the read below.
      camera->intercept({});

      const auto given = Given(*camera);
      if (failing == 0) {
        all = given;
        steps = step;
      }
      std::vector<std::pair<int, int>> missing;
      std::set_difference(all.begin(), all.end(), given.begin(), given.end(), std::back_inserter(missing));
      // A camera that opened at the first attempt may lack the one setting that was refused. After
      // a further attempt nothing may be missing, since a round refuses just one access.
      EXPECT_LE(missing.size(), attempts == 1 ? 1u : 0u);  // it may do without what was refused
      EXPECT_TRUE(device(settings) && device(settings)->read());
      EXPECT_TRUE(device(neighbour) == other && other->is_open());
      camera->unplug();
    }
    // Guards against a journal that records next to nothing, with which the comparisons above
    // would pass in vain.
    EXPECT_GT(all.size(), 5u);
  }
}

TEST_F(CamerasTest, CanBeUnpluggedWhileEverybodyUsesThem) {
  const auto cameras = std::make_shared<camwright::simulation::Backend>();
  camwright::simulation::install(cameras);
  std::vector<std::shared_ptr<camwright::simulation::Camera>> plugged;
  for (Model model : {Model::Kvn, Model::Tq880, Model::Vesk2})
    plugged.push_back(cameras->plug(Settings::of(model)));
  plugged.push_back(cameras->plug(Settings::of(Model::DravikRig2, rig_serial)));
  start();
  ASSERT_TRUE(comes([&] { return ids().size() == plugged.size(); }));

  std::vector<std::thread> users;
  for (const auto& [id, device] : layer->GetDevices()) {
    // Each thread owns a share of its device, so the layer may drop it meanwhile. The capture
    // names it anew because C++17 lambdas cannot capture a structured binding directly.
    users.emplace_back([device = device] {
      while (device->is_open()) {
        if (device->read()) device->get_calibration()->get_baseline();
        device->get_device_transform();
      }
    });
    users.emplace_back([device = device] {
      for (int turn = 0; device->is_open(); ++turn) {
        device->set_exposure(100'000 + turn % 2 * 50'000, false);
        device->adjust_brightness(turn % 2 ? 0.1f : -0.1f);
        device->set_fps(turn % 2 ? 30 : 60);
        device->set_camera_orientation(turn % 2 ? CameraOrientation::FixedInverted
                                                : CameraOrientation::FixedNormal);
        device->get_imu_sample();
        if (turn % 16 == 0) device->set_device_transform(Eigen::Matrix4f::Identity());
      }
    });
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  // Unplugging is what ends the users: their loops run until is_open() turns false, so a device
  // that stayed open would hang the joins.
  for (const auto& camera : plugged) camera->unplug();
  for (auto& user : users) user.join();
  EXPECT_TRUE(comes([&] { return ids().empty(); }));
}

}  // namespace
}  // namespace vesk
