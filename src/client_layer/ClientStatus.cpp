/*
 * Keeps what one client wants and settles which of several wishes counts. Tracking modes are
 * translated to policy bits and back, and ModeWish remembers a time for each bit, so that wishes
 * can be merged bit by bit. Images and hints are kept by serial number; the entry under the empty
 * one holds what is common and must exist, as the others start from it.
 */
#include "client_layer/ClientStatus.h"

#include <algorithm>

#include "VeskC/VeskC.h"

namespace vesk {

uint32_t PolicyFlagOf(TrackingMode mode) {
  if (mode == TrackingMode::Hmd) return eVeskPolicyFlag_HeadMountedTracking;
  if (mode == TrackingMode::Screentop) return eVeskPolicyFlag_ScreenTop;
  return 0;
}

TrackingMode TrackingModeOf(uint32_t policy) {
  if (policy & eVeskPolicyFlag_HeadMountedTracking) return TrackingMode::Hmd;
  if (policy & eVeskPolicyFlag_ScreenTop) return TrackingMode::Screentop;
  return TrackingMode::Desktop;
}

// Going through TrackingModeOf() leaves at most one mode: if both bits are set, head-mounted
// tracking wins.
ModeWish::ModeWish(uint32_t told, uint32_t set, int64_t time) : set(PolicyFlagOf(TrackingModeOf(set))) {
  for (const uint32_t bit : {eVeskPolicyFlag_HeadMountedTracking, eVeskPolicyFlag_ScreenTop})
    if (told & bit) times[bit] = time;
}

// The newer time wins for each bit, and the later call when they are equal. Returns whether at
// least one bit was taken over.
bool ModeWish::add(const ModeWish& other) {
  bool counts = false;
  for (const auto& [bit, time] : other.times) {
    int64_t& known = times.try_emplace(bit, time).first->second;
    if (time < known) continue;
    known = time;
    set = (set & ~bit) | (other.set & bit);
    counts = true;
  }
  return counts;
}

int64_t ModeWish::newest_time() const {
  int64_t newest = 0;
  for (const auto& [bit, time] : times) newest = std::max(newest, time);
  return newest;
}

bool ClientStatus::isSubscribedTo(uint32_t device_id) const {
  return std::find(devices.begin(), devices.end(), device_id) != devices.end();
}

const ClientStatus::State& ClientStatus::state(const std::string& serial) const {
  const auto found = states_.find(serial);
  return found == states_.end() ? states_.at("") : found->second;
}

// A client that doesn't tell devices apart has the common entry alone. For others, a new entry
// inherits the images wish but no hints.
ClientStatus::State& ClientStatus::state(const std::string& serial) {
  if (!multi_device_aware) return states_.at("");
  return states_.try_emplace(serial, State{states_.at("").images}).first->second;
}

void ClientStatus::set_images(const std::string& serial, bool wanted) {
  state(serial).images = wanted;
  if (!serial.empty()) return;
  for (auto& [name, state] : states_) state.images = wanted;
}

void ClientStatus::set_hints(const std::string& serial, std::vector<std::string> hints, int64_t turn) {
  state(serial).hints = std::move(hints);
  state(serial).hints_turn = turn;
}

std::optional<std::vector<std::string>> ClientStatus::take_common_hints(const std::string& serial,
                                                                        int64_t turn) {
  State& common = state("");
  // Empties the common hints but keeps the images wish. The device's turn is updated even when its
  // own hints are newer and nothing is returned.
  const State old = std::exchange(common, State{common.images});
  const bool is_newer = old.hints_turn > std::exchange(state(serial).hints_turn, turn);
  return is_newer ? std::optional(old.hints) : std::nullopt;
}

}  // namespace vesk
