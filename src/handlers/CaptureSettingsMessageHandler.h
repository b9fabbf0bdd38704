#pragma once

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

}  // namespace vesk
