#pragma once

#include <sys/ioctl.h>

namespace vesk::platform {

/// The io control command that keeps a socket out of the programs that this process starts.
struct CloseOnExec {
  int name() const { return FIOCLEX; }
  void* data() { return nullptr; }
};

}  // namespace vesk::platform
