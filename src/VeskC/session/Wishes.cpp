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
  last_use = std::min<int64_t>(last_use, lost_time);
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

std::vector<int64_t> Wishes::WantHints(const Serial& serial, const std::vector<std::string>& texts) {
  // Only the service knows which device is meant where none is named.
  const auto is_other = [&](const Hint& old) { return old.serial && serial && old.serial != serial; };
  const auto replaced = std::stable_partition(hints.begin(), hints.end(), is_other);
  const std::vector<Hint> older(replaced, hints.end());
  hints.erase(replaced, hints.end());

  std::vector<int64_t> times;
  for (const std::string& text : texts) {
    const auto same =
        std::find_if(older.begin(), older.end(), [&](const Hint& old) { return old.text == text; });
    times.push_back(same == older.end() ? GetNowMicroseconds() : same->time);
    hints.push_back({serial, text, times.back()});
  }
  const bool is_repetition =
      std::any_of(times.begin(), times.end(), [this](int64_t time) { return time < session_time; });
  return is_repetition ? times : std::vector<int64_t>();
}

}  // namespace vesk
