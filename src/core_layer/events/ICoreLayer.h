#pragma once

#include <chrono>
#include <memory>

#include "core_layer/events/CoreEvents.h"

namespace vesk {

/// The core layer as the client layer sees it: two queues. One thread pops, any may push.
class ICoreLayer {
 public:
  virtual ~ICoreLayer() = default;
  /// The oldest report; waits for one up to the timeout, then answers an empty pointer.
  virtual std::shared_ptr<const CoreEventOut> PopOutputEvent(std::chrono::milliseconds timeout) = 0;
  /// Ends the wait for a report, if somebody waits.
  virtual void EndWait() = 0;
  virtual void PushInputEvent(std::shared_ptr<const CoreEventIn> event) = 0;
};

}  // namespace vesk
