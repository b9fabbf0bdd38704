#pragma once

#include <vector>

#include "common/OpenXr.h"

namespace Zorvalith::OpenXR {

/// What became of the extensions that an application enables.
struct ExtensionNegotiation {
  bool isEnabled;  ///< some are the layer's
  XrResult result;
};

/// Takes the layer's own extensions out of the list and adds what the layer needs of the runtime.
ExtensionNegotiation NegotiateExtensions(std::vector<const char*>& extensions);

}  // namespace Zorvalith::OpenXR
