#pragma once

#include <optional>
#include <string>

namespace vesk::platform {

/// An environment variable, or nothing when it is not set.
std::optional<std::string> EnvironmentVariable(const char* name);

/// Whether this process is the tracking service in the background: `OSTREL_IS_SERVICE` decides with "1" or
/// "0", otherwise the argument `--bg`. May be asked before `main`.
bool IsService();

}  // namespace vesk::platform
