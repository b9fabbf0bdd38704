#pragma once

#include <cstdint>

namespace vesk::platform {

/// The bytes that programs can still take without making the machine swap.
uint64_t AvailableMemory();

}  // namespace vesk::platform
