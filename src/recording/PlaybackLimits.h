#pragma once

#include <cstdint>

namespace qm {

/// Playback holds whole recordings in memory. Throws when no frame can have this size, or when all would take
/// more than half of what is free.
void CheckPlaybackLimits(uint64_t frames, uint64_t rows, uint64_t columns);

}  // namespace qm
