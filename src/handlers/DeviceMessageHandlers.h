#pragma once

#include <memory>

#include "Capture/fake/DeviceManager.h"
#include "core_layer/CoreLayer.h"
#include "handlers/RequestHandler.h"

namespace vesk {

/// Restarts cameras.
class DeviceMessageHandler final : public RequestHandler {
 public:
  explicit DeviceMessageHandler(CoreLayer& core);
};

/// Adds and removes cameras that play a recording.
class FakeDeviceMessageHandler final : public RequestHandler {
 public:
  /// Without a manager both requests are refused.
  explicit FakeDeviceMessageHandler(std::shared_ptr<fake::DeviceManager> devices);
};

}  // namespace vesk
