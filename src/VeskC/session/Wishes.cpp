/*
 * Keeps image and tracking-mode wishes as plain state, without taking the mutex itself. Image
 * wishes are a default with exceptions per device. Mode wishes are a list, oldest first, from
 * which WantMode drops what a new one replaces; NoteUse passes the list through WantMode again,
 * less what has been saved.
 */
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
}

void Wishes::WantMode(const Serial& serial, uint64_t set, uint64_t clear, int64_t time) {
  constexpr uint32_t kModes = eVeskPolicyFlag_HeadMountedTracking | eVeskPolicyFlag_ScreenTop;
  const Mode mode{serial, kModes & static_cast<uint32_t>(set), kModes & static_cast<uint32_t>(clear), time};
  if ((mode.set | mode.clear) == 0) return;
  // Setting a mode, or clearing both bits, settles the mode and replaces all earlier wishes for
  // this serial. Clearing one bit replaces only its exact repeat, since the earlier wishes still
  // count.
  const bool names_mode = mode.set != 0 || mode.clear == kModes;
  const auto is_outdated = [&](const Mode& old) {
    return old.serial == serial && (names_mode || (old.set == mode.set && old.clear == mode.clear));
  };
  modes.erase(std::remove_if(modes.begin(), modes.end(), is_outdated), modes.end());
  modes.push_back(mode);
}

void Wishes::NoteUse(const std::set<std::string>& devices, int64_t saved) {
  if (devices.empty()) return;
  // The list is emptied first because WantMode appends to it during the loop. A wish without a
  // serial is split into one for each device.
  for (const Mode& mode : std::exchange(modes, {}))
    for (const std::string& serial : mode.serial ? std::set{*mode.serial} : devices)
      if (mode.time > saved || devices.count(serial) == 0) WantMode(serial, mode.set, mode.clear, mode.time);
}

}  // namespace vesk
