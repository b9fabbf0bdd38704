#pragma once

#include <cstdint>
#include <memory_resource>

namespace vesk::platform {

/// The bytes that programs can still take without making the machine swap.
uint64_t AvailableMemory();

/// Gives memory straight from the system and back to it. For large blocks that would otherwise stay in the
/// heap of an application after a rare need.
std::pmr::memory_resource& SystemPages();

}  // namespace vesk::platform
