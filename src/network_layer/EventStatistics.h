#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>

#include "Metrics/EventRateMeter.h"
#include "Metrics/StatsCounterSet.h"
#include "core_layer/events/Payloads.h"

namespace vesk {

/// Counts the events of one kind, and how many of them there are in a second, judged by the last `Window`.
/// Used by the network thread only.
template <std::size_t Window>
class EventStatistics {
 public:
  explicit EventStatistics(const std::string& kind)
      : total_(StatsCounterSet::instance().counter("NetworkLayer::total_" + kind + "_events")),
        per_second_(StatsCounterSet::instance().counter("NetworkLayer::" + kind + "_events_per_second")) {}

  void add(const FreshEvent& event) {
    meter_.add(event.created.time_since_epoch().count());
    ++total_;
    // Events of two devices may come in the wrong order, which makes for negative rates.
    per_second_ = static_cast<std::uint64_t>(std::max(meter_.rate(), 0.0F));
  }

 private:
  StatsCounterSet::Counter& total_;
  StatsCounterSet::Counter& per_second_;
  EventRateMeter<Window> meter_;
};

}  // namespace vesk
