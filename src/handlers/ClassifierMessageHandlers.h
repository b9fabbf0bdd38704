#pragma once

#include "handlers/RequestHandler.h"

namespace vesk {

/// Tells clients that the service doesn't give out how sure the model is of a hand.
class ConfidenceValuesMessageHandler final : public RequestHandler {
 public:
  ConfidenceValuesMessageHandler();
};

/// Tells clients that they can't choose how sure the model must be of a hand.
class InitKillThresholdMessageHandler final : public RequestHandler {
 public:
  InitKillThresholdMessageHandler();
};

}  // namespace vesk
