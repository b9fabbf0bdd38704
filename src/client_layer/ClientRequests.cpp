// What the client layer does when a client asks for something.
#include <algorithm>
#include <set>
#include <utility>

#include "VeskC/VeskC.h"
#include "client_layer/ClientLayer.h"
#include "log/Log.h"

namespace vesk {
namespace {

template <typename T>
void Append(std::vector<T>& list, const std::vector<T>& more) {
  list.insert(list.end(), more.begin(), more.end());
}

/// False when it isn't there.
template <typename T>
bool Remove(std::vector<T>& list, const T& element) {
  const auto found = std::find(list.begin(), list.end(), element);
  if (found == list.end()) return false;
  list.erase(found);
  return true;
}

}  // namespace

void ClientLayer::process(const ClientConnected& event) {
  const auto origin = event.device_center_origin ? ClientOrigin::DeviceCenter : ClientOrigin::PrimaryCamera;
  const Client client{{event.multi_device_aware, event.fiducial_tracking, origin}, {}};
  const bool is_new = clients_.try_emplace(event.client_id, client).second;
  if (is_new && !event.multi_device_aware) subscribe_to_last_device(event.client_id);
}

void ClientLayer::process(const ClientDisconnected& event) {
  if (!find_client(event.client_id)) return;
  // A client may be in the order of a device that has been away since, and is no longer subscribed to it.
  for (const auto& [device_id, order] : client_order_)
    if (std::find(order.begin(), order.end(), event.client_id) != order.end())
      unsubscribe_from_device(event.client_id, device_id);
  clients_.erase(event.client_id);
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
  if (config_.pause_resume_allowed()) apply_pause(event.pause_requested);
}

// ---- Subscriptions ----

void ClientLayer::process(const DeviceSubscriptions& event) {
  const Client* client = find_client(event.client_id);
  if (!client || !client->status.multi_device_aware) return;

  std::set<uint32_t> wanted;
  for (const std::string& serial : event.serials)
    if (const auto device_id = find_device(serial)) wanted.insert(*device_id);

  const std::vector<uint32_t> old = client->devices;
  for (const uint32_t device_id : old)
    if (wanted.erase(device_id) == 0) unsubscribe_from_device(event.client_id, device_id);
  for (const uint32_t device_id : wanted) subscribe_to_device(event.client_id, device_id);
}

void ClientLayer::subscribe_to_last_device(ClientId client_id) {
  if (devices_.empty()) return;
  const uint32_t last = devices_.rbegin()->first;
  Client& client = clients_.at(client_id);
  const std::vector<uint32_t> old = client.devices;
  for (const uint32_t device_id : old)
    if (device_id != last) unsubscribe_from_device(client_id, device_id);
  client.devices.clear();
  subscribe_to_device(client_id, last);
}

void ClientLayer::subscribe_to_device(ClientId client_id, uint32_t device_id) {
  auto& [status, devices] = clients_.at(client_id);
  const DeviceInfo& device = devices_.at(device_id).info;
  const bool is_first_subscriber = count_subscribers(device_id) == 0;
  devices.push_back(device_id);
  status.set_device(device_id, device.serial_number);

  configure_for(status, device, is_first_subscriber);
  if (is_first_subscriber && !config_.is_paused())
    core_layer_.PushInputEvent(std::make_shared<StartTracking>(device_id));

  move_to_end_of_order(client_id, device_id);
  core_layer_.PushInputEvent(aggregate_hints(device_id));
  if (status.set_tracking_mode(device_id, device.tracking_mode))
    send_policy_flags(client_id, status, device_id);
}

/// The first subscriber finds the device as it is configured for all; the others add what they want.
void ClientLayer::configure_for(ClientStatus& status, const DeviceInfo& device, bool is_first_subscriber) {
  const std::string& serial = device.serial_number;
  const bool images = status.images(device.device_id) && config_.images_allowed();
  const std::optional<TrackingMode> mode = status.take_pending_tracking_mode();

  auto request = std::make_shared<ConfigureTracking>(device.device_id);
  if (mode) {
    config_.set_tracking_mode(serial, *mode);
    request->tracking_mode = mode;
    request->auto_exposure_enabled = config_.autoexposure_enabled(*mode);
  }
  if (is_first_subscriber) {
    request->camera_orientation = config_.camera_orientation(serial);
    request->image_mask = config_.image_mask(serial);
    request->frame_rate = config_.fps(serial);
  }
  if (is_first_subscriber || images) request->images_on = images;
  if (is_first_subscriber || status.fiducial_tracking) request->fiducial_tracking = status.fiducial_tracking;

  if (request->tracking_mode || request->images_on || request->fiducial_tracking)
    core_layer_.PushInputEvent(std::move(request));
}

void ClientLayer::unsubscribe_from_device(ClientId client_id, uint32_t device_id) {
  auto& [status, devices] = clients_.at(client_id);
  Remove(client_order_[device_id], client_id);
  if (!status.hints(device_id).empty()) core_layer_.PushInputEvent(aggregate_hints(device_id));

  if (!Remove(devices, device_id)) return;
  if (count_subscribers(device_id) == 0)
    core_layer_.PushInputEvent(std::make_shared<StopTracking>(device_id));
  const bool markers_wanted = std::any_of(clients_.begin(), clients_.end(), [&](const auto& entry) {
    return entry.second.isSubscribedTo(device_id) && entry.second.status.fiducial_tracking;
  });
  if (status.fiducial_tracking && !markers_wanted)
    configure(device_id, &ConfigureTracking::fiducial_tracking, false);
}

void ClientLayer::apply_pause(bool paused) {
  for (const auto& [id, device] : devices_) {
    if (count_subscribers(id) == 0) continue;
    if (paused)
      core_layer_.PushInputEvent(std::make_shared<StopTracking>(id));
    else
      core_layer_.PushInputEvent(std::make_shared<StartTracking>(id));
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
  const std::optional<uint32_t> device_id = serial ? find_device(*serial) : std::nullopt;
  if (serial && !device_id) {
    VESK_LOG_INFO(console, "Discarding PolicyFlagUpdate for unknown device (serial: {})", *serial);
    return;
  }
  Client* client = find_client(client_id);
  if (!client) return;
  ClientStatus& status = client->status;
  if ((set | clear) == 0) return send_policy_flags(client_id, status, device_id);
  if ((set & clear) != 0) return;

  const bool changes_images = ((set | clear) & eVeskPolicyFlag_Images) != 0;
  if (changes_images) status.set_images((set & eVeskPolicyFlag_Images) != 0, device_id);
  if (client->devices.empty()) status.remember_tracking_mode(device_id, set, clear);
  for (const uint32_t subscribed : client->devices) {
    if (device_id && *device_id != subscribed) continue;
    configure_by_policy(status, subscribed, set, clear);
    status.apply_tracking_mode_flags(device_id, set, clear);
  }

  // A new tracking mode is answered when the device has taken it over.
  if (changes_images) send_policy_flags(client_id, status, device_id);
}

void ClientLayer::configure_by_policy(const ClientStatus& status, uint32_t device_id, uint32_t set,
                                      uint32_t clear) {
  auto request = std::make_shared<ConfigureTracking>(device_id);
  request->tracking_mode = status.requested_tracking_mode(device_id, set, clear);
  if (request->tracking_mode) config_.set_tracking_mode(status.serial(device_id), *request->tracking_mode);

  if (config_.images_allowed()) {
    if (set & eVeskPolicyFlag_Images)
      request->images_on = true;
    else if ((clear & eVeskPolicyFlag_Images) && !images_wanted(device_id))
      request->images_on = false;
  }
  if (request->tracking_mode || request->images_on) core_layer_.PushInputEvent(std::move(request));
}

void ClientLayer::send_policy_flags(ClientId client_id, const ClientStatus& status,
                                    std::optional<uint32_t> device_id) {
  output_queue_.push(status.make_policy_flags_event(client_id, pause_resume_flag(), device_id));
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
  if (!device_id) {
    VESK_LOG_ERROR(console, "Client {} tried to set hints for a device that it's not subscribed to",
                   event.client_id);
    return;
  }
  client->status.set_hints(*device_id, event.hints);
  move_to_end_of_order(event.client_id, *device_id);
  core_layer_.PushInputEvent(aggregate_hints(*device_id));
}

void ClientLayer::process(const ClassifierThresholdsUpdate& event) {
  const Client* client = find_client(event.client_id);
  if (!client) {
    VESK_LOG_ERROR(console, "Failed attempt to update threshold: client {} doesn't exist.", event.client_id);
    return;
  }
  const auto device_id = find_subscription(*client, event.serial);
  if (!device_id) {
    VESK_LOG_ERROR(console,
                   "Client {} tried to set a threshold value for a device that it's not subscribed to",
                   event.client_id);
    return;
  }
  core_layer_.PushInputEvent(std::make_shared<ClassifierThresholdsCoreEvent>(*device_id, event.init_threshold,
                                                                             event.kill_threshold));
}

ClientLayer::Client* ClientLayer::find_client(ClientId client_id) {
  const auto found = clients_.find(client_id);
  return found == clients_.end() ? nullptr : &found->second;
}

std::optional<uint32_t> ClientLayer::find_subscription(const Client& client,
                                                       const std::optional<std::string>& serial) const {
  for (const uint32_t device_id : client.devices)
    if (!serial || devices_.at(device_id).info.serial_number == *serial) return device_id;
  return std::nullopt;
}

void ClientLayer::move_to_end_of_order(ClientId client_id, uint32_t device_id) {
  std::vector<ClientId>& order = client_order_[device_id];
  Remove(order, client_id);
  order.push_back(client_id);
}

std::shared_ptr<const AggregateHintsUpdate> ClientLayer::aggregate_hints(uint32_t device_id) const {
  std::vector<std::string> wishes;
  for (const ClientId client_id : client_order_.at(device_id))
    Append(wishes, clients_.at(client_id).status.hints(device_id));

  std::vector<std::string> hints = config_.mandatory_hints();
  Append(hints, wishes.empty() ? config_.default_hints() : wishes);
  return std::make_shared<AggregateHintsUpdate>(device_id, std::move(hints));
}

}  // namespace vesk
