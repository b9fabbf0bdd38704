#include "VeskC/session/Wishes.h"

#include <algorithm>
#include <utility>

#include "VeskC/VeskC.h"

namespace vesk {

void Wishes::WantImages(const Serial& serial, uint64_t set, uint64_t clear) {
  if (((set | clear) & eVeskPolicyFlag_Images) == 0) return;
  const bool wanted = set & eVeskPolicyFlag_Images;
  if (serial) {
    const auto device = devices.find(*serial);
    if (device != devices.end()) device->second.images = wanted;
    return;
  }
  images = images_told = wanted;
  for (auto& [name, device] : devices) device.images.reset();
}

bool Wishes::WantsImages(const std::string& serial) const {
  const auto device = devices.find(serial);
  return device == devices.end() ? images : device->second.images.value_or(images);
}

void Wishes::BeginSession() {
  // Where devices differ, each is told by itself.
  images_told = images && std::none_of(devices.begin(), devices.end(),
                                       [](const auto& entry) { return entry.second.images == false; });
  for (auto& [serial, device] : devices) device.listed = false;
}

bool Wishes::KeepWaiting(const Message::Message& request) {
  if (!request.has_device_serial()) return false;
  const auto device = devices.find(request.device_serial());
  if (device == devices.end() || device->second.listed) return false;

  // The newest of each kind will do. Of policy bits, each is a wish by itself, and none at all is a question.
  const auto kind = [](const Message::Request& asked) {
    return std::pair(asked.type(), (asked.policy_set() | asked.policy_clear()) != 0);
  };
  std::vector<Message::Message>& waiting = device->second.waiting;
  const auto older = std::find_if(waiting.begin(), waiting.end(), [&](const Message::Message& other) {
    return kind(other.request()) == kind(request.request());
  });
  if (older == waiting.end()) {
    waiting.push_back(request);
    return true;
  }
  const Message::Request before = older->request();
  *older = request;
  Message::Request& merged = *older->mutable_request();
  if (merged.type() != Message::Request::Policy) return true;
  merged.set_policy_set(merged.policy_set() | (before.policy_set() & ~merged.policy_clear()));
  merged.set_policy_clear(merged.policy_clear() | (before.policy_clear() & ~request.request().policy_set()));
  return true;
}

}  // namespace vesk
