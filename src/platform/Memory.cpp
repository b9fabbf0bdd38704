#include "platform/Memory.h"

#include <sys/mman.h>

#include <algorithm>
#include <fstream>
#include <limits>
#include <new>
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

std::shared_ptr<uint8_t> AllocatePages(uint64_t size) {
  size = std::max<uint64_t>(size, 1);
  void* pages =
      ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (pages == MAP_FAILED) throw std::bad_alloc();
  return {static_cast<uint8_t*>(pages), [size](uint8_t* start) { ::munmap(start, size); }};
}

}  // namespace vesk::platform
