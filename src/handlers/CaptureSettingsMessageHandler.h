#pragma once

#include "client_layer/events/IClientLayer.h"
#include "core_layer/CoreLayer.h"
#include "handlers/RequestHandler.h"

namespace vesk {

/// Reads and changes how the cameras see and where they are mounted.
///
/// A change of gain, exposure or pulse width reaches the camera a little later; questions answer what the
/// camera had last.
class CaptureSettingsMessageHandler final : public RequestHandler {
 public:
  explicit CaptureSettingsMessageHandler(CoreLayer& core);
};

/// Chooses how many frames a camera takes, which clients' hints do, too.
class FrameRateHandler final : public RequestHandler {
 public:
  FrameRateHandler(const CoreLayer& core, IClientLayer& clients);
};

}  // namespace vesk
