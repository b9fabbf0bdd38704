// What measuring costs the threads that carry frames.
#include <benchmark/benchmark.h>

#include "Metrics/ScopeTimingRegistry.h"
#include "Metrics/StatsCounterSet.h"
#include "Metrics/ValueMetric.h"
#include "log/Log.h"

static void SuppressedLogLine(benchmark::State& state) {
  int frame = 0;
  // The number changes with each line, so the argument can't be a constant.
  for (auto _ : state) VESK_LOG_TRACE(console, "Frame {}", ++frame);
}
BENCHMARK(SuppressedLogLine);

static void TimedScope(benchmark::State& state) {
  // The object lives for one iteration, so its constructor and its destructor are both in the
  // time.
  for (auto _ : state) vesk::ScopedTiming timing("postProcess", 60);
}
BENCHMARK(TimedScope);

static void CounterAddition(benchmark::State& state) {
  // The search for the counter by its name is measured together with the addition.
  for (auto _ : state) ++vesk::StatsCounterSet::instance().counter("tracking::processed_frame");
}
BENCHMARK(CounterAddition);

static void MetricUpdate(benchmark::State& state) {
  qm::ValueMetric<float> rate("fps", 1000);
  rate.enable();
  rate.startSampling();
  for (auto _ : state) rate.update(90);
}
BENCHMARK(MetricUpdate);
