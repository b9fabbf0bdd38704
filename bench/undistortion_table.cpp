// The tracking loop builds a device's table between two frames: it must take far less than a frame's 8 ms.
#include <benchmark/benchmark.h>

#include "Calibration/FisheyeCalibration.h"
#include "Calibration/KbRad4.h"
#include "Calibration/UndistortionTable.h"
#include "Calibration/VeskCalibration.h"

namespace {

void Generate(benchmark::State& state, const std::shared_ptr<vesk::Calibration>& calibration) {
  for (auto _ : state) benchmark::DoNotOptimize(vesk::GenerateUndistortionTable(calibration, true));
}

const vesk::LegacyCamera kLegacyLens = [] {
  vesk::LegacyCamera lens;
  lens.f = lens.extrinsicF = 200;
  lens.radial = {0.3F, 0, 0, 0, 0, 0};
  return lens;
}();
const vesk::FisheyeCamera kFisheyeLens{200, 200, 320, 240, {0.02F, -0.01F, 0.001F, 0}, {}};
const qm::KbRad4Camera kRadialCamera{
    {200, 200, 320, 240, 0, {0.02F, -0.01F, 0.001F, 0}}, {1, 0, 0, 0, 1, 0, 0, 0, 1}, {}, 640, 480};

BENCHMARK_CAPTURE(Generate, legacy,
                  std::make_shared<vesk::VeskCalibration>(640, 480, 64, 0, kLegacyLens, kLegacyLens,
                                                          vesk::ImageOffsets{}, std::array<float, 2>{1, 1},
                                                          true));
BENCHMARK_CAPTURE(Generate, fisheye,
                  std::make_shared<vesk::FisheyeCalibration>(640, 480,
                                                             vesk::FisheyeCalibrationData{64, kFisheyeLens,
                                                                                          kFisheyeLens}));
BENCHMARK_CAPTURE(Generate, kbrad4, std::make_shared<qm::KbRad4>(std::vector{kRadialCamera, kRadialCamera}));
BENCHMARK_CAPTURE(Generate, none, nullptr);

}  // namespace
