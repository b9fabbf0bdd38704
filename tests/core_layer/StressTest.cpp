/*
 * Four looping threads start and stop tracking, reconfigure, record and plug devices on one core
 * for two seconds, while the test's own thread drains the output. The actions race on purpose, so
 * what errorOf catches is ignored and only survival counts. Once the threads are joined, a new
 * device must still be listed and deliver hands.
 */
#include "Fixture.h"
#include "recording/Recordings.h"
#include "support/ErrorOf.h"

namespace vesk::test {
namespace {

/// Each thread does one kind of thing as fast as it can; many of them fail, as the others interfere.
TEST_F(CoreLayerTest, BearsEverythingAtOnce) {
  const auto camera = [&] { return std::make_shared<RecordableCamera>(diary); };
  start({{1, camera()}, {2, camera()}});

  const auto end = std::chrono::steady_clock::now() + 2s;
  std::atomic<int> running = 0;
  std::vector<std::thread> threads;
  const auto repeat = [&](std::function<void(uint32_t id)> action) {
    // Counted before the thread exists; otherwise the drain loop below could read zero and stop
    // before any work has begun.
    ++running;
    threads.emplace_back([&running, end, action = std::move(action)] {
      for (uint32_t turn = 0; std::chrono::steady_clock::now() < end; ++turn)
        errorOf([&] { action(1 + turn % 2); });
      --running;
    });
  };
  repeat([&](uint32_t id) {
    push<StartTracking>(id);
    std::this_thread::sleep_for(3ms);
    push<StopTracking>(id);
  });
  repeat([&](uint32_t id) {
    auto wish = std::make_shared<ConfigureTracking>(id);
    wish->frame_subtraction = true;  // loads the model anew
    wish->camera_orientation = static_cast<CameraOrientation>(id);
    core->PushInputEvent(wish);
    core->GetActiveModels(id);
    std::this_thread::sleep_for(2ms);
  });
  repeat([&](uint32_t id) {
    errorOf([&] { core->StartRecording(id, {"bin", (folder / "all.bin").string()}, false); });
    errorOf([&] { core->EnableMultiModel(id, {{"own", {}}, {"own", true}}); });
    std::this_thread::sleep_for(5ms);
    Recordings::Get().stop(id);
    core->DisableMultiModel();
  });
  repeat([&](uint32_t id) {
    auto plugged = devices.GetDevices();
    // Toggles the device: erase returns 0 only if the id was absent, and then a new camera is
    // plugged in.
    if (plugged.erase(id) == 0) plugged[id] = camera();
    devices.set(plugged);
    std::this_thread::sleep_for(20ms);
  });

  int results = 0;
  // Drains until the last thread has finished; the short wait makes sure that the count is read
  // again even if no event comes.
  while (running > 0)
    if (std::dynamic_pointer_cast<const CoreTrackingEvent>(core->PopOutputEvent(10ms))) ++results;
  for (std::thread& thread : threads) thread.join();
  EXPECT_GT(results, 0);

  // It works as before.
  devices.set({{3, camera()}});
  EXPECT_TRUE(next<CoreDeviceList>(
      [](const auto& list) { return list.devices.size() == 1 && list.devices.front().device_id == 3; }));
  push<StartTracking>(3);
  EXPECT_TRUE(sendsHands(3));
  EXPECT_FALSE(core->hasFailed());
}

}  // namespace
}  // namespace vesk::test
