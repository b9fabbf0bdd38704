/*
 * Reports statistics periodically on a thread that sleeps on a condition variable. The flag
 * stopping_, guarded by the mutex, ends the loop, and stop wakes the thread so that it needn't
 * wait out the period.
 */
#include "server_main/StatsThread.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "Metrics/MetricProvider.h"
#include "Metrics/StatsCounterSet.h"
#include "platform/Environment.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace vesk {
namespace {

void report() {
  StatsCounterSet::instance().logStats();
  if (!platform::EnvironmentVariable("OSTREL_LOG_METRICS")) return;
  for (const std::string& name : qm::MetricProvider::GetNames())
    if (const auto provider = qm::MetricProvider::Get(name))
      provider->Report();  // it may have gone meanwhile
}

}  // namespace

std::chrono::seconds StatsPeriod() {
  float minutes = 1;
  ReadJsonFile(ResourceManager::OpenConfigFile()).get("log_stats_timeout", minutes);
  if (const auto text = platform::EnvironmentVariable("OSTREL_LOG_STATS_TIMEOUT")) {
    char* end = nullptr;
    const float chosen = std::strtof(text->c_str(), &end);
    // Text that doesn't begin with a number, or gives infinity or NaN, leaves the file's value in
    // place.
    if (end != text->c_str() && std::isfinite(chosen)) minutes = chosen;
  }
  constexpr double kYear = 365 * 24 * 3600;
  const double seconds = std::isfinite(minutes) ? 60.0 * minutes : 60;
  // Clamped before the cast, which would be undefined for a value too large: 0 minutes give 1
  // second, 0.5 give 30.
  return std::chrono::seconds(static_cast<int64_t>(std::clamp(seconds, 1.0, kYear)));
}

StatsThread::StatsThread(std::chrono::seconds period)
    : thread_("statistics", [this, period] { run(period); }) {}

void StatsThread::stop() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  stopped_.notify_all();
  thread_.join();
}

void StatsThread::run(std::chrono::seconds period) {
  std::unique_lock lock(mutex_);
  while (!stopped_.wait_for(lock, period, [this] { return stopping_; })) {
    // Unlocked while reporting, so stop can set the flag meanwhile; the next wait checks it before
    // sleeping.
    lock.unlock();
    report();
    lock.lock();
  }
}

}  // namespace vesk
