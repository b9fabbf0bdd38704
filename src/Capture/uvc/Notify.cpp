#include "Capture/uvc/Notify.h"

#include "Streaming/BroadcastServerHost.h"

namespace vesk::uvc {

bool Notify(const std::string& text, bool error) {
  const BroadcastServerHost* host = BroadcastServerHost::Instance();
  if (host) host->GetNotificationSender()->SendNotification(text, error);
  return host != nullptr;
}

}  // namespace vesk::uvc
