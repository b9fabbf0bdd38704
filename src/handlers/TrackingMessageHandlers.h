#pragma once

#include "client_layer/events/IClientLayer.h"
#include "handlers/RequestHandler.h"

namespace vesk {

/// Tells how long the models take, switches auto exposure and the models, and examines hand poses.
class HandTrackerMessageHandler final : public RequestHandler {
 public:
  explicit HandTrackerMessageHandler(IClientLayer& clients);
};

/// Tells how many frames have been tracked, how fast and how late.
class TrackingRunnerMessageHandler final : public RequestHandler {
 public:
  TrackingRunnerMessageHandler();
};

}  // namespace vesk
