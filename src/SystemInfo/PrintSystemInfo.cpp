/*
 * Logs the facts about the platform and the processor one by one, then tells for two environment
 * variables whether each is set and whether its path exists.
 */
#include "SystemInfo/PrintSystemInfo.h"

#include <filesystem>
#include <string>

#include "log/Log.h"
#include "platform/Environment.h"
#include "platform/Machine.h"

namespace qm {

void PrintSystemInfo() {
  using namespace vesk::platform;
  VESK_LOG_INFO(console, "Platform Name: {}", PlatformName());
  VESK_LOG_INFO(console, "OS Version: {} / {}", OsVersionName(), KernelVersion());
  VESK_LOG_INFO(console, "CPU Manufacturer: {}", CpuManufacturer());
  VESK_LOG_INFO(console, "CPU Model: {}", CpuModel());
  for (const char* name : {"TMPDIR", "HOME"}) {
    const auto value = EnvironmentVariable(name);
    if (!value) {
      VESK_LOG_INFO(console, "Environment var {} not defined", name);
      continue;
    }
    // Passing an error code picks the overload that returns false on failure instead of throwing,
    // so the loop goes on to the next variable.
    std::error_code closed;  // a folder that can't be examined counts as missing
    const bool exists = std::filesystem::exists(*value, closed);
    VESK_LOG_INFO(console, "Environment var {} is {} ({})", name, *value,
                  exists ? "exists" : "doesn't exist");
  }
}

}  // namespace qm
