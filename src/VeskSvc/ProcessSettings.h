#pragma once

#include <cstdint>
#include <string>

namespace vesk {

/// How the service's process runs among the others.
struct ProcessSettings {
  int32_t process_niceness =
      5;  ///< 1 idle, 2 and 3 below and at normal, 4 to 6 ever higher; others: as it is
  int32_t cpu_affinity_mask = 0;  ///< one bit for each processor it may use, -1 for all; 0: as it is
};

/// Reads a service configuration file. Throws when it is missing or doesn't fit.
ProcessSettings ReadProcessSettings(const std::string& path);

/// For the calling thread and all that it will start. What the system refuses is logged.
void Apply(const ProcessSettings& settings);

}  // namespace vesk
