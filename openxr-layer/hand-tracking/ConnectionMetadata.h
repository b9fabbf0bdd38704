#pragma once

#include <string>

#include "common/OpenXr.h"

namespace Zorvalith::OpenXR {

/// What the tracking service learns of an application: {"telemetry":{...}} with its name and version, the
/// engine it was made with and the versions of OpenXR and of this layer.
std::string BuildConnectionMetadata(const XrApplicationInfo& application);

}  // namespace Zorvalith::OpenXR
