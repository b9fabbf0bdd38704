#pragma once

#include "handlers/RequestHandler.h"

namespace vesk {

/// Tells clients where the service and its settings are.
class ResourceMessageHandler final : public RequestHandler {
 public:
  ResourceMessageHandler();
};

}  // namespace vesk
