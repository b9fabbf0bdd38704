#include "Metrics/StatsCounterSet.h"

#include <algorithm>
#include <vector>

#include "log/Log.h"

namespace vesk {

StatsCounterSet& StatsCounterSet::instance() {
  static auto& set = *new StatsCounterSet;  // never destroyed: threads count until the process is gone
  return set;
}

StatsCounterSet::Counter& StatsCounterSet::counter(const std::string& name) {
  const std::lock_guard lock(mutex_);
  return counters_[name];
}

void StatsCounterSet::logStats() {
  // Counters are never removed, so they can be read without the lock once they are found.
  std::vector<const decltype(counters_)::value_type*> report;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& counter : counters_) report.push_back(&counter);
  }
  std::sort(report.begin(), report.end(), [](auto a, auto b) { return a->first < b->first; });

  VESK_LOG_INFO(stats, "Counter Report:");
  for (const auto* counter : report)
    VESK_LOG_INFO(stats, " - {} : {}", counter->first, counter->second.load());
}

}  // namespace vesk
