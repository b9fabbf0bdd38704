#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <vector>

#include "Metrics/Metric.h"

namespace qm {

/// The metrics of one component, by name. The process knows every provider by its own name, so that the
/// statistics thread can print them all without knowing the components.
///
/// The component owns its provider. Whoever got it through `Get` keeps it alive while it reports. Every
/// operation may be called from any thread.
class MetricProvider {
 public:
  /// Makes a provider and registers it. Reports show the display name, or the name when that is empty.
  static std::shared_ptr<MetricProvider> Create(std::string name, std::string display_name = {});
  ~MetricProvider();
  MetricProvider(const MetricProvider&) = delete;
  MetricProvider& operator=(const MetricProvider&) = delete;

  /// Makes a disabled metric of type M. The pointer is valid until the metric is removed or the provider
  /// destroyed. Throws when the name is taken.
  template <typename M, typename... Args>
  M* addMetric(const std::string& name, Args&&... args) {
    auto metric = std::make_shared<M>(std::forward<Args>(args)...);
    const std::lock_guard lock(mutex_);
    if (!metrics_.emplace(name, metric).second)
      throw std::invalid_argument("MetricProvider already has a metric for that name");
    return metric.get();
  }
  /// Null when there is none.
  Metric* getMetric(const std::string& name) const;
  void removeMetric(const std::string& name);

  /// Writes all metrics by name to the "stats" log.
  void Report() const;

  /// The provider of that name, or null. When there are several, the one that was made first.
  static std::shared_ptr<MetricProvider> Get(const std::string& name);
  static std::vector<std::string> GetNames();

 private:
  MetricProvider(std::string name, std::string display_name);

  const std::string name_;
  const std::string display_name_;
  mutable std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Metric>> metrics_;  ///< shared with a running report
};

}  // namespace qm
