#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

#include "platform/Thread.h"

namespace vesk {

/// Writes the process's counters to the log once in a while and, while `OSTREL_LOG_METRICS` is set, all
/// metrics. Runs from its construction to its end, on a thread of its own.
class StatsThread {
 public:
  explicit StatsThread(std::chrono::seconds period);
  ~StatsThread() { stop(); }
  /// Without a last report. May be called more than once, by one thread at a time.
  void stop();

 private:
  void run(std::chrono::seconds period);

  std::mutex mutex_;
  std::condition_variable stopped_;
  bool stopping_ = false;  // guarded by mutex_
  platform::Thread thread_;
};

/// The user's choice, in minutes: `OSTREL_LOG_STATS_TIMEOUT`, else "log_stats_timeout" in "config.json",
/// else 1. Between a second and a year.
std::chrono::seconds StatsPeriod();

}  // namespace vesk
