#pragma once

#include <cstdint>
#include <memory>

namespace vesk::platform {

/// The bytes that programs can still take without making the machine swap.
uint64_t AvailableMemory();

/// Zeros that take memory only where they are written, and go back to the system with the last pointer.
/// Throws std::bad_alloc.
std::shared_ptr<uint8_t> AllocatePages(uint64_t size);

}  // namespace vesk::platform
