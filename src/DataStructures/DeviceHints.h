#pragma once

#include <string>
#include <utility>
#include <vector>

namespace vesk {

/// What the clients of a device hint at, in their order.
struct DeviceHints {
  DeviceHints() = default;
  DeviceHints(std::vector<std::string> all) : requested(all), valid(std::move(all)) {}

  std::vector<std::string> requested;
  /// Without those about the frame rate that are older than the rate which a user has chosen.
  std::vector<std::string> valid;

  friend bool operator==(const DeviceHints& a, const DeviceHints& b) {
    return a.requested == b.requested && a.valid == b.valid;
  }
  friend bool operator!=(const DeviceHints& a, const DeviceHints& b) { return !(a == b); }
};

}  // namespace vesk
