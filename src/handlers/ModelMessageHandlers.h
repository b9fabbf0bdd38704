#pragma once

#include "core_layer/CoreLayer.h"
#include "handlers/RequestHandler.h"

namespace vesk {

/// Tells what clients have asked of a device's model, and which of it is heeded.
class HintsMessageHandler final : public RequestHandler {
 public:
  explicit HintsMessageHandler(CoreLayer& core);
};

/// Tells which models a device runs.
class ModelInfoMessageHandler final : public RequestHandler {
 public:
  explicit ModelInfoMessageHandler(CoreLayer& core);
};

}  // namespace vesk

namespace qm {

/// Chooses the model of a device, or several that run side by side.
class MultiModelMessageHandler final : public vesk::RequestHandler {
 public:
  explicit MultiModelMessageHandler(vesk::CoreLayer& core);
};

}  // namespace qm
