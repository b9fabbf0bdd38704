#include "client_layer/ClientStatus.h"

#include <algorithm>
#include <utility>

#include "VeskC/VeskC.h"
#include "log/Log.h"

namespace vesk {
namespace {

constexpr uint32_t kModeFlags = eVeskPolicyFlag_HeadMountedTracking | eVeskPolicyFlag_ScreenTop;

TrackingMode ModeOf(uint32_t flags) {
  if (flags & eVeskPolicyFlag_HeadMountedTracking) return TrackingMode::Hmd;
  if (flags & eVeskPolicyFlag_ScreenTop) return TrackingMode::Screentop;
  return TrackingMode::Desktop;
}

}  // namespace

uint32_t PolicyFlagOf(TrackingMode mode) {
  if (mode == TrackingMode::Hmd) return eVeskPolicyFlag_HeadMountedTracking;
  if (mode == TrackingMode::Screentop) return eVeskPolicyFlag_ScreenTop;
  return 0;
}

std::optional<TrackingMode> WaitingWishes::tracking_mode() const {
  if (((set_flags | clear_flags) & kModeFlags) == 0) return std::nullopt;
  return ModeOf(set_flags);
}

void WaitingWishes::add(WaitingWishes later) {
  set_flags = (set_flags & ~later.clear_flags) | later.set_flags;
  clear_flags = (clear_flags & ~later.set_flags) | later.clear_flags;
  if (later.hints) hints = std::move(later.hints);
  if (later.thresholds) thresholds = later.thresholds;
}

const ClientStatus::ClientDeviceState* ClientStatus::find_state(DeviceId device_id) const {
  if (!multi_device_aware || !device_id) return &default_state_;
  const auto found = device_states_.find(*device_id);
  return found == device_states_.end() ? nullptr : &found->second;
}

ClientStatus::ClientDeviceState* ClientStatus::find_state(DeviceId device_id) {
  return const_cast<ClientDeviceState*>(std::as_const(*this).find_state(device_id));
}

void ClientStatus::set_device(uint32_t device_id, const std::string& serial) {
  if (!multi_device_aware) {
    default_state_.serial = serial;
    return;
  }
  const auto [entry, is_new] = device_states_.try_emplace(device_id);
  ClientDeviceState& state = entry->second;
  if (is_new) {
    state.images = default_state_.images;
  } else if (state.serial != serial) {
    VESK_LOG_ERROR(console, "Device serial number changed! device-id {} serial {} -> {}", device_id,
                   state.serial, serial);
  }
  state.serial = serial;
}

void ClientStatus::move_device(uint32_t device_id, uint32_t new_id) {
  auto state = device_states_.extract(device_id);
  if (!state) return;
  state.key() = new_id;
  device_states_.insert(std::move(state));
}

std::string ClientStatus::serial(DeviceId device_id) const {
  const ClientDeviceState* state = find_state(device_id);
  return state ? state->serial : "";
}

bool ClientStatus::has_used(const std::string& serial) const {
  return std::any_of(device_states_.begin(), device_states_.end(),
                     [&](const auto& entry) { return entry.second.serial == serial; });
}

bool ClientStatus::images(DeviceId device_id) const {
  const ClientDeviceState* state = find_state(device_id);
  return state && state->images;
}

void ClientStatus::set_images(bool wanted, DeviceId device_id) {
  if (ClientDeviceState* state = find_state(device_id)) state->images = wanted;
  if (device_id) return;
  for (auto& [id, state] : device_states_) state.images = wanted;
}

std::vector<std::string> ClientStatus::hints(uint32_t device_id) const {
  const ClientDeviceState* state = find_state(device_id);
  return state && state->hints ? *state->hints : std::vector<std::string>();
}

std::optional<std::vector<std::string>> ClientStatus::set_hints(DeviceId device_id,
                                                                std::vector<std::string> hints) {
  ClientDeviceState* state = find_state(device_id);
  return state ? std::exchange(state->hints, std::move(hints)) : std::nullopt;
}

uint64_t ClientStatus::hints_turn(uint32_t device_id) const {
  const ClientDeviceState* state = find_state(device_id);
  return state ? state->hints_turn : 0;
}

void ClientStatus::set_hints_turn(DeviceId device_id, uint64_t turn) {
  if (ClientDeviceState* state = find_state(device_id)) state->hints_turn = turn;
}

std::optional<TrackingMode> ClientStatus::requested_tracking_mode(DeviceId device_id, uint32_t set,
                                                                  uint32_t clear) const {
  const ClientDeviceState* state = find_state(device_id);
  if (!state || ((set | clear) & kModeFlags) == 0) return std::nullopt;

  return ModeOf((state->mode_flags | set) & ~clear);
}

void ClientStatus::apply_tracking_mode_flags(DeviceId device_id, uint32_t set, uint32_t clear) {
  ClientDeviceState* state = find_state(device_id);
  if (state) state->mode_flags = (state->mode_flags | (set & kModeFlags)) & ~clear;
}

bool ClientStatus::set_tracking_mode(DeviceId device_id, TrackingMode mode) {
  ClientDeviceState* state = find_state(device_id);
  return state && std::exchange(state->mode_flags, PolicyFlagOf(mode)) != PolicyFlagOf(mode);
}

WaitingWishes ClientStatus::take_waiting(const std::string& serial) {
  WaitingWishes wishes;
  for (const std::optional<std::string>& device : {std::optional<std::string>(), std::optional(serial)})
    if (auto found = waiting_.extract(device)) wishes.add(std::move(found.mapped()));
  return wishes;
}

uint32_t ClientStatus::policy_flags(DeviceId device_id) const {
  const ClientDeviceState* state = find_state(device_id);
  if (!state) return 0;
  return state->images ? state->mode_flags | eVeskPolicyFlag_Images : state->mode_flags;
}

std::shared_ptr<const ClientPolicyFlags> ClientStatus::make_policy_flags_event(ClientId client_id,
                                                                               uint32_t extra_flags,
                                                                               DeviceId device_id) const {
  std::optional<std::string> device;
  if (multi_device_aware && device_id) device = serial(device_id);
  return std::make_shared<ClientPolicyFlags>(client_id, extra_flags | policy_flags(device_id),
                                             std::move(device));
}

}  // namespace vesk
