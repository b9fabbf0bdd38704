/*
 * Checks the reboot request and the requests that add and remove playback devices. The playback
 * fixture writes small recordings into a user folder and forwards each change of the playback
 * manager to the test device layer, from which the core and the client layer learn of the devices.
 * A request therefore runs from the handler through the manager and its callback to the core
 * before its answer is compared.
 */
#include <fstream>
#include <optional>

#include "HandlersTest.h"
#include "client_layer/ClientLayer.h"
#include "handlers/DeviceMessageHandlers.h"
#include "recording/BinRecordingFormat.h"
#include "recording/Mp4RecordingFormat.h"
#include "recording/TestRecording.h"
#include "support/UserFolder.h"

namespace vesk::test {
namespace {

TEST_F(CoreLayerTest, RestartsCameras) {
  start({});
  DeviceMessageHandler handler(*core);
  // A missing device_id counts as 0, which is refused. The text "5" is turned into the number 5,
  // and that number has to reach the device layer.
  expectAnswers(handler, {{R"({"type":"RebootDevice","payload":{}})",
                           R"({"error":"No active device at ID: 0","payload":{},"status":1,)"
                           R"("type":"RebootDevice"})"},
                          {R"({"type":"RebootDevice","payload":{"device_id":"5"}})",
                           R"({"payload":{"device_id":5},"status":0,"type":"RebootDevice"})"}});
  EXPECT_EQ(devices.last_reboot, 5u);
}

/// Playback devices take the same road as in the service.
class PlaybackHandlerTest : public CoreLayerTest {
 protected:
  PlaybackHandlerTest() {
    // The .bin2 and the .mp4 file are written in the same format and can be added by name alone.
    // The .bin file needs a calibration file and a camera type in the request, hence a.json beside
    // it.
    for (const char* name : {"a.bin2", "a.mp4"}) WriteRecording<qm::Mp4RecordingFormat>(user / name, 2);
    WriteRecording<qm::BinRecordingFormat>(user / "a.bin", 2);
    std::ofstream(user / "a.json") << MakeHeader().calibration;
    playbacks->initialise();
    // Hands over the complete set on each change, not just the difference, so a removed device
    // disappears by being absent. Devices are opened before the core gets to see them. The
    // callback has to be in place before the first device is added.
    playbacks->device_change_callback = [this] {
      TestDeviceLayer::Devices present;
      for (const uint32_t id : playbacks->get_device_ids()) {
        present[id] = playbacks->get_device(id);
        present[id]->open();
      }
      devices.set(present);
    };
    start({});
    // The client layer needs the core that start creates, and the handler needs both. That is why
    // these two are optionals filled here in this order; they are destroyed in the opposite order,
    // before the playbacks and the folder.
    clients.emplace(*core, config);
    clients->start();
    handler.emplace(playbacks, *core, *clients);
  }

  const UserFolder user;
  const std::shared_ptr<fake::DeviceManager> playbacks = std::make_shared<fake::DeviceManager>(nullptr);
  std::optional<ClientLayer> clients;
  std::optional<FakeDeviceMessageHandler> handler;
};

TEST_F(PlaybackHandlerTest, AddsAndRemovesDevices) {
  // The answer shows the request as it was understood: "60" has become the number 60.000000, "HMD"
  // has become "Hmd", and options that were not sent are filled with their defaults.
  const std::string added = ask(*handler, R"({"type":"AddFakeDevice","payload":{
      "video":"a.bin","calibration":"a.json","camera_type":"KVN","fps":"60","temperatures":[20],
      "default_tracking_mode":"HMD"}})");
  EXPECT_EQ(added, R"({"payload":{"calibration":"a.json","camera":"KVN","characteristics":"",)"
                   R"("default_tracking_mode":"Hmd","device_id":1,"device_transform_configurable":false,)"
                   R"("fast_playback":true,"fps":60.000000,"imu":"","imu_calibration":"","load_imu":false,)"
                   R"("load_video":true,"location":"user","looping":true,"serial_override":"",)"
                   R"("temperatures":[20],"video":"a.bin"},"status":0,"type":"AddFakeDevice"})");
  for (const char* request : {R"({"type":"AddFakeDevice","payload":{"video":"a.bin2"}})",
                              R"({"type":"AddFakeDevice","payload":{"video":"a.mp4"}})"})
    EXPECT_EQ(ask(*handler, request).substr(0, 10), R"({"payload")");
  EXPECT_EQ(playbacks->get_device_ids(), (std::vector<uint32_t>{1, 2, 3}));

  const std::string missing = "!Unable to add fake device at: " + (user / "b.bin").string();
  // None of the failed additions may leave a device behind, which the ids after the list confirm.
  // "User" is refused although "user" is the default location. Removing the unknown id 9 succeeds,
  // but a video name that doesn't belong to device 1 protects it from removal.
  expectAnswers(*handler,
                {{R"({"type":"AddFakeDevice","payload":{"video":"b.bin"}})", missing.c_str()},
                 {R"({"type":"AddFakeDevice","payload":{"video":"a.bin"}})",
                  "!Unable to construct characteristics from supplied arguments"},
                 {R"({"type":"AddFakeDevice","payload":{"video":"a.bin","camera_type":"mine"}})",
                  "!Unable to construct characteristics from: mine"},
                 {R"({"type":"AddFakeDevice","payload":{"location":"User"}})",
                  "!Unable to determine resource directory from: User"},
                 {R"({"type":"AddFakeDevice","payload":{"video":"a.bin2","default_tracking_mode":"up"}})",
                  "!Unable to construct tracking mode from: up"},
                 {R"({"type":"RemoveFakeDevice","payload":{}})", "!Missing device_id"},
                 {R"({"type":"RemoveFakeDevice","payload":{"device_id":"1","video":"a.bin2"}})",
                  "!Device 1 doesn't play a.bin2"},
                 {R"({"type":"RemoveFakeDevice","payload":{"device_id":"9","video":"a.bin"}})",
                  R"({"payload":{"device_id":"9","video":"a.bin"},"status":0,"type":"RemoveFakeDevice"})"},
                 {R"({"type":"RemoveFakeDevice","payload":{"device_id":"1"}})",
                  R"({"payload":{"device_id":"1"},"status":0,"type":"RemoveFakeDevice"})"}});
  EXPECT_EQ(playbacks->get_device_ids(), (std::vector<uint32_t>{2, 3}));
  // A null manager means that playback is switched off. The handler is made on the heap because
  // ask takes a reference that can't bind to a temporary.
  EXPECT_EQ(ask(*std::make_unique<FakeDeviceMessageHandler>(nullptr, *core, *clients),
                R"({"type":"AddFakeDevice"})"),
            "!Fake devices not enabled, playback is unavailable");
}

TEST_F(PlaybackHandlerTest, AnswersWhenTheDeviceCanBeUsedOrHasFailed) {
  // There is deliberately no waiting between the request and its use: once the answer is there,
  // both the core and the client layer must accept the new id. Repeating it makes a race more
  // likely to show.
  for (uint32_t id = 1; id <= 5; ++id) {
    ask(*handler, R"({"type":"AddFakeDevice","payload":{"video":"a.bin2"}})");
    EXPECT_TRUE(core->SetExposure(id, 1000, true));
    EXPECT_TRUE(clients->set_camera_orientation(id, CameraOrientation::FixedInverted));
  }
  // Five devices exist, so the next one gets id 6. Its failure must reach the client as an
  // exception, and the device must be gone again afterwards.
  broken_device = 6;
  EXPECT_EQ(ask(*handler, R"({"type":"AddFakeDevice","payload":{"video":"a.bin2"}})"),
            "!The recording can't be played: broken");
  EXPECT_EQ(playbacks->get_device_ids().size(), 5u);
}

}  // namespace
}  // namespace vesk::test
