#pragma once

#include <chrono>
#include <string>

#include "Metrics/MetricProvider.h"
#include "Metrics/StatsCounterSet.h"
#include "Metrics/ValueMetric.h"

namespace vesk {

/// Reports how long one phase of the evaluation took, in nanoseconds: as a counter of the process and as a
/// metric of the evaluator.
class PhaseDuration {
 public:
  using Clock = std::chrono::steady_clock;

  PhaseDuration(qm::MetricProvider& metrics, const std::string& phase)
      : counter_(StatsCounterSet::instance().counter("evaluator::duration::" + phase)),
        metric_(*metrics.addMetric<qm::ValueMetric<int64_t>>("duration::" + phase)) {
    metric_.enable();
  }
  /// The next model may have fewer phases.
  ~PhaseDuration() { counter_ = 0; }

  void reportSince(Clock::time_point start) {
    const int64_t duration = std::chrono::nanoseconds(Clock::now() - start).count();
    counter_ = duration;
    metric_.update(duration);
  }

 private:
  StatsCounterSet::Counter& counter_;
  qm::ValueMetric<int64_t>& metric_;
};

}  // namespace vesk
