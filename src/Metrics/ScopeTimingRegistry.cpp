/*
 * Builds a tree of timed scopes for each thread and prints it as a table. begin steps down to a
 * child of the current scope and end steps back to its parent, so the calls must pair up. No lock
 * is needed, but a report covers the calling thread's scopes alone.
 */
#include "Metrics/ScopeTimingRegistry.h"

#include <algorithm>
#include <stdexcept>

#include "log/Log.h"

namespace vesk {
namespace {

double Milliseconds(ScopeTiming::Duration duration) {
  // Cuts to whole microseconds first, so 1,234,567 ns become 1.234.
  return static_cast<double>(std::chrono::duration_cast<std::chrono::microseconds>(duration).count()) / 1000;
}

}  // namespace

ScopeTimingRegistry& ScopeTimingRegistry::instance() {
  static thread_local ScopeTimingRegistry registry;
  return registry;
}

void ScopeTimingRegistry::begin(std::string_view name, std::size_t window) {
  auto& siblings = current_->children;
  auto scope =
      std::find_if(siblings.begin(), siblings.end(), [name](const auto& s) { return s->name == name; });
  if (scope == siblings.end()) {
    // Scopes are held by pointer so that their addresses survive the growth of the list;
    // `current_` and each child's `parent` rely on that.
    siblings.push_back(std::make_unique<Scope>(Scope{std::string(name), ScopeTiming(window), current_, {}}));
    // Adding to the vector may have invalidated the iterator.
    scope = std::prev(siblings.end());
  }
  current_ = scope->get();
  current_->timing.start();
}

void ScopeTimingRegistry::end() {
  // The root stands for "nothing open". It has no parent, so stepping up from it would leave
  // `current_` null.
  if (current_ == &root_) throw std::out_of_range("No timing scope is open");
  current_->timing.stop();
  current_ = current_->parent;
}

std::vector<std::string> ScopeTimingRegistry::table() const {
  std::vector<std::string> table{
      fmt::format("{:<40}{:<12}{:<12}{:<12}{:<12}", "Scope", "Average", "Min", "Max", "Deviation")};
  for (const auto& scope : root_.children) addRows(*scope, 0, table);
  return table;
}

void ScopeTimingRegistry::addRows(const Scope& scope, int depth, std::vector<std::string>& table) {
  const ScopeTiming& timing = scope.timing;
  // Three spaces for each level of nesting. The widths are minimums, so a longer name isn't cut
  // but pushes its row's numbers to the right.
  table.push_back(fmt::format("{:<40}{:<12.6g}{:<12.6g}{:<12.6g}{:<12.6g}",
                              std::string(3 * depth, ' ') + scope.name, Milliseconds(timing.mean()),
                              Milliseconds(timing.min()), Milliseconds(timing.max()),
                              Milliseconds(timing.deviation())));
  for (const auto& child : scope.children) addRows(*child, depth + 1, table);
}

void ScopeTimingRegistry::report() const {
  auto& logger = zorvalith::log::performance_logger();
  if (!logger.should_log(zorvalith::log::Level::info)) return;
  for (const std::string& line : table()) logger.log(zorvalith::log::Level::info, line);
}

}  // namespace vesk
