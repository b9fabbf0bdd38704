#pragma once

#include <string>

namespace vesk::uvc {

/// Tells the user, through the control channel, what a camera is doing or needs. False when the service has
/// no control channel. Any thread may call it.
bool Notify(const std::string& text, bool error);

}  // namespace vesk::uvc
