#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace vesk {

/// Handlers in the order of their registration. Whoever asks them takes a copy, so that the list may change
/// while they work.
template <typename Handler>
class HandlerList {
 public:
  void add(std::shared_ptr<Handler> handler) {
    const std::lock_guard lock(mutex_);
    handlers_.push_back(std::move(handler));
  }
  void remove(const std::shared_ptr<Handler>& handler) {
    const std::lock_guard lock(mutex_);
    const auto found = std::find(handlers_.begin(), handlers_.end(), handler);
    if (found != handlers_.end()) handlers_.erase(found);
  }
  std::vector<std::shared_ptr<Handler>> copy() const {
    const std::lock_guard lock(mutex_);
    return handlers_;
  }

 private:
  mutable std::mutex mutex_;
  std::vector<std::shared_ptr<Handler>> handlers_;
};

}  // namespace vesk
