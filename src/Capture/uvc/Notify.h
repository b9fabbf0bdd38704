#pragma once

#include <memory>
#include <string>

#include "Streaming/Senders.h"

namespace vesk::uvc {

/// Tells the user, through the control channel, what a camera is doing or needs. False while there is no
/// control channel. Any thread may call it.
bool Notify(const std::string& text, bool error);

/// Where `Notify` sends: the server assembly sets the control server's sender when that starts, and an empty
/// pointer when it stops.
void SetNotificationSender(std::shared_ptr<INotificationSender> sender);

}  // namespace vesk::uvc
