/*
 * Drives a core layer over fake cameras and checks it in three ways: by the reports in its output
 * queue, by what direct calls return or throw, and by the diary that cameras and trackers write. A
 * test plugs devices in with start or devices.set, pushes requests, then reads with next,
 * nextDevices or sendsHands. These take from the same queue and drop whatever doesn't fit, so
 * expectations must stand in the order in which the reports are sent.
 */
#include <cmath>
#include <fstream>

#include "Fixture.h"
#include "core_layer/CoreLayer.h"
#include "recording/Recordings.h"
#include "support/ErrorOf.h"
#include "support/NoThreads.h"
#include "support/WaitUntil.h"

namespace vesk::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(CoreLayerTest, TracksDevicesAsTheyComeAndGo) {
  const auto second = camera();
  // Captures the pointer by reference: a copy would make the camera own itself, and the use count
  // checked at the end could never fall to 1.
  second->on_read = [&] { return second->open ? DiaryCamera::frame(false) : nullptr; };
  // The runner factory throws for this id, so device 2 is plugged in but missing from the first
  // list.
  broken_device = 2;
  start({{1, camera()}, {2, second}});
  EXPECT_THAT(nextDevices(), ElementsAre(1));
  push<StartTracking>(1);
  EXPECT_TRUE(sendsHands(1));

  // A new object under an old id is another device: clients see the old one leave.
  broken_device = 0;
  // Id 1 gets a new object, so an empty list comes before the one with both. Device 2 keeps its
  // object and appears now because its runner can be built.
  devices.set({{1, camera()}, {2, second}});
  EXPECT_THAT(nextDevices(), IsEmpty());
  EXPECT_THAT(nextDevices(), ElementsAre(1, 2));
  push<StartTracking>(2);
  EXPECT_TRUE(sendsHands(2));

  // When only its runner misses a camera, the device layer is to look for it.
  second->open = false;
  // The ids are the same as before, yet a further list has to arrive.
  EXPECT_THAT(nextDevices(), ElementsAre(1, 2));

  devices.set({});
  EXPECT_THAT(nextDevices(), IsEmpty());
  EXPECT_TRUE(waitUntil([&] { return second.use_count() == 1; }));  // so that it can be restarted
}

TEST_F(CoreLayerTest, WaitsForNoRunnerThatLeaves) {
  const auto slow = std::make_shared<RecordableCamera>(diary);
  std::promise<void> end;
  std::atomic<bool> is_stuck = false;
  // The shared future is copied into the callback and can be waited on by more than one read.
  // Until is_stuck is set, frames flow normally.
  slow->on_read = [&, ended = end.get_future().share()] {
    if (is_stuck) ended.wait();
    return DiaryCamera::frame(false);
  };
  start({{1, slow}, {2, camera()}});
  push<StartTracking>(1);
  ASSERT_TRUE(sendsHands(1));
  const auto file = folder / "slow.bin";
  core->StartRecording(1, {"bin", file.string()}, false);
  // The recording must be under way before the camera gets stuck, or the leaving runner would have
  // no file to finish.
  ASSERT_TRUE(waitUntil([&] { return exists(file); }));

  is_stuck = true;
  // Passes the same object for id 2, so that only device 1 leaves. A new camera here would make
  // both leave.
  devices.set({{2, devices.GetDevice(2)}});
  // The read of device 1 is still blocked here, so this list and the hands of device 2 show that
  // neither waits for the old runner.
  EXPECT_TRUE(next<CoreDeviceList>([](const auto& list) { return list.devices.size() == 1; }));
  push<StartTracking>(2);
  EXPECT_TRUE(sendsHands(2));

  end.set_value();
  // Only the local pointer is left once the old runner has let go, so the file size is read after
  // that.
  EXPECT_TRUE(waitUntil([&] { return slow.use_count() == 1; }));
  EXPECT_GT(std::filesystem::file_size(file), 0u);
  // Empties the queue without waiting. Reports of other kinds give a null status and pass.
  while (const auto report = core->PopOutputEvent(0ms)) {
    const auto status = std::dynamic_pointer_cast<const TrackingStatus>(report);
    EXPECT_TRUE(!status || status->device_id != 1) << "it has left";
  }
}

TEST_F(CoreLayerTest, TracksOnceThereAreThreads) {
  start({});
  EXPECT_THAT(nextDevices(), IsEmpty());
  no_threads = true;
  devices.set({{1, camera()}});
  EXPECT_THAT(nextDevices(), ElementsAre(1));
  // Pushed only once, while no_threads is set. Hands that arrive after the flag is cleared show
  // that the request was kept and the start tried again.
  push<StartTracking>(1);
  std::this_thread::sleep_for(100ms);
  no_threads = false;
  EXPECT_TRUE(sendsHands(1));

  no_threads = true;
  devices.set({});
  EXPECT_TRUE(next<CoreDeviceList>([](const auto& list) { return list.devices.empty(); }));
  // The flag isn't part of the fixture and would outlast this test.
  no_threads = false;
}

TEST_F(CoreLayerTest, PassesOnWhatClientsWant) {
  start({{1, camera()}});
  push<StartTracking>(1);
  ASSERT_TRUE(sendsHands(1));

  auto wish = std::make_shared<ConfigureTracking>(1);
  wish->camera_orientation = CameraOrientation::FixedInverted;
  wish->image_mask = MaskConfig();
  wish->image_mask->grey_level = 9;
  wish->auto_exposure_enabled = true;
  wish->frame_rate = 60;
  wish->isp_enabled = true;
  wish->model_evaluation_paused = true;
  // Checked through the status below, whereas the six settings before it are looked up in the
  // diary.
  wish->images_on = false;
  core->PushInputEvent(wish);
  for (const char* line :
       {"orientation fixed-inverted", "mask 9", "auto exposure true", "fps 60", "isp true", "paused true"})
    EXPECT_TRUE(diary.has(line)) << line;
  // Statuses from before the change may still be queued, so the new grey level picks out the right
  // one.
  const auto status = next<TrackingStatus>([](const auto& it) { return it.image_mask.grey_level == 9; });
  ASSERT_TRUE(status);
  EXPECT_TRUE(status->tracking);
  EXPECT_FALSE(status->images_on);

  push<AggregateHintsUpdate>(1, std::vector<std::string>{"fast"});
  EXPECT_TRUE(diary.has("attributes 60"));  // the model is chosen anew
  EXPECT_THAT(core->GetRequestedHints(1), ElementsAre("fast"));
  EXPECT_TRUE(core->IsValidFramerate(1, 90));
  EXPECT_FALSE(core->IsValidFramerate(1, 1000));
  // 90 is valid for device 1, so it is the unknown id that makes this false.
  EXPECT_FALSE(core->IsValidFramerate(2, 90));

  // A gain beyond the range of int is cut to its maximum: 1e30 arrives as 2147483647. NaN can't be
  // cut to a limit and is refused.
  EXPECT_TRUE(core->SetGain(1, 1e30));
  EXPECT_TRUE(diary.has("gain 2147483647"));
  EXPECT_FALSE(core->SetGain(1, std::nan("")));

  // Clears the diary first, so that an entry from an earlier turn can't satisfy the count. The
  // request is only queued here; the direct call after each turn must not overtake it, which is
  // why the diary is checked as soon as that call returns.
  const auto turn = [&](CameraOrientation orientation) {
    diary.clear();
    wish = std::make_shared<ConfigureTracking>(1);
    wish->camera_orientation = orientation;
    core->PushInputEvent(wish);
  };
  turn(CameraOrientation::FixedNormal);
  EXPECT_TRUE(core->SetDeviceTransform(1, Eigen::Matrix4f::Identity(), CoordinateFrame::CamZero));
  EXPECT_GE(diary.countOf("orientation fixed-normal"), 1) << "before the device was placed";
  turn(CameraOrientation::FixedInverted);
  EXPECT_TRUE(core->SetModel(1, "own"));
  EXPECT_GE(diary.countOf("orientation fixed-inverted"), 1) << "before the model was chosen";

  push<StopTracking>(1);
  EXPECT_TRUE(next<TrackingStatus>([](const auto& status) { return !status.tracking; }));
}

TEST_F(CoreLayerTest, KnowsNoOtherDevices) {
  start({{1, camera()}});
  // Waits for the first list, so that device 1 is known before the direct calls ask about it.
  nextDevices();
  EXPECT_TRUE(core->HasDevice(1));
  EXPECT_EQ(core->GetDefaultDeviceId(), 1u);

  EXPECT_FALSE(core->HasDevice(7));
  EXPECT_FALSE(core->GetGain(7));
  EXPECT_FALSE(core->SetGain(7, 1));
  EXPECT_FALSE(core->GetCalibration(7));
  EXPECT_THAT(core->GetActiveModels(7), IsEmpty());
  // The calls above answer an unknown id with false or an empty result; these four throw, each
  // with its own message.
  EXPECT_EQ(errorOf([&] { core->SetImmersed(7, true); }), "Device ID is invalid");
  EXPECT_EQ(errorOf([&] { core->IsRecording(7); }), "Could not find tracking runner with id: 7");
  EXPECT_EQ(errorOf([&] { core->SetModel(7, ""); }), "Model name is empty");
  EXPECT_EQ(errorOf([&] { core->GetCandidateModels(7, {}); }), "No such device: 7");
  // Queued requests have no caller to throw to. The hands of device 1 show that the layer goes on
  // after two requests for a device it doesn't have.
  push<StartTracking>(7);
  push<ClassifierThresholdsCoreEvent>(7, 0.5f, 0.5f);
  push<StartTracking>(1);
  EXPECT_TRUE(sendsHands(1));
}

TEST_F(CoreLayerTest, StartsAPlaybackTheWayUpThatItWasRecorded) {
  struct Playback : DiaryCamera {
    using DiaryCamera::DiaryCamera;
    OwnSettings own_settings() const override { return {true, true, CameraOrientation::FixedInverted}; }
  };
  start({{1, std::make_shared<Playback>(diary)}});
  // No ConfigureTracking was pushed, so the orientation in this first list can only come from the
  // camera's own settings.
  const auto list = next<CoreDeviceList>();
  ASSERT_TRUE(list);
  EXPECT_EQ(list->devices.front().camera_orientation, CameraOrientation::FixedInverted);
}

TEST_F(CoreLayerTest, ShowsEachModelOfADeviceAsADevice) {
  start({{1, camera()}});
  push<StartTracking>(1);
  ASSERT_TRUE(sendsHands(1));

  // Both candidates name the same model and differ only in the second value, which shows up below
  // as a suffix of the serial number.
  const ModelCandidate plain{"own", {}}, corrected{"own", true};
  EXPECT_EQ(errorOf([&] { core->EnableMultiModel(1, {plain}); }),
            "More than one model required for multi-model mode");
  EXPECT_EQ(errorOf([&] { core->EnableMultiModel(7, {plain, plain}); }), "No such device: 7");
  EXPECT_NE(errorOf([&] { core->EnableMultiModel(1, {plain, {"missing", {}}}); }), "");
  // None of the refused calls above may leave the mode half switched on.
  EXPECT_EQ(errorOf([&] { core->DisableMultiModel(); }), "Multi-model model is not active");

  // Runs on another thread because this one has to go on reading reports while the call waits.
  auto change = std::async([&] { core->EnableMultiModel(1, {plain, corrected}); });  // waits for who reads
  const auto list = next<CoreDeviceList>([](const auto& list) { return list.devices.size() == 2; });
  ASSERT_TRUE(list);
  EXPECT_EQ(list->devices[1].serial_number, "own|bone_length_correction");
  // A model has a device id of its own, while its camera entry still names the real device.
  EXPECT_EQ(list->devices[1].camera->device_id, 1u);
  EXPECT_TRUE(list->devices[1].running);
  const uint32_t id = list->devices[1].device_id;
  EXPECT_TRUE(sendsHands(id));
  change.get();
  EXPECT_EQ(errorOf([&] { core->EnableMultiModel(1, {plain, plain}); }), "Multi-model mode already active");

  // All that isn't about one model reaches the camera, by every id.
  auto wish = std::make_shared<ConfigureTracking>(id);
  wish->frame_rate = 60;
  core->PushInputEvent(wish);
  EXPECT_TRUE(diary.has("fps 60"));
  EXPECT_TRUE(core->GetGain(id));
  // The camera's id stands for both models, a model's id for that one alone.
  EXPECT_EQ(core->GetActiveModels(1).size(), 2u);
  EXPECT_EQ(core->GetActiveModels(id).size(), 1u);
  for (const uint32_t refusing : {1u, id}) {
    constexpr char kRefusal[] = "Operation unsupported when in multi-model mode";
    EXPECT_EQ(errorOf([&] { core->SetModel(refusing, "own"); }), kRefusal);
    EXPECT_EQ(errorOf([&] { core->SetClassifierThresholds(refusing, 0.5, 0.5); }), kRefusal);
  }

  RecordingSettings settings;
  settings.format = "bin";
  // Started under a model's id and stopped after the mode has ended: the recording must survive
  // the switch, and ResolveDeviceId must still know the old id.
  core->StartRecording(id, settings, false);
  change = std::async([&] { core->DisableMultiModel(); });
  EXPECT_TRUE(next<CoreDeviceList>([](const auto& list) { return list.devices.front().device_id == 1; }));
  EXPECT_TRUE(sendsHands(1));
  change.get();
  EXPECT_TRUE(core->SetModel(1, "own"));
  EXPECT_FALSE(Recordings::Get().stop(core->ResolveDeviceId(id))->files.empty());

  // Who hasn't heard yet that the mode has ended means the camera.
  wish = std::make_shared<ConfigureTracking>(id);
  wish->isp_enabled = true;
  core->PushInputEvent(wish);
  EXPECT_TRUE(diary.has("isp true"));
}

TEST_F(CoreLayerTest, EndsMultiModelModeWithTheCamera) {
  config.set("no_video_device_reboot_timeout", 50);
  const auto failing = camera();
  start({{1, failing}});
  push<StartTracking>(1);
  ASSERT_TRUE(sendsHands(1));
  // The future is kept in a variable because a discarded one from std::async would block on this
  // line until the call had ended.
  const auto change = std::async([&] { core->EnableMultiModel(1, {{"own", {}}, {"own", true}}); });
  ASSERT_TRUE(next<CoreDeviceList>([](const auto& list) { return list.devices.size() == 2; }));

  failing->silent = true;
  // The reboot is asked for by the camera's id, not by that of a model.
  EXPECT_TRUE(waitUntil([&] { return devices.last_reboot == 1; }));

  devices.set({{1, camera()}});
  EXPECT_TRUE(next<CoreDeviceList>([](const auto& list) { return list.devices.empty(); }));
  EXPECT_THAT(nextDevices(), ElementsAre(1));
  push<StartTracking>(1);
  EXPECT_TRUE(sendsHands(1));
  EXPECT_EQ(errorOf([&] { core->DisableMultiModel(); }), "Multi-model model is not active");
}

TEST_F(CoreLayerTest, KeepsTheMountCorrection) {
  // Opens the file anew on each call, so it shows what was really written and not what the core
  // holds in memory.
  const auto stored = [&] { return Config(folder / "settings.json").get("mount_correction", Value()); };
  config.set("tilt_correction", false);
  start({});
  // The older switch is turned into a stored correction on start: it stays disabled, with a tilt
  // of 15. The fallback of 0 makes a missing entry fail.
  EXPECT_EQ(stored().getOr("tilt", 0), 15);
  EXPECT_FALSE(core->GetMountCorrection().IsEnabled());
  EXPECT_THAT(nextDevices(), IsEmpty());

  core->SetMountCorrection(MountCorrection(true, 20, {}));
  EXPECT_EQ(stored().getOr("tilt", 0), 20);
  EXPECT_THAT(nextDevices(), IsEmpty());  // they are told with the correction

  // This entry has no tilt, and its "enabled": false isn't taken over either: the correction is
  // enabled as if nothing were stored.
  config.set("mount_correction", Value::parse(R"({"enabled": false, "offset": 1})"));
  EXPECT_TRUE(CoreLayer(config, devices, nullptr).GetMountCorrection().IsEnabled());
  // The parent folder doesn't exist, so nothing can be saved, but construction must still succeed.
  Config unwritable(folder / "missing" / "settings.json");
  EXPECT_TRUE(CoreLayer(unwritable, devices, nullptr).GetMountCorrection().IsEnabled());
}

// A request that throws while it is being handled.
struct Failing : CoreEventIn {
  Failing() : CoreEventIn(1) {}
  void accept(ICoreEventInHandler&) const override { throw std::runtime_error("failing"); }
};

TEST_F(CoreLayerTest, GivesUpAfterThreeErrors) {
  start({{1, camera()}});
  push<Failing>();
  push<Failing>();
  push<StartTracking>(1);
  EXPECT_TRUE(sendsHands(1));
  EXPECT_FALSE(core->hasFailed());

  // The third error counts although a request succeeded after the first two, so success doesn't
  // reset the count.
  push<Failing>();
  EXPECT_TRUE(waitUntil([this] { return core->hasFailed(); }));
  core->Stop();
  // Stopping must work after a failure, and a second time.
  core->Stop();
}

}  // namespace
}  // namespace vesk::test
