// What the viewers of camera images cost the tracking thread.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <thread>
#include <vector>

#include "ControlClient/SocketClient.h"
#include "Streaming/BroadcastServerHost.h"

/// Sends images at 120 Hz to the given number of viewers.
static void SendTrackingImage(benchmark::State& state) {
  using namespace std::chrono_literals;
  using Clock = std::chrono::steady_clock;

  vesk::BroadcastServerHost host;
  host.Start("127.0.0.1", "21024");
  std::vector<std::unique_ptr<vesk::SocketClient>> viewers;
  for (int i = 0; i < state.range(0); ++i) {
    auto& viewer = viewers.emplace_back(vesk::CreateSocketClient("127.0.0.1", "21024"));
    // A short interval lets a viewer that was too early try again soon. The loop below repeats the
    // subscription until it can be sent.
    viewer->SetConnectRetryInterval(2ms);
    viewer->Start();
    while (!viewer->Send(R"({"type":"SubscribeImageStreaming"})")) std::this_thread::sleep_for(1ms);
  }
  // A successful Send() doesn't show that the host has handled the subscription, so it gets time
  // before the first image.
  std::this_thread::sleep_for(50ms);

  const auto images = host.GetImageStreaming();
  const cv::Mat image(384, 768, CV_8U, cv::Scalar(7));
  std::vector<double> times;
  auto next = Clock::now();
  for (auto _ : state) {
    // Without viewers there is nothing to pace for, and the calls follow each other directly. With
    // viewers, images go out every 8.333 ms as from a camera.
    if (!viewers.empty()) std::this_thread::sleep_until(next += 8333us);
    const auto start = Clock::now();
    images->SendTrackingImage(image);
    times.push_back(std::chrono::duration<double>(Clock::now() - start).count());
    state.SetIterationTime(times.back());
  }
  std::sort(times.begin(), times.end());
  state.counters["p99_us"] = times[times.size() * 99 / 100] * 1e6;
}
BENCHMARK(SendTrackingImage)->Arg(0)->Iterations(100000)->UseManualTime();
// 1200 images at that pace take about 10 seconds; the run without viewers isn't paced and can
// afford 100000.
BENCHMARK(SendTrackingImage)->Arg(3)->Iterations(1200)->UseManualTime();
