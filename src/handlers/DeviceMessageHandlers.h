#pragma once

#include <memory>

#include "Capture/fake/DeviceManager.h"
#include "client_layer/events/IClientLayer.h"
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
  /// Without a manager both requests are refused. The layers must outlive the handler.
  FakeDeviceMessageHandler(std::shared_ptr<fake::DeviceManager> devices, const CoreLayer& core,
                           const IClientLayer& clients);
};

}  // namespace vesk
