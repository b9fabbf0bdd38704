// What the hand tracker adds to its model: upright and clean images before, two hands after. A frame lasts
// 8.3 ms at 120 Hz.
#include <benchmark/benchmark.h>

#include "../tests/Capture/PlainCamera.h"
#include "../tests/HandTracker/pipeline/ScriptedEvaluator.h"
#include "HandTracker/pipeline/HandTracker.h"
#include "HandTracker/preprocessing/ImageMask.h"
#include "HandTracker/preprocessing/NoiseCorrection.h"
#include "HandTracker/preprocessing/Orientation.h"

namespace vesk {
namespace {

constexpr int kWidth = 512, kHeight = 512;  // of one of two images

void process(benchmark::State& state) {
  // The callback does nothing, so its cost stays out of the result.
  const auto tracker = HandTracker::create(
      std::make_shared<PlainCamera>(), TrackingMode::Hmd, [](float) {}, Config(""));
  const PoseData pose = poseOf(ScriptedHand{1, 0, {-100, 200, 0}}, ScriptedHand{1, 0, {100, 200, 0}});
  // Gives the same two hands for each call without a network, so the time left is that of the
  // tracker around it.
  tracker->set_evaluator(std::make_unique<ScriptedEvaluator>([&] { return EvaluatorOutput{pose, {}, {}}; }));
  const HandTracker::Frames frames{std::make_shared<ImageFrame>(cv::Mat::zeros(2 * kHeight, kWidth, CV_8U))};
  FrameInfo info;
  for (auto _ : state) {
    // Moves on by one frame at 120 Hz, 8333 microseconds, so the tracker sees time pass although
    // the image stays the same.
    info.timestamp += 8333;
    benchmark::DoNotOptimize(tracker->process(info, frames, nullptr));
  }
}
BENCHMARK(process)->Unit(benchmark::kMicrosecond);

// One frame serves all iterations, so creating it isn't measured.
void apply(benchmark::State& state, IPreProcessingOperation& operation) {
  ImageFrame frame(cv::Mat(2 * kHeight, kWidth, CV_8U, cv::Scalar(100)));
  for (auto _ : state) operation.apply(frame);
}

void mask(benchmark::State& state) {
  ImageMask mask({kWidth, kHeight}, 2);
  // Set once before the loop, so the time is that of applying the mask and not of making it.
  mask.setMask({0.1f, 0, 0, 0, 128}, nullptr);
  apply(state, mask);
}
BENCHMARK(mask)->Unit(benchmark::kMicrosecond);

// Builds the operation, which needs a constructor that takes a bool, and passes it to the function
// above. The second argument selects that overload.
template <typename Operation>
void apply(benchmark::State& state) {
  Operation operation(true);
  apply(state, operation);
}
BENCHMARK(apply<NoiseCorrection>)->Unit(benchmark::kMicrosecond);
BENCHMARK(apply<Reorient>)->Unit(benchmark::kMicrosecond);
BENCHMARK(apply<ImageSwap>)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vesk
