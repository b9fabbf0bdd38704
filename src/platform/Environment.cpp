/*
 * Reads environment variables as copies and combines one of them with a process-wide flag.
 */
#include "platform/Environment.h"

#include <atomic>
#include <cstdlib>

namespace vesk::platform {
namespace {

std::atomic<bool> is_service = false;

}  // namespace

std::optional<std::string> EnvironmentVariable(const char* name) {
  const char* value = std::getenv(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

bool IsService() {
  const auto decision = EnvironmentVariable("OSTREL_IS_SERVICE");
  // Any other value, such as "yes", counts like an unset variable and leaves the decision to the
  // flag.
  return decision == "1" || (decision != "0" && is_service);
}

void BecomeService() { is_service = true; }

}  // namespace vesk::platform
