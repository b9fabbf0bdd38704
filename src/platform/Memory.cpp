/*
 * Reads the available memory from the kernel's text file and offers a memory resource that maps
 * and unmaps pages directly.
 */
#include "platform/Memory.h"

#include <sys/mman.h>

#include <fstream>
#include <limits>
#include <new>
#include <string>

namespace vesk::platform {
namespace {

// Every allocation is a mapping of its own. Mappings start at a page boundary, which covers any
// alignment up to a page, so that argument is ignored.
class Pages final : public std::pmr::memory_resource {
  void* do_allocate(size_t size, size_t /*alignment*/) override {
    void* const pages = ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (pages == MAP_FAILED) throw std::bad_alloc();
    return pages;
  }
  void do_deallocate(void* pages, size_t size, size_t /*alignment*/) override { ::munmap(pages, size); }
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

}  // namespace

uint64_t AvailableMemory() {
  std::ifstream file("/proc/meminfo");
  std::string name;
  // Reads a name and a number per line and skips the rest, such as the unit. A value of 2048
  // becomes 2097152 bytes.
  for (uint64_t kibibytes; file >> name >> kibibytes; file.ignore(std::numeric_limits<int>::max(), '\n')) {
    if (name == "MemAvailable:") return kibibytes * 1024;
  }
  return std::numeric_limits<uint64_t>::max();  // unknown: nothing to hold anybody to
}

std::pmr::memory_resource& SystemPages() {
  static auto& pages = *new Pages;  // threads may give memory back while the process ends
  return pages;
}

}  // namespace vesk::platform
