// How long the client layer takes to bring the frames of two cameras to four clients, 120 times a second,
// while somebody changes settings that have to be saved.
#include <benchmark/benchmark.h>
#include <stdlib.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#include "Metrics/StatsCounterSet.h"
#include "client_layer/ClientLayer.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Takes the place of the core under the client layer: what the benchmark pushes into reports is
// what the layer pops. Input events that the layer passes down are dropped.
struct Core : ICoreLayer {
  std::shared_ptr<const CoreEventOut> PopOutputEvent(std::chrono::milliseconds timeout) override {
    return reports.pop(timeout);
  }
  void EndWait() override {}
  void PushInputEvent(std::shared_ptr<const CoreEventIn>) override {}

  EventQueue<const CoreEventOut> reports{"core_out"};
};

void DistributeFrames(benchmark::State& state) {
  constexpr uint32_t kCameras = 2, kImagesFlag = 2;
  constexpr int kNewsPerFrame = 3;  // the hands for each origin, and the images
  // The process id keeps two runs at the same time out of each other's folder.
  const auto folder = std::filesystem::temp_directory_path() / ("vesk-bench-" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  setenv("OSTREL_CONFIG_DIR", folder.c_str(), 1);

  Core core;
  Config settings("");
  ClientLayer layer(core, settings);
  std::vector<DeviceInfo> cameras(kCameras);
  std::vector<std::string> serials;
  for (uint32_t i = 0; i < kCameras; ++i) {
    cameras[i].device_id = i;
    serials.push_back(cameras[i].serial_number = std::to_string(i));
  }
  // The list is queued before the layer starts, and the loop below then waits until the layer
  // knows both cameras. Subscriptions by serial number follow only after that.
  core.reports.push(std::make_shared<CoreDeviceList>(cameras));
  layer.start();
  while (layer.get_devices().size() < kCameras) std::this_thread::sleep_for(1ms);
  // The last argument is true for clients 2 and 4, and clients 1 and 2 ask for images, so the four
  // clients cover each combination of the two.
  for (ClientId client = 1; client <= 4; ++client) {
    layer.PushInputEvent(std::make_shared<ClientConnected>(client, true, false, client % 2 == 0));
    layer.PushInputEvent(std::make_shared<DeviceSubscriptions>(client, serials));
    if (client <= 2)
      layer.PushInputEvent(std::make_shared<PolicyFlagUpdate>(client, kImagesFlag, 0, std::nullopt));
  }
  // Takes out what connecting and subscribing have caused, until nothing comes for 200 ms. Left in
  // the queue, it would be counted as news of the first frames.
  while (layer.PopOutputEvent(200ms)) {
  }

  std::atomic<bool> done = false;
  // Sets the option again every 100 ms while the frames are timed, from a thread of its own, so
  // that it competes with them.
  std::thread saver([&] {
    for (; !done; std::this_thread::sleep_for(100ms)) layer.set_frame_subtraction(true);
  });

  TrackingResult hands;
  hands.event().hand_count = TrackingResult::kMaxHands;
  const cv::Mat image(768, 384, CV_8U);
  std::vector<double> milliseconds;
  auto next = Clock::now();
  for (auto _ : state) {
    // The schedule advances from the planned time and not from now, so one slow frame doesn't
    // shift those after it. The sleep is outside the measured time.
    std::this_thread::sleep_until(next += 8333us);
    const auto start = Clock::now();
    for (uint32_t i = 0; i < kCameras; ++i) {
      core.reports.push(std::make_shared<CoreTrackingEvent>(TrackingEvent(i, hands, 120, {})));
      core.reports.push(std::make_shared<CoreImageEvent>(ImageEvent(i, {}, image, nullptr, nullptr)));
    }
    // Two cameras with three events each make 6 to wait for. The loop also ends when 25 ms, three
    // frames, pass without an event.
    uint32_t news = 0;
    while (news < kCameras * kNewsPerFrame && layer.PopOutputEvent(25ms)) ++news;  // by then they are stale
    const std::chrono::duration<double> time = Clock::now() - start;
    state.SetIterationTime(time.count());
    milliseconds.push_back(1000 * time.count());
  }
  done = true;
  saver.join();
  std::sort(milliseconds.begin(), milliseconds.end());
  // With 2400 iterations this is element 2376 of the sorted times, which leaves 23 above it.
  state.counters["p99_ms"] = milliseconds[milliseconds.size() * 99 / 100];
  state.counters["max_ms"] = milliseconds.back();
  state.counters["dropped"] =
      static_cast<double>(StatsCounterSet::instance().counter("queue::client_out::dropped_events"));

  // The layer stops before its folder is removed, so it isn't at work in there any more.
  layer.stop();
  std::filesystem::remove_all(folder);
}
BENCHMARK(DistributeFrames)->Iterations(2400)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vesk
