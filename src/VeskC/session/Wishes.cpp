#include "VeskC/session/Wishes.h"

#include <algorithm>
#include <utility>

#include "Metrics/Clock.h"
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
  session_time = GetNowMicroseconds();
}

void Wishes::WantMode(const Serial& serial, uint32_t set, uint32_t clear) {
  constexpr uint32_t kModes = eVeskPolicyFlag_HeadMountedTracking | eVeskPolicyFlag_ScreenTop;
  set &= kModes;
  clear &= kModes;
  if ((set | clear) == 0) return;
  const bool names_mode = set != 0 || clear == kModes;
  const auto is_outdated = [&](const Mode& old) {
    return old.serial == serial && (names_mode || (old.set == set && old.clear == clear));
  };
  modes.erase(std::remove_if(modes.begin(), modes.end(), is_outdated), modes.end());
  modes.push_back({serial, set, clear, GetNowMicroseconds()});
}

bool Wishes::IsWaiting(const Mode& mode) const {
  return std::none_of(devices.begin(), devices.end(), [&](const auto& device) {
    const auto& [serial, known] = device;
    return (!mode.serial || *mode.serial == serial) && known.last_frame >= mode.time;
  });
}

int64_t Wishes::FirstTold(const Serial& serial, const std::string& hint) const {
  for (const auto& [device, told] : hints) {
    const auto same = told.find(hint);
    if (same == told.end()) continue;
    // Only the service before this one knew which device was meant when none was named.
    const bool may_be_meant = (!device || !serial) && same->second < session_time;
    if (device == serial || may_be_meant) return same->second;
  }
  return GetNowMicroseconds();
}

}  // namespace vesk
