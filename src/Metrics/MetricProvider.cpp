/*
 * Keeps a process-wide register of providers by name, and in each provider a map of its metrics.
 * Create enters a weak reference, Get turns it into an owning one and the destructor clears it
 * away, so the register never keeps a provider alive. The register and each provider have a mutex
 * of their own, and no method here holds both at once.
 */
#include "Metrics/MetricProvider.h"

#include <algorithm>

#include "log/Log.h"

namespace qm {
namespace {

struct Registry {
  std::mutex mutex;
  std::map<std::string, std::vector<std::weak_ptr<MetricProvider>>> providers;  // none of the lists is empty
};

Registry& registry() {
  static auto& instance = *new Registry;  // never destroyed: providers may outlive the end of main
  return instance;
}

}  // namespace

std::shared_ptr<MetricProvider> MetricProvider::Create(std::string name, std::string display_name) {
  // The constructor is private, which rules out std::make_shared here.
  const std::shared_ptr<MetricProvider> provider(
      new MetricProvider(std::move(name), std::move(display_name)));
  const std::lock_guard lock(registry().mutex);
  registry().providers[provider->name_].push_back(provider);
  return provider;
}

MetricProvider::MetricProvider(std::string name, std::string display_name)
    : name_(std::move(name)), display_name_(display_name.empty() ? name_ : std::move(display_name)) {}

MetricProvider::~MetricProvider() {
  const std::lock_guard lock(registry().mutex);
  const auto found = registry().providers.find(name_);
  // Providers can share a name. If two of them expire together, the first destructor removes both
  // entries and the second finds no list.
  if (found == registry().providers.end()) return;
  auto& named = found->second;
  // This provider's own entry counts as expired already, because its last owner is gone when the
  // destructor runs.
  named.erase(std::remove_if(named.begin(), named.end(), [](const auto& each) { return each.expired(); }),
              named.end());
  if (named.empty()) registry().providers.erase(found);
}

Metric* MetricProvider::getMetric(const std::string& name) const {
  const std::lock_guard lock(mutex_);
  const auto found = metrics_.find(name);
  return found == metrics_.end() ? nullptr : found->second.get();
}

void MetricProvider::removeMetric(const std::string& name) {
  const std::lock_guard lock(mutex_);
  metrics_.erase(name);
}

void MetricProvider::Report() const {
  if (!zorvalith::log::stats_logger().should_log(zorvalith::log::Level::info)) return;
  std::unique_lock lock(mutex_);
  // The copy shares ownership of the metrics, so one that is removed during the report stays
  // valid, and neither formatting nor logging holds up the component.
  const auto metrics = metrics_;
  lock.unlock();

  VESK_LOG_INFO(stats, "{} Report:", display_name_);
  for (const auto& [name, metric] : metrics) VESK_LOG_INFO(stats, " - {} : {}", name, metric->toString());
}

std::shared_ptr<MetricProvider> MetricProvider::Get(const std::string& name) {
  const std::lock_guard lock(registry().mutex);
  const auto found = registry().providers.find(name);
  if (found == registry().providers.end()) return nullptr;
  // An entry may have expired while its provider's destructor still waits for this lock; the next
  // one of that name is tried then.
  for (const auto& each : found->second)
    if (auto provider = each.lock()) return provider;
  return nullptr;
}

std::vector<std::string> MetricProvider::GetNames() {
  const std::lock_guard lock(registry().mutex);
  std::vector<std::string> names;
  for (const auto& [name, provider] : registry().providers) names.push_back(name);
  return names;
}

}  // namespace qm
