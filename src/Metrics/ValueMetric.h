#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <string>

#include "Metrics/Metric.h"

namespace qm {

/// A number that changes: the last value and, while sampling, the newest values for statistics. T is float or
/// int64_t.
template <typename T>
class ValueMetric : public Metric {
 public:
  /// Keeps up to `max_samples` samples, or all when that is 0. Only with a limit does the text show
  /// statistics.
  explicit ValueMetric(std::string unit = {}, std::size_t max_samples = 0)
      : unit_(std::move(unit)), max_samples_(max_samples) {}

  void enable() override;
  void disable() override;
  bool isEnabled() const override;
  vesk::Value toValue() const override;
  std::string toString() const override;

  /// Lost while disabled.
  void update(T value);

  /// Throws while disabled.
  void startSampling();
  /// Keeps the samples.
  void stopSampling();
  bool isSampling() const;

  /// Statistics of the samples: "sample_size", "truncated_sample_size" once samples were dropped, and "min",
  /// "max", "mean", "median", "lowerQuartile" and "upperQuartile" when there are any. An empty hash while not
  /// sampling.
  vesk::Value getSamples() const;
  void clearSamples();
  /// Reads and clears in one step.
  vesk::Value takeSamples();

 private:
  struct Samples {
    std::deque<T> values;    ///< the oldest first
    bool truncated = false;  ///< whether the limit has cost a sample
  };

  /// Called without the lock, on a copy: sorting takes longer than an update may wait.
  static vesk::Value statistics(const Samples& samples);

  const std::string unit_;
  const std::size_t max_samples_;

  mutable std::mutex mutex_;  ///< guards everything below
  bool enabled_ = false;
  bool sampling_ = false;
  std::optional<T> last_value_;
  Samples samples_;
};

extern template class ValueMetric<float>;
extern template class ValueMetric<std::int64_t>;

}  // namespace qm
