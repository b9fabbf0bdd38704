#pragma once

#include <string>

namespace vesk::platform {

/// Names the calling thread for debuggers and profilers. The system keeps the first 15 characters.
void SetThreadName(const std::string& name);

}  // namespace vesk::platform
