// What the wishes of all clients make of the devices that there are.
#include <algorithm>
#include <iterator>
#include <utility>

#include "HintResolver/Hints.h"
#include "client_layer/ClientLayer.h"

namespace vesk {
namespace {

/// False when that is known already.
template <typename T>
bool update(std::optional<T>& known, const T& value) {
  return std::exchange(known, value) != value;
}

std::vector<std::string> Without(const std::vector<std::string>& others, std::vector<std::string> hints) {
  const auto is_other = [&](const std::string& hint) {
    return std::find(others.begin(), others.end(), hint) != others.end();
  };
  hints.erase(std::remove_if(hints.begin(), hints.end(), is_other), hints.end());
  return hints;
}

}  // namespace

template <typename Predicate>
bool ClientLayer::any_subscriber(const DeviceRecord& device, Predicate wanted) const {
  const auto is_such = [&](const Client& client) {
    return std::any_of(client.devices.begin(), client.devices.end(), [&](uint32_t device_id) {
      return devices_.at(device_id).camera_id() == device.camera_id() && wanted(client.status, device_id);
    });
  };
  return std::any_of(clients_.begin(), clients_.end(),
                     [&](const auto& entry) { return is_such(entry.second); });
}

std::optional<uint32_t> ClientLayer::choose_device(const Client& client) const {
  for (auto device = devices_.rbegin(); device != devices_.rend(); ++device) {
    const std::optional<bool> can_track = device->second.info.can_track;
    if (!can_track && !client.devices.empty()) return client.devices.front();
    if (can_track.value_or(true)) return device->first;
  }
  if (devices_.empty()) return std::nullopt;
  return devices_.rbegin()->first;
}

void ClientLayer::subscribe_to_device(ClientId client_id, uint32_t device_id) {
  auto& [status, devices] = clients_.at(client_id);
  const DeviceInfo& device = devices_.at(device_id).info;
  devices.push_back(device_id);
  status.set_device(device_id, device.serial_number);
  if (!device.camera) grant_waiting(status, device_id);  // what runs several models takes no such wishes
  if (status.set_tracking_mode(device_id, device.tracking_mode))
    send_policy_flags(client_id, status, device_id);
}

void ClientLayer::grant_waiting(ClientStatus& status, uint32_t device_id) {
  WaitingWishes wishes = status.take_waiting(devices_.at(device_id).info.serial_number);
  if (const auto mode = wishes.tracking_mode()) set_tracking_mode(device_id, *mode);
  if (wishes.hints) set_hints(status, device_id, *wishes.hints);
  if (wishes.thresholds) set_thresholds(device_id, *wishes.thresholds);
}

void ClientLayer::follow_wishes() {
  for (auto& [id, client] : clients_) {
    if (client.status.multi_device_aware) continue;
    const auto device_id = choose_device(client);
    if (!device_id || client.isSubscribedTo(*device_id)) continue;
    client.devices.clear();
    subscribe_to_device(id, *device_id);
  }

  for (auto& [id, device] : devices_) {
    update_images_and_markers(device);
    update_hints(device);  // before tracking starts, which would load a model without them
    const Need need = find_need(device);
    if (!update(device.need, need)) continue;
    if (need == Need::Clients) core_layer_.PushInputEvent(std::make_shared<StartTracking>(id));
    if (need == Need::Recordings) core_layer_.PushInputEvent(std::make_shared<TrackIfRecorded>(id));
    if (need == Need::Nothing) core_layer_.PushInputEvent(std::make_shared<StopTracking>(id));
  }
}

void ClientLayer::update_images_and_markers(DeviceRecord& device) {
  const auto wants_images = [](const ClientStatus& status, uint32_t id) { return status.images(id); };
  const auto wants_markers = [](const ClientStatus& status, uint32_t) { return status.fiducial_tracking; };
  const bool images = config_.images_allowed() && any_subscriber(device, wants_images);
  const bool markers = any_subscriber(device, wants_markers);

  auto request = std::make_shared<ConfigureTracking>(device.info.device_id);
  if (update(device.images, images)) request->images_on = images;
  if (update(device.markers, markers)) request->fiducial_tracking = markers;
  if (request->images_on || request->fiducial_tracking) core_layer_.PushInputEvent(std::move(request));
}

ClientLayer::Need ClientLayer::find_need(const DeviceRecord& device) const {
  if (paused_ || clients_.empty()) return Need::Nothing;
  const bool is_used = any_subscriber(device, [](const ClientStatus&, uint32_t) { return true; });
  return is_used ? Need::Clients : Need::Recordings;
}

void ClientLayer::set_hints(ClientStatus& status, uint32_t device_id, const std::vector<std::string>& hints) {
  const std::string& serial = devices_.at(device_id).camera_serial();
  const auto before = status.set_hints(device_id, hints);
  // After a restart of the service, a client's first hints may repeat what it told before.
  if (!before && chosen_frame_rates_.count(serial) == 0) return;
  const std::vector<std::string> news = Without(before.value_or(std::vector<std::string>()), hints);
  config_.set_hints_before_fps(serial, Without(news, config_.hints_before_fps(serial)));
}

void ClientLayer::update_hints(DeviceRecord& device) {
  if (device.info.camera) return;  // its model has been chosen by name
  const std::vector<ClientId> old = std::exchange(device.hinting, find_hinting(device));
  // Without clients there's no need to load a model, nor to change the frame rate of a recording.
  if (device.hinting == old && count_subscribers(device.info.device_id) == 0) return;

  std::vector<std::string> wishes;
  for (const ClientId client_id : device.hinting)
    for (std::string& hint : clients_.at(client_id).status.hints(device.info.device_id))
      wishes.push_back(std::move(hint));
  DeviceHints hints(config_.mandatory_hints());
  const std::vector<std::string>& others = wishes.empty() ? config_.default_hints() : wishes;
  hints.requested.insert(hints.requested.end(), others.begin(), others.end());
  hints.valid = Without(config_.hints_before_fps(device.info.serial_number), hints.requested);
  if (update(device.hints, hints))
    core_layer_.PushInputEvent(
        std::make_shared<AggregateHintsUpdate>(device.info.device_id, std::move(hints)));
}

std::vector<ClientId> ClientLayer::find_hinting(const DeviceRecord& device) const {
  const uint32_t device_id = device.info.device_id;
  std::vector<ClientId> found;
  for (const auto& [id, client] : clients_)
    if (client.isSubscribedTo(device_id)) found.push_back(id);
  std::sort(found.begin(), found.end(), [&](ClientId a, ClientId b) {
    return clients_.at(a).status.hints_turn(device_id) < clients_.at(b).status.hints_turn(device_id);
  });
  if (!found.empty()) return found;

  // Those who were moved to another device may come back.
  std::copy_if(device.hinting.begin(), device.hinting.end(), std::back_inserter(found), [&](ClientId id) {
    const auto client = clients_.find(id);
    return client != clients_.end() && !client->second.status.multi_device_aware;
  });
  return found;
}

std::vector<std::string> ClientLayer::find_frame_rate_hints(uint32_t camera_id) const {
  std::set<std::string> found;
  const auto add = [&](const std::vector<std::string>& hints) {
    std::copy_if(hints.begin(), hints.end(), std::inserter(found, found.end()), qm::Hints::setsFrameRate);
  };
  add(config_.mandatory_hints());
  add(config_.default_hints());
  for (const auto& [id, client] : clients_) add(client.status.hints(camera_id));
  return {found.begin(), found.end()};
}

}  // namespace vesk
