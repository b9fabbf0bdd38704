#pragma once

#include <chrono>

namespace vesk::uvc {

/// Gives a camera time to answer, erase or restart. Every wait of this kind goes through here.
void Pause(std::chrono::milliseconds duration);

/// Lets tests wait in their own way; null restores the real waiting. Returns what was set before.
using PauseFunction = void (*)(std::chrono::milliseconds);
PauseFunction ReplacePause(PauseFunction pause);

}  // namespace vesk::uvc
