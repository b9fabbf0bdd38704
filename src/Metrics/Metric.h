#pragma once

#include <string>

#include "utility/Value.h"

namespace qm {

/// One measured quantity of a component. The component updates it from its own threads, the statistics thread
/// prints it. Every operation may be called from any thread.
///
/// A metric is disabled until somebody wants it, and then costs next to nothing.
class Metric {
 public:
  virtual ~Metric() = default;

  virtual void enable() = 0;
  /// Keeps what was measured.
  virtual void disable() = 0;
  virtual bool isEnabled() const = 0;

  /// The last value: null before the first, an empty hash while disabled.
  virtual vesk::Value toValue() const = 0;
  /// "Disabled", or the last value with its unit.
  virtual std::string toString() const = 0;
};

}  // namespace qm
