#include "Capture/uvc/Notify.h"

#include <atomic>
#include <utility>

namespace vesk::uvc {
namespace {

std::shared_ptr<INotificationSender> current_sender;  // reached through the atomic functions only

}  // namespace

void Notify(const std::string& text, bool error) {
  if (const auto sender = std::atomic_load(&current_sender)) sender->SendNotification(text, error);
}

void SetNotificationSender(std::shared_ptr<INotificationSender> sender) {
  std::atomic_store(&current_sender, std::move(sender));
}

}  // namespace vesk::uvc
