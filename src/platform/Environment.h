#pragma once

#include <optional>
#include <string>

namespace vesk::platform {

/// An environment variable, or nothing when it is not set.
std::optional<std::string> EnvironmentVariable(const char* name);

/// Whether this process is the tracking service in the background, which has folders of its own:
/// `OSTREL_IS_SERVICE` decides with "1" or "0", otherwise whether `BecomeService` was called.
bool IsService();
/// Only for the service's program, before anything is logged or read from a settings folder.
void BecomeService();

}  // namespace vesk::platform
