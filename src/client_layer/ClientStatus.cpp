#include "client_layer/ClientStatus.h"

#include <algorithm>

#include "VeskC/VeskC.h"

namespace vesk {

uint32_t PolicyFlagOf(TrackingMode mode) {
  if (mode == TrackingMode::Hmd) return eVeskPolicyFlag_HeadMountedTracking;
  if (mode == TrackingMode::Screentop) return eVeskPolicyFlag_ScreenTop;
  return 0;
}

TrackingMode CameraWish::tracking_mode(TrackingMode present) const {
  const uint32_t flags = set_flags != 0 ? set_flags : PolicyFlagOf(present) & ~clear_flags;
  if (flags & eVeskPolicyFlag_HeadMountedTracking) return TrackingMode::Hmd;
  if (flags & eVeskPolicyFlag_ScreenTop) return TrackingMode::Screentop;
  return TrackingMode::Desktop;
}

bool ClientStatus::isSubscribedTo(uint32_t device_id) const {
  return std::find(devices.begin(), devices.end(), device_id) != devices.end();
}

const ClientStatus::State& ClientStatus::state(const std::string& serial) const {
  const auto found = states_.find(serial);
  return found == states_.end() ? states_.at("") : found->second;
}

ClientStatus::State& ClientStatus::state(const std::string& serial) {
  if (!multi_device_aware) return states_.at("");
  return states_.try_emplace(serial, State{states_.at("").images}).first->second;
}

void ClientStatus::set_images(const std::string& serial, bool wanted) {
  state(serial).images = wanted;
  if (!serial.empty()) return;
  for (auto& [name, state] : states_) state.images = wanted;
}

void ClientStatus::set_hints(const std::string& serial, std::vector<ClientHint> hints, int64_t turn) {
  state(serial).hints = std::move(hints);
  state(serial).hints_turn = turn;
}

std::optional<std::vector<ClientHint>> ClientStatus::take_common_hints(const std::string& serial,
                                                                       int64_t turn) {
  State& common = state("");
  const State old = std::exchange(common, State{common.images});
  const bool is_newer = old.hints_turn > std::exchange(state(serial).hints_turn, turn);
  return is_newer ? std::optional(old.hints) : std::nullopt;
}

/// Without those that it outdates, so that a client which repeats itself needs no more memory.
void ClientStatus::keep_waiting(CameraWish wish) {
  const auto is_outdated = [&](const CameraWish& old) {
    const bool repeats = old.set_flags == wish.set_flags && old.clear_flags == wish.clear_flags;
    return old.serial == wish.serial && old.thresholds.has_value() == wish.thresholds.has_value() &&
           (wish.names_mode() || repeats);
  };
  waiting_.erase(std::remove_if(waiting_.begin(), waiting_.end(), is_outdated), waiting_.end());
  waiting_.push_back(std::move(wish));
}

std::vector<CameraWish> ClientStatus::take_waiting(const std::string& serial) {
  const auto taken = std::stable_partition(waiting_.begin(), waiting_.end(), [&](const CameraWish& wish) {
    return !wish.serial.empty() && wish.serial != serial;
  });
  std::vector<CameraWish> wishes(taken, waiting_.end());
  waiting_.erase(taken, waiting_.end());
  return wishes;
}

}  // namespace vesk
