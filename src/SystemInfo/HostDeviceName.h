#pragma once

#include <string>

namespace qm {

/// The headset that the service runs in; computers have none.
inline std::string GetHostDeviceName() { return "N/A"; }

}  // namespace qm
