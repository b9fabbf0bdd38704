/*
 * Holds the last value of a number and, while sampling, a queue of recent ones, both fed by
 * update. Readers copy or take the samples under the mutex and compute the statistics after
 * releasing it. Sampling requires an enabled metric: startSampling throws otherwise, and disable
 * ends sampling too.
 */
#include "Metrics/ValueMetric.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>
#include <stdexcept>
#include <type_traits>
#include <vector>

namespace qm {
namespace {

using vesk::Value;

/// Integers are added up without a sign, so that an overflow wraps around.
template <typename T>
using Sum = std::conditional_t<std::is_integral_v<T>, std::uint64_t, T>;

/// The point between a and b that lies `parts` of `whole` parts away from a.
template <typename T>
T Between(T a, T b, int parts, int whole) {
  // Returning early gives the exact value where there is nothing to interpolate. The products
  // below could wrap around for large integers, and an infinity times 0 would be NaN.
  if (parts == 0 || a == b) return a;
  // Between(10, 20, 1, 4) is (10 * 3 + 20 * 1) / 4, which is 12.5 for floats and 12 for integers.
  // The sum goes back to T before the division, so that negative integers are divided with their
  // sign.
  return static_cast<T>(static_cast<Sum<T>>(a) * static_cast<Sum<T>>(whole - parts) +
                        static_cast<Sum<T>>(b) * static_cast<Sum<T>>(parts)) /
         static_cast<T>(whole);
}

}  // namespace

template <typename T>
void ValueMetric<T>::enable() {
  const std::lock_guard lock(mutex_);
  enabled_ = true;
}

template <typename T>
void ValueMetric<T>::disable() {
  const std::lock_guard lock(mutex_);
  // The last value and the samples stay, so sampling that is started again later adds to the old
  // samples.
  enabled_ = sampling_ = false;
}

template <typename T>
bool ValueMetric<T>::isEnabled() const {
  const std::lock_guard lock(mutex_);
  return enabled_;
}

template <typename T>
Value ValueMetric<T>::toValue() const {
  const std::lock_guard lock(mutex_);
  if (!enabled_) return Value::Hash();
  return last_value_ ? Value(*last_value_) : Value();
}

template <typename T>
std::string ValueMetric<T>::toString() const {
  std::unique_lock lock(mutex_);
  if (!enabled_) return "Disabled";
  const T last = last_value_.value_or(0);
  // Without a limit the text shows no statistics, which spares copying a queue of any length.
  const Samples samples = max_samples_ > 0 ? samples_ : Samples();
  lock.unlock();

  const std::string text = fmt::format("{}{}{}", last, unit_.empty() ? "" : " ", unit_);
  if (max_samples_ == 0) return text;
  const Value found = statistics(samples);
  return fmt::format("{} (mean: {}, min: {}, max: {}, over {} samples)", text, found.getOr<T>("mean", 0),
                     found.getOr<T>("min", 0), found.getOr<T>("max", 0), samples.values.size());
}

template <typename T>
void ValueMetric<T>::update(T value) {
  const std::lock_guard lock(mutex_);
  if (!enabled_) return;
  last_value_ = value;
  if (!sampling_ || value != value) return;  // samples are sorted, and NaN has no place in an order
  samples_.values.push_back(value);
  // Checked after adding, so with a limit of 3 the fourth value drops the oldest.
  if (max_samples_ > 0 && samples_.values.size() > max_samples_) {
    samples_.values.pop_front();
    samples_.truncated = true;
  }
}

template <typename T>
void ValueMetric<T>::startSampling() {
  const std::lock_guard lock(mutex_);
  if (!enabled_) throw std::logic_error("Samplable Metric is not enabled, cannot start sampling");
  sampling_ = true;
}

template <typename T>
void ValueMetric<T>::stopSampling() {
  const std::lock_guard lock(mutex_);
  sampling_ = false;
}

template <typename T>
bool ValueMetric<T>::isSampling() const {
  const std::lock_guard lock(mutex_);
  return sampling_;
}

template <typename T>
Value ValueMetric<T>::getSamples() const {
  std::unique_lock lock(mutex_);
  if (!sampling_) return Value::Hash();
  const Samples samples = samples_;
  lock.unlock();
  return statistics(samples);
}

template <typename T>
void ValueMetric<T>::clearSamples() {
  const std::lock_guard lock(mutex_);
  if (sampling_) samples_ = {};
}

template <typename T>
Value ValueMetric<T>::takeSamples() {
  std::unique_lock lock(mutex_);
  if (!sampling_) return Value::Hash();
  // Taken and reset under one lock, so no update is lost or counted twice between two calls. The
  // truncation mark is reset as well.
  const Samples samples = std::exchange(samples_, {});
  lock.unlock();
  return statistics(samples);
}

template <typename T>
Value ValueMetric<T>::statistics(const Samples& samples) {
  Value::Hash result{{"sample_size", std::uint64_t{samples.values.size()}}};
  if (samples.truncated) result["truncated_sample_size"] = true;
  if (samples.values.empty()) return result;

  std::vector<T> sorted(samples.values.begin(), samples.values.end());
  std::sort(sorted.begin(), sorted.end());
  const std::size_t last = sorted.size() - 1;
  // A quartile lies at a quarter of the way from either end.
  const std::size_t step = last / 4;
  // Six values have last = 5, step = 1 and rest = 1: the lower quartile lies a quarter of the way
  // from the second value to the third, the upper one a quarter of the way from the fifth down to
  // the fourth.
  const int rest = static_cast<int>(last % 4);

  result["min"] = sorted.front();
  result["max"] = sorted.back();
  // An integer mean drops its fraction: 1 and 2 give 1.
  result["mean"] = static_cast<T>(std::accumulate(sorted.begin(), sorted.end(), Sum<T>{0})) /
                   static_cast<T>(sorted.size());
  // With an odd count both indices name the middle value; with four values they are 1 and 2.
  result["median"] = Between(sorted[last / 2], sorted[(last + 1) / 2], 1, 2);
  // The limit on the index matters for a single sample, where step + 1 would lie past the end.
  result["lowerQuartile"] = Between(sorted[step], sorted[std::min(step + 1, last)], rest, 4);
  result["upperQuartile"] = Between(sorted[last - step], sorted[last - std::min(step + 1, last)], rest, 4);
  return result;
}

// The member templates are defined in this file alone, so another T needs its own line here.
template class ValueMetric<float>;
template class ValueMetric<std::int64_t>;

}  // namespace qm
