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
  for (auto& [name, device] : devices) {
    device.images.reset();
    for (Message::Message& waiting : device.waiting) {  // what was wanted of this one is out of date
      Message::Request& request = *waiting.mutable_request();
      request.set_policy_set(request.policy_set() & ~eVeskPolicyFlag_Images);
      request.set_policy_clear(request.policy_clear() & ~eVeskPolicyFlag_Images);
    }
  }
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
  const uint32_t old_set = older->request().policy_set();
  const uint32_t old_clear = older->request().policy_clear();
  *older = request;
  if (request.request().type() == Message::Request::Policy) {
    const uint32_t set = request.request().policy_set();
    const uint32_t clear = request.request().policy_clear();
    older->mutable_request()->set_policy_set(set | (old_set & ~clear));
    older->mutable_request()->set_policy_clear(clear | (old_clear & ~set));
  }
  return true;
}

}  // namespace vesk
