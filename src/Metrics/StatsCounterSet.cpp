#include "Metrics/StatsCounterSet.h"

namespace vesk {

StatsCounterSet& StatsCounterSet::instance() {
  static auto& set = *new StatsCounterSet;  // never destroyed: threads count until the process is gone
  return set;
}

StatsCounterSet::Counter& StatsCounterSet::counter(const std::string& name) {
  const std::lock_guard lock(mutex_);
  return counters_[name];
}

}  // namespace vesk
