/*
 * Hands the text to the notification sender of the current server host and returns false when
 * there is no host to take it.
 */
#include "Streaming/Notify.h"

#include "Streaming/BroadcastServerHost.h"

namespace vesk {

bool Notify(const std::string& text, bool error) {
  const BroadcastServerHost* host = BroadcastServerHost::Instance();
  if (host) host->GetNotificationSender()->SendNotification(text, error);
  return host != nullptr;
}

}  // namespace vesk
