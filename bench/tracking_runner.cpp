// What the tracking runner adds between a camera and the core layer: the time from a frame's arrival to the
// report of its hands, with a hand tracker that answers at once. At 120 frames a second 99 of 100 frames may
// take 0.2 ms, also while models are switched and recordings made.
#include <benchmark/benchmark.h>

#include <algorithm>

#include "TrackingRunner/Fixture.h"
#include "recording/Recordings.h"

namespace vesk::test {
namespace {

using Clock = std::chrono::steady_clock;

class Stopwatch : public DiaryListener {
 public:
  using DiaryListener::DiaryListener;
  void onTrackingEvent(uint32_t, const TrackingResult&, float, const TrackingRunner::Source&) override {
    times.push_back(std::chrono::duration<double, std::micro>(Clock::now() - arrival).count());
  }

  // Used by the tracking thread.
  Clock::time_point arrival;
  std::vector<double> times;
};

/// Switches to that one of the two models, and makes a recording.
void disturb(TrackingRunner& runner, const std::string& model) {
  runner.pushMessage(std::make_shared<ReloadMessage>(std::optional<TrackingMode>(),
                                                     std::optional<std::vector<std::string>>(),
                                                     std::optional(model), std::optional<ThresholdMap>()));
  runner.startRecording({"bin"}, false);
  std::this_thread::sleep_for(50ms);
  Recordings::Get().stop(7);
}

void Report(benchmark::State& state, bool busy) {
  Diary diary;
  Stopwatch stopwatch(diary);
  const UserFolder folder;
  const Config config("");
  const auto camera = std::make_shared<DiaryCamera>(diary);
  camera->image_size = {384, 384};
  camera->on_read = [&, next = Clock::now()]() mutable {
    std::this_thread::sleep_until(next += std::chrono::microseconds(8333));
    auto frame = DiaryCamera::frame(false);
    frame->matrix = cv::Mat(768, 384, CV_8U, cv::Scalar(0));
    stopwatch.arrival = Clock::now();
    return frame;
  };
  const auto resources = std::make_shared<DiaryResources>(diary);
  resources->models = {modelNamed("first", 1, false, 384), modelNamed("second", 2, false, 384)};

  for (auto _ : state) {
    TrackingRunner runner(config, stopwatch, 7, camera, CameraOrientation::FixedNormal, MaskConfig(),
                          resources);
    runner.start();
    runner.pushMessage(std::make_shared<ControlMessage<Message::StartTracking>>());
    const auto end = Clock::now() + 5s;
    for (int round = 0; Clock::now() < end; ++round) {
      if (busy) disturb(runner, round % 2 == 0 ? "1" : "2");
      std::this_thread::sleep_for(10ms);
    }
  }
  std::sort(stopwatch.times.begin(), stopwatch.times.end());
  state.counters["frames"] = static_cast<double>(stopwatch.times.size());
  state.counters["median_us"] = stopwatch.times.at(stopwatch.times.size() / 2);
  state.counters["99th_us"] = stopwatch.times.at(stopwatch.times.size() * 99 / 100);
}
BENCHMARK_CAPTURE(Report, undisturbed, false)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(Report, while_switching_and_recording, true)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace vesk::test
