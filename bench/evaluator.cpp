// What an evaluator adds to its model: a stereo image of 384 x 384 pixels goes in, both hands come out. At
// 120 Hz a frame lasts 8.3 ms, most of it the network's.
#include "Evaluator/Evaluator.h"

#include <benchmark/benchmark.h>

#include "../tests/Evaluator/Models.h"
#include "Calibration/FlatCalibration.h"

namespace vesk {
namespace {

/// `images` are 2, or 6 with frame subtraction.
void getOutput(benchmark::State& state, int images) {
  TestModelOptions options;
  options.imageCount = images;
  options.patchesAndGestures = true;
  const std::string subtraction = images > 2 ? ", \"frame_subtraction\": true" : "";
  const auto evaluator = Evaluator::create(
      std::make_shared<FlatCalibration>(std::vector<float>(71), "flat"),
      modelOf({writeTestModel(options)}, "\"image_resolution\": [384, 384]" + subtraction), {}, false);
  if (!evaluator) return state.SkipWithError("no evaluator");

  std::vector<std::shared_ptr<ImageFrame>> frames;
  for (int i = 0; i < images / 2; ++i)
    frames.push_back(std::make_shared<ImageFrame>(cv::Mat(768, 384, CV_8U, cv::Scalar(100))));
  const auto& network = StatsCounterSet::instance().counter("evaluator::duration::stages::0");
  double networkTime = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(evaluator->getOutput(frames, nullptr));
    networkTime += static_cast<double>(network) / 1e9;
  }
  state.counters["network"] = benchmark::Counter(networkTime, benchmark::Counter::kAvgIterations);
}
BENCHMARK_CAPTURE(getOutput, stereo, 2)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(getOutput, frameSubtraction, 6)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vesk
