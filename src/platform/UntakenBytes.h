#pragma once

#include <linux/sockios.h>
#include <sys/ioctl.h>

namespace vesk::platform {

/// The io control command that asks how much of what was written to a socket its peer hasn't taken yet.
struct UntakenBytes {
  int name() const { return SIOCOUTQ; }
  void* data() { return &count; }

  int count = 0;
};

}  // namespace vesk::platform
