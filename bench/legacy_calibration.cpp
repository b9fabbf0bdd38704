#include <benchmark/benchmark.h>

#include "Calibration/VeskCalibration.h"

namespace {

vesk::VeskCalibration build() {
  vesk::LegacyCamera camera;
  camera.f = camera.extrinsicF = 192;
  // tan(x) / x as a function of x^2: a lens whose image radius grows with the angle.
  camera.radial = {-0.1282051F, 0.002797203F, -7.4e-6F, -0.4615385F, 0.02331002F, -0.0002072F};
  return {384, 384, 40, 0, camera, camera, {-192, -192, -192, -192}, {1, 1}, true};
}

/// Happens when a device is opened, and when it is turned.
void ConstructionWithFits(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(build());
}
BENCHMARK(ConstructionWithFits)->Unit(benchmark::kMillisecond);

void PixelToRayAndBack(benchmark::State& state) {
  const vesk::VeskCalibration calibration = build();
  vesk::Point2 pixel(100, 250);
  for (auto _ : state) {
    pixel = calibration.RectilinearToPixel(calibration.PixelToRectilinear(pixel, 0), 0);
    benchmark::DoNotOptimize(pixel);
  }
}
BENCHMARK(PixelToRayAndBack);

}  // namespace
