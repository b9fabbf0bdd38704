#include "Capture/uvc/Pause.h"

#include <atomic>
#include <thread>

namespace vesk::uvc {
namespace {

std::atomic<PauseFunction> replacement = nullptr;

}  // namespace

void Pause(std::chrono::milliseconds duration) {
  if (const PauseFunction pause = replacement) return pause(duration);
  std::this_thread::sleep_for(duration);
}

PauseFunction ReplacePause(PauseFunction pause) { return replacement.exchange(pause); }

}  // namespace vesk::uvc
