// How long a frame takes from the camera to the client layer, without the hand tracker's own work.
#include <benchmark/benchmark.h>

#include <algorithm>

#include "Calibration/FlatCalibration.h"
#include "core_layer/Fixture.h"
#include "recording/Recordings.h"

namespace vesk::test {
namespace {

using Clock = std::chrono::steady_clock;

/// 120 frames a second of two cameras with 384 x 384 pixels.
class FastCamera : public DiaryCamera {
 public:
  using DiaryCamera::DiaryCamera;

  // Sleeps until the next planned time, which advances by 8.333 ms whatever the last frame took.
  // The image holds both cameras, one above the other, hence 768 rows.
  std::shared_ptr<ImageFrame> read() override {
    std::this_thread::sleep_until(next_ += 8333us);
    auto frame = std::make_shared<ImageFrame>(cv::Mat(768, 384, CV_8U, cv::Scalar(7)), 0, 0, 0, 0, false, 2,
                                              std::vector<uint32_t>(), std::vector<uint32_t>(),
                                              std::vector<uint32_t>());
    // Stored before the frame is returned, so the time is there when its hands come out. The slot
    // is the frame's number modulo 64, which needs frame ids that count from 0 as frames_ does.
    // Frame 70 takes the slot of frame 6, so hands have to be looked up within 64 frames, about
    // 533 ms.
    read_at_[frames_++ % read_at_.size()] = Clock::now();
    return frame;
  }
  ImageResolution get_image_size() const override { return {384, 384}; }
  ImageResolution get_resolution() const override { return {384, 768}; }
  std::shared_ptr<Calibration> get_calibration() const override { return calibration_; }

  /// When that frame had been read.
  Clock::time_point read_at(int64_t frame_id) const { return read_at_[frame_id % read_at_.size()]; }

 private:
  // Atomic because the thread that reads the camera writes the times while the benchmark's thread
  // looks them up.
  std::array<std::atomic<Clock::time_point>, 64> read_at_{};
  size_t frames_ = 0;
  const std::shared_ptr<Calibration> calibration_ =
      std::make_shared<FlatCalibration>(std::vector<float>(71), "");
  Clock::time_point next_ = Clock::now();
};

/// Two models, of which each takes 50 ms to load.
class SlowResources : public DiaryResources {
 public:
  // Replaces the models of the base class by two named "1" and "2", the names that disturb() asks
  // for in turn.
  explicit SlowResources(Diary& diary) : DiaryResources(diary) {
    models.clear();
    for (int number : {1, 2})
      models.emplace_back("archive", number, std::to_string(number), 2,
                          ModelInfo::ImageResolution{384, 384, false}, "", false, std::vector<std::string>(),
                          false, std::nullopt);
  }
  std::unique_ptr<IEvaluator> createEvaluator(const std::shared_ptr<const Calibration>& calibration,
                                              const ModelInfo& model, const ThresholdMap& thresholds,
                                              std::optional<bool> bone_length_correction) override {
    // The wait is on the thread that asks for the evaluator. Frames that are held up by a change
    // of model show in the times.
    std::this_thread::sleep_for(50ms);
    return DiaryResources::createEvaluator(calibration, model, thresholds, bone_length_correction);
  }
};

/// Changes the model and ends a recording, over and over.
void disturb(CoreLayer& core, const std::filesystem::path& folder, const std::atomic<bool>& done) {
  // Turn 0 asks for model "1", turn 1 for "2", turn 2 for "1" again, so each wish is a real
  // change. Each turn also starts a recording for client 1 and stops it 100 ms later.
  for (int turn = 0; !done; ++turn) {
    auto wish = std::make_shared<ConfigureTracking>(1);
    wish->model_preference = std::to_string(1 + turn % 2);
    core.PushInputEvent(wish);
    core.StartRecording(1, {"bin", (folder / "bench.bin").string()}, false);
    std::this_thread::sleep_for(100ms);
    Recordings::Get().stop(1);
  }
}

void FrameToClientLayer(benchmark::State& state) {
  const TemporaryFolder folder;
  Config config(folder / "settings.json");
  Diary diary;
  TestDeviceLayer devices;
  const auto camera = std::make_shared<FastCamera>(diary);
  devices.set({{1, camera}});
  // The core passes its own arguments to this factory, which adds the slow resources as the last
  // one.
  CoreLayer core(config, devices, nullptr, [&](auto&&... arguments) {
    return std::make_unique<TrackingRunner>(arguments..., std::make_shared<SlowResources>(diary));
  });
  core.Start();
  core.PushInputEvent(std::make_shared<StartTracking>(1));

  const auto waitForHands = [&] {
    // A timeout and an event of another kind both give a null pointer here and are passed over.
    while (true) {
      const auto event = std::dynamic_pointer_cast<const CoreTrackingEvent>(core.PopOutputEvent(1s));
      if (!event) continue;
      const TrackingEvent& hands = event->tracking_event;
      // Ends at the time when the event was created, not when it was popped, so delays of the
      // benchmark's own thread don't count.
      return std::chrono::duration<double>(hands.created - camera->read_at(hands.frame_id)).count();
    }
  };
  // The first 100 frames aren't measured, as they include the start and the loading of the first
  // model.
  for (int i = 0; i < 100; ++i) waitForHands();

  // With argument 0 it is true from the start, and the thread ends without a single turn.
  std::atomic<bool> done = state.range(0) == 0;
  std::thread changes([&] { disturb(core, folder, done); });
  std::vector<double> times;
  for (auto _ : state) {
    times.push_back(waitForHands());
    state.SetIterationTime(times.back());
  }
  done = true;
  // disturb() uses the core and the folder, so its thread has to end before they are destroyed.
  changes.join();
  std::sort(times.begin(), times.end());
  state.counters["p99_us"] = times[times.size() * 99 / 100] * 1e6;
}
BENCHMARK(FrameToClientLayer)->ArgName("changes")->Arg(0)->Arg(1)->Iterations(2400)->UseManualTime();

}  // namespace
}  // namespace vesk::test
