#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Metrics/ScopeTiming.h"

namespace vesk {

/// The timings of one thread's named scopes. Scopes nest, and a name counts anew inside every other scope.
class ScopeTimingRegistry {
 public:
  /// The calling thread's registry.
  static ScopeTimingRegistry& instance();

  /// Opens a scope inside the innermost open one. The window is fixed when a scope is opened for the first
  /// time.
  void begin(std::string_view name, std::size_t window);
  /// Closes the innermost open scope. Throws when none is open.
  void end();

  /// A line of titles and one for each scope, each before the scopes inside it, in the order of their first
  /// opening. Times are in milliseconds.
  std::vector<std::string> table() const;

  /// Writes the table to the "performance" log.
  void report() const;

 private:
  struct Scope {
    std::string name;
    ScopeTiming timing{0};
    Scope* parent = nullptr;
    std::vector<std::unique_ptr<Scope>> children;
  };

  static void addRows(const Scope& scope, int depth, std::vector<std::string>& table);

  Scope root_;
  Scope* current_ = &root_;
};

/// Measures the time until the end of the surrounding block.
class ScopedTiming {
 public:
  ScopedTiming(std::string_view name, std::size_t window) {
    ScopeTimingRegistry::instance().begin(name, window);
  }
  ~ScopedTiming() { ScopeTimingRegistry::instance().end(); }
  ScopedTiming(const ScopedTiming&) = delete;
  ScopedTiming& operator=(const ScopedTiming&) = delete;
};

}  // namespace vesk
