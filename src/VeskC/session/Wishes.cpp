#include "VeskC/session/Wishes.h"

#include <algorithm>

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
}

void Wishes::WantMode(const Serial& serial, uint64_t set, uint64_t clear, int64_t time) {
  constexpr uint64_t kModes = eVeskPolicyFlag_HeadMountedTracking | eVeskPolicyFlag_ScreenTop;
  if (((set | clear) & kModes) == 0) return;
  if ((set & kModes) != 0) clear = kModes;  // a bit that is set names the whole mode
  Mode& mode = modes[serial];
  mode.set = static_cast<uint32_t>((mode.set & ~clear) | (set & kModes));
  mode.clear = static_cast<uint32_t>((mode.clear | clear) & kModes & ~mode.set);
  mode.time = time;
}

void Wishes::NoteUse(const std::set<std::string>& devices) {
  if (devices.empty()) return;
  const auto common = modes.extract(Serial());
  for (const std::string& serial : devices) {
    Mode& mode = modes[serial];
    if (common && common.mapped().time > mode.time) mode = common.mapped();
    if (mode.time < GetNowMicroseconds() - 1'000'000) modes.erase(serial);
  }
}

}  // namespace vesk
