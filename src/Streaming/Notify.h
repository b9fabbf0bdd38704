#pragma once

#include <string>

namespace vesk {

/// Tells the user, through the control channel, what the service is doing or needs. False when the service
/// has no control channel. Any thread may call it.
bool Notify(const std::string& text, bool error);

}  // namespace vesk
