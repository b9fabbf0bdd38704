#pragma once

#include "config/Config.h"
#include "core_layer/CoreLayer.h"
#include "handlers/RequestHandler.h"

namespace vesk {

/// Records what a camera sees. The settings of a recording are those that the user has stored, then those of
/// the request.
class RecordingMessageHandler final : public RequestHandler {
 public:
  /// Both must outlive the handler.
  RecordingMessageHandler(CoreLayer& core, Config& config);
};

}  // namespace vesk
