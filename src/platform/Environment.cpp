#include "platform/Environment.h"

#include <cstdlib>
#include <fstream>

namespace vesk::platform {

std::optional<std::string> EnvironmentVariable(const char* name) {
  const char* value = std::getenv(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

bool IsService() {
  const auto decision = EnvironmentVariable("OSTREL_IS_SERVICE");
  if (decision == "1") return true;
  if (decision == "0") return false;

  std::ifstream arguments("/proc/self/cmdline", std::ios::binary);
  for (std::string argument; std::getline(arguments, argument, '\0');) {
    if (argument == "--bg") return true;
  }
  return false;
}

}  // namespace vesk::platform
