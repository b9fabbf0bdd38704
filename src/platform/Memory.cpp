#include "platform/Memory.h"

#include <fstream>
#include <limits>
#include <string>

namespace vesk::platform {

uint64_t AvailableMemory() {
  std::ifstream file("/proc/meminfo");
  std::string name;
  for (uint64_t kibibytes; file >> name >> kibibytes; file.ignore(std::numeric_limits<int>::max(), '\n')) {
    if (name == "MemAvailable:") return kibibytes * 1024;
  }
  return std::numeric_limits<uint64_t>::max();  // unknown: nothing to hold anybody to
}

}  // namespace vesk::platform
