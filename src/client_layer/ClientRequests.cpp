// What the client layer does when a client asks for something.
#include <algorithm>
#include <set>
#include <utility>

#include "VeskC/VeskC.h"
#include "client_layer/ClientLayer.h"
#include "log/Log.h"

namespace vesk {
void ClientLayer::process(const ClientConnected& event) {
  const auto origin = event.device_center_origin ? ClientOrigin::DeviceCenter : ClientOrigin::PrimaryCamera;
  const Client client{{event.multi_device_aware, event.fiducial_tracking, origin}, {}};
  const auto [entry, is_new] = clients_.try_emplace(event.client_id, client);
  if (is_new) entry->second.status.set_hints_turn(std::nullopt, ++last_turn_);
}

void ClientLayer::process(const ClientDisconnected& event) {
  clients_.erase(event.client_id);
  // A client's pause ends with the last of those whom it could have been meant for.
  const bool is_anybody_left = std::any_of(clients_.begin(), clients_.end(), [](const auto& entry) {
    return !entry.second.status.multi_device_aware || !entry.second.devices.empty();
  });
  if (!is_anybody_left) paused_ = config_.is_paused();
}

void ClientLayer::process(const HeadsetNameUpdate& event) {
  if (Client* client = find_client(event.client_id))
    client->status.set_host_device_name(event.name);
  else
    VESK_LOG_ERROR(console, "Failed attempt to set host device name.");
}

void ClientLayer::process(const DeviceListQuery& event) {
  if (const Client* client = find_client(event.client_id))
    send_device_list(event.client_id, client->status);
  else
    VESK_LOG_ERROR(console, "DeviceListQuery recieved from client with no requested origin");
}

void ClientLayer::process(const PauseUpdate& event) {
  if (config_.pause_resume_allowed()) paused_ = event.pause_requested;
}

// ---- Subscriptions ----

void ClientLayer::process(const DeviceSubscriptions& event) {
  Client* client = find_client(event.client_id);
  if (!client || !client->status.multi_device_aware) return;

  std::set<uint32_t> wanted;
  for (const std::string& serial : event.serials)
    if (const auto device_id = find_device(serial)) wanted.insert(*device_id);

  auto& devices = client->devices;
  const auto is_unwanted = [&](uint32_t device_id) { return wanted.erase(device_id) == 0; };
  devices.erase(std::remove_if(devices.begin(), devices.end(), is_unwanted), devices.end());
  for (const uint32_t device_id : wanted) {
    subscribe_to_device(event.client_id, device_id);
    client->status.set_hints_turn(device_id, ++last_turn_);
  }
}

// ---- Policies ----

void ClientLayer::process(const PolicyFlagUpdate& event) {
  update_client_policy(event.client_id, event.set_flags, event.clear_flags, event.serial);
}

void ClientLayer::process(const LegacyPolicyFlagUpdate& event) {
  const Client* client = find_client(event.client_id);
  if (!client) return;
  const uint32_t current = client->status.policy_flags(std::nullopt) | pause_resume_flag();
  const bool changes = current != event.policy;
  update_client_policy(event.client_id, changes ? event.policy : 0, changes ? ~event.policy : 0,
                       std::nullopt);
}

void ClientLayer::update_client_policy(ClientId client_id, uint32_t set, uint32_t clear,
                                       const std::optional<std::string>& serial) {
  Client* client = find_client(client_id);
  if (!client || (set & clear) != 0) return;
  const std::optional<uint32_t> device_id = serial ? find_device(*serial) : std::nullopt;
  if (serial && !device_id) {
    if (!keep_waiting(*client, serial, {set, clear}))
      VESK_LOG_INFO(console, "Discarding PolicyFlagUpdate for unknown device (serial: {})", *serial);
    return;
  }
  ClientStatus& status = client->status;
  if ((set | clear) == 0) return send_policy_flags(client_id, status, device_id);

  if (!find_subscription(*client, serial)) {
    keep_waiting(*client, serial, {set, clear});
    if (device_id && status.multi_device_aware) status.set_device(*device_id, *serial);
  }
  const bool changes_images = ((set | clear) & eVeskPolicyFlag_Images) != 0;
  if (changes_images) status.set_images((set & eVeskPolicyFlag_Images) != 0, device_id);
  for (const uint32_t subscribed : client->devices) {
    if (device_id && *device_id != subscribed) continue;
    const auto mode = status.requested_tracking_mode(subscribed, set, clear);
    if (!mode) continue;
    const DeviceInfo& device = devices_.at(subscribed).info;
    if (device.camera) {
      if (*mode != device.tracking_mode)
        VESK_LOG_ERROR(console, "Operation unsupported when in multi-model mode");
      send_policy_flags(client_id, status, subscribed);
      continue;
    }
    set_tracking_mode(subscribed, *mode);
    status.apply_tracking_mode_flags(device_id, set, clear);
  }

  // A new tracking mode is answered when the device has taken it over.
  if (changes_images) send_policy_flags(client_id, status, device_id);
}

void ClientLayer::set_tracking_mode(uint32_t device_id, TrackingMode mode) {
  config_.set_tracking_mode(devices_.at(device_id).info.serial_number, mode);
  configure(device_id, &ConfigureTracking::tracking_mode, mode);
}

void ClientLayer::send_policy_flags(ClientId client_id, const ClientStatus& status,
                                    std::optional<uint32_t> device_id) {
  if (!device_id || clients_.at(client_id).isSubscribedTo(*device_id)) {
    output_queue_.push(status.make_policy_flags_event(client_id, pause_resume_flag(), device_id));
    return;
  }
  // The client's status doesn't follow the mode of a device that it gets no events of.
  const DeviceInfo& device = devices_.at(*device_id).info;
  const uint32_t images = status.images(device_id) ? eVeskPolicyFlag_Images : 0;
  output_queue_.push(std::make_shared<ClientPolicyFlags>(
      client_id, pause_resume_flag() | images | PolicyFlagOf(device.tracking_mode), device.serial_number));
}

uint32_t ClientLayer::pause_resume_flag() const {
  return config_.pause_resume_allowed() ? eVeskPolicyFlag_AllowPauseResume : eVeskPolicyFlag_Default;
}

// ---- Hints and thresholds ----

void ClientLayer::process(const DeviceHintsUpdate& event) {
  Client* client = find_client(event.client_id);
  if (!client) {
    VESK_LOG_ERROR(console, "Failed attempt to update hints: client {} doesn't exist.", event.client_id);
    return;
  }
  const auto device_id = find_subscription(*client, event.serial);
  client->status.set_hints_turn(device_id, ++last_turn_);
  if (device_id) {
    if (devices_.at(*device_id).info.camera)
      VESK_LOG_ERROR(console, "Operation unsupported when in multi-model mode");
    set_hints(client->status, *device_id, event.hints);
  } else if (!keep_waiting(*client, event.serial, {0, 0, event.hints})) {
    VESK_LOG_ERROR(console, "Client {} tried to set hints for a device that it's not subscribed to",
                   event.client_id);
  }
}

void ClientLayer::process(const ClassifierThresholdsUpdate& event) {
  Client* client = find_client(event.client_id);
  if (!client) {
    VESK_LOG_ERROR(console, "Failed attempt to update threshold: client {} doesn't exist.", event.client_id);
    return;
  }
  const std::pair thresholds(event.init_threshold, event.kill_threshold);
  if (const auto device_id = find_subscription(*client, event.serial))
    set_thresholds(*device_id, thresholds);
  else if (!keep_waiting(*client, event.serial, {0, 0, {}, thresholds}))
    VESK_LOG_ERROR(console,
                   "Client {} tried to set a threshold value for a device that it's not subscribed to",
                   event.client_id);
}

void ClientLayer::set_thresholds(uint32_t device_id, const std::pair<float, float>& thresholds) {
  core_layer_.PushInputEvent(
      std::make_shared<ClassifierThresholdsCoreEvent>(device_id, thresholds.first, thresholds.second));
}

ClientLayer::Client* ClientLayer::find_client(ClientId client_id) {
  const auto found = clients_.find(client_id);
  return found == clients_.end() ? nullptr : &found->second;
}

bool ClientLayer::keep_waiting(Client& client, const std::optional<std::string>& serial,
                               WaitingWishes wishes) const {
  if (serial && !find_device(*serial) && !client.status.has_used(*serial)) return false;
  client.status.waiting(serial).add(std::move(wishes));
  return true;
}

std::optional<uint32_t> ClientLayer::find_subscription(const Client& client,
                                                       const std::optional<std::string>& serial) const {
  for (const uint32_t device_id : client.devices)
    if (!serial || devices_.at(device_id).info.serial_number == *serial) return device_id;
  return std::nullopt;
}

}  // namespace vesk
