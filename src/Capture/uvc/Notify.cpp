#include "Capture/uvc/Notify.h"

#include <atomic>
#include <utility>

namespace vesk::uvc {
namespace {

std::shared_ptr<INotificationSender> current_sender;  // reached through the atomic functions only

}  // namespace

bool Notify(const std::string& text, bool error) {
  const auto sender = std::atomic_load(&current_sender);
  if (sender) sender->SendNotification(text, error);
  return sender != nullptr;
}

void SetNotificationSender(std::shared_ptr<INotificationSender> sender) {
  std::atomic_store(&current_sender, std::move(sender));
}

}  // namespace vesk::uvc
