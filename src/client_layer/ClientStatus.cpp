#include "client_layer/ClientStatus.h"

#include <algorithm>

#include "HintResolver/Hints.h"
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

void ClientStatus::State::update_hints(std::vector<Hint> newer, int64_t turn) {
  const std::vector<Hint> older = std::exchange(hints, std::move(newer));
  for (Hint& hint : hints) {
    const auto same =
        std::find_if(older.begin(), older.end(), [&](const Hint& old) { return old.text == hint.text; });
    if (same != older.end()) hint.turn = same->turn;
  }
  hints_turn = turn;
}

void ClientStatus::set_hints(const std::string& serial, const std::vector<std::string>& texts, int64_t turn) {
  std::vector<Hint> hints;
  for (const std::string& text : texts) hints.push_back({text, turn});
  state(serial).update_hints(std::move(hints), turn);
}

void ClientStatus::adopt_hints(const std::string& serial, int64_t turn) {
  State& common = state("");
  State& own = state(serial);
  if (common.hints_turn > own.hints_turn) own.update_hints(common.hints, turn);
  common.update_hints({}, 0);
  own.hints_turn = turn;
}

ToldHints ClientStatus::told_hints() const {
  ToldHints told;
  for (const auto& [serial, state] : states_)
    for (const Hint& hint : state.hints)
      if (qm::Hints::setsFrameRate(hint.text)) told[{serial, hint.text}] = hint.turn;
  return told;
}

void ClientStatus::remember_hints(const ToldHints& told, int64_t until) {
  for (const auto& [hint, turn] : told) {
    if (turn > until) continue;
    const auto& [serial, text] = hint;
    State& state = this->state(serial);
    state.hints.push_back({text, turn, false});
    state.hints_turn = std::max(state.hints_turn, turn);
  }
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

bool ClientStatus::accept_unseen(const std::string& serial) {
  constexpr size_t kMost = 10, kLongest = 100;
  if (serial.size() > kLongest) return false;
  return unseen_.count(serial) != 0 || (unseen_.size() < kMost && unseen_.insert(serial).second);
}

}  // namespace vesk
