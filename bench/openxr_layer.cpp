#include <benchmark/benchmark.h>

#include <thread>

#include "harness/Application.h"

namespace {

using namespace std::chrono_literals;

/// An application draws 120 frames a second and asks for both hands in each, with velocities. "PollToBuffer"
/// is what the layer's own thread takes for a frame of the service, in seconds.
void LocateBothHands(benchmark::State& state) {
  Application application;
  const XrHandTrackerEXT left = application.CreateTracker(XR_HAND_LEFT_EXT);
  const XrHandTrackerEXT right = application.CreateTracker(XR_HAND_RIGHT_EXT);
  application.WaitForHand(left, application.local);
  const ClientScript& client = application.layer->client();
  const int64_t handlingTime = client.handlingTime;
  const int64_t frames = client.frames;

  for (auto _ : state) {
    std::this_thread::sleep_for(8333us);
    const XrTime time = Application::DisplayTime();
    const int64_t start = scene::Now();
    const bool isActive = application.Locate(left, application.local, time).isActive &&
                          application.Locate(right, application.local, time).isActive;
    state.SetIterationTime(static_cast<double>(scene::Now() - start) * 1e-9);
    if (!isActive) state.SkipWithError("a hand is missing");
  }
  state.counters["PollToBuffer"] = static_cast<double>(client.handlingTime - handlingTime) * 1e-9 /
                                   static_cast<double>(client.frames - frames);
}
BENCHMARK(LocateBothHands)->UseManualTime()->Iterations(360)->Unit(benchmark::kMicrosecond);

}  // namespace
