// What the wishes of all clients make of the devices that there are.
#include <algorithm>
#include <iterator>
#include <set>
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

}  // namespace

std::optional<uint32_t> ClientLayer::choose_device(const ClientStatus& client) const {
  const bool has_one = !client.devices.empty() && devices_.count(client.devices.front()) != 0;
  for (auto device = devices_.rbegin(); device != devices_.rend(); ++device) {
    const std::optional<bool> can_track = device->second.info.can_track;
    if (!can_track && has_one) return client.devices.front();
    if (can_track.value_or(true)) return device->first;
  }
  if (devices_.empty()) return std::nullopt;
  return devices_.rbegin()->first;
}

void ClientLayer::update_devices(ClientId client_id, ClientStatus& client) {
  std::set<uint32_t> wanted;
  if (client.multi_device_aware) {
    for (const std::string& serial : std::set<std::string>(client.subscriptions)) {
      if (const auto device_id = find_device(serial))
        wanted.insert(*device_id);
      else
        client.subscriptions.erase(serial);  // a subscription ends when its device leaves
    }
  } else if (const auto device_id = choose_device(client)) {
    wanted.insert(*device_id);
  }

  const auto is_unwanted = [&](uint32_t device_id) { return wanted.erase(device_id) == 0; };
  std::vector<uint32_t>& devices = client.devices;
  devices.erase(std::remove_if(devices.begin(), devices.end(), is_unwanted), devices.end());
  for (const uint32_t device_id : wanted) {
    devices.push_back(device_id);
    send_policy_flags(client_id, device_id);
  }
}

void ClientLayer::grant_waiting() {
  std::vector<std::pair<uint32_t, CameraWish>> wishes;
  for (auto& [id, client] : clients_) {
    for (const uint32_t device_id : client.devices) {
      const DeviceInfo& device = devices_.at(device_id).info;
      if (device.camera) continue;  // what runs several models takes none
      for (CameraWish& wish : client.take_waiting(device.serial_number))
        wishes.emplace_back(device_id, std::move(wish));
    }
  }
  std::stable_sort(wishes.begin(), wishes.end(),
                   [](const auto& a, const auto& b) { return a.second.turn < b.second.turn; });
  for (const auto& [device_id, wish] : wishes) grant(device_id, wish);
}

void ClientLayer::grant(uint32_t device_id, const CameraWish& wish) {
  const DeviceRecord& device = devices_.at(device_id);
  const std::string& serial = device.info.serial_number;
  CameraWish& last_thresholds = cameras_[serial];
  const TrackingMode mode = wish.tracking_mode(device.tracking_mode);
  const bool sets_mode = wish.turn >= config_.camera(serial).tracking_mode_time &&
                         (mode != device.tracking_mode || wish.names_mode());
  const bool sets_thresholds = wish.thresholds && wish.turn >= last_thresholds.turn;

  if (sets_mode) config_.set_tracking_mode(serial, mode, wish.turn);
  if (sets_thresholds) last_thresholds = wish;
  for (auto& [id, same] : devices_) {  // a playback may have the serial number of its camera
    if (same.info.serial_number != serial) continue;
    if (sets_mode) {
      same.tracking_mode = mode;
      same.mode_is_asked = true;
      configure(id, &ConfigureTracking::tracking_mode, mode);
    }
    if (sets_thresholds)
      core_layer_.PushInputEvent(std::make_shared<ClassifierThresholdsCoreEvent>(id, wish.thresholds->first,
                                                                                 wish.thresholds->second));
  }
}

void ClientLayer::follow_wishes() {
  for (auto& [id, client] : clients_) update_devices(id, client);
  grant_waiting();
  for (auto& [id, device] : devices_) request_tracking(device);
}

void ClientLayer::request_tracking(DeviceRecord& device) {
  bool is_used = false, images = false, markers = false;
  for (const auto& [id, client] : clients_) {
    for (const uint32_t device_id : client.devices) {
      const DeviceRecord& used = devices_.at(device_id);
      if (used.camera_id() != device.camera_id()) continue;  // models may share a camera
      is_used = true;
      images |= client.images(used.info.serial_number);
      markers |= client.fiducial_tracking;
    }
  }
  images &= config_.images_allowed();
  Need need = is_used ? Need::Clients : Need::Recordings;
  if (paused_ || clients_.empty()) need = Need::Nothing;

  const uint32_t id = device.info.device_id;
  auto request = std::make_shared<ConfigureTracking>(id);
  if (update(device.images, images)) request->images_on = images;
  if (update(device.markers, markers)) request->fiducial_tracking = markers;
  if (request->images_on || request->fiducial_tracking) core_layer_.PushInputEvent(std::move(request));
  update_hints(device);  // before tracking starts, which would load a model without them
  if (!update(device.need, need)) return;
  if (need == Need::Clients) core_layer_.PushInputEvent(std::make_shared<StartTracking>(id));
  if (need == Need::Recordings) core_layer_.PushInputEvent(std::make_shared<TrackIfRecorded>(id));
  if (need == Need::Nothing) core_layer_.PushInputEvent(std::make_shared<StopTracking>(id));
}

void ClientLayer::update_hints(DeviceRecord& device) {
  if (device.info.camera) return;  // its model has been chosen by name
  const std::vector<ClientId> old = std::exchange(device.hinting, find_hinting(device));
  // Without clients there's no need to load a model, nor to change the frame rate of a recording.
  if (device.hinting == old && count_subscribers(device.info.device_id) == 0) return;

  const std::string& serial = device.info.serial_number;
  const ClientConfig::Camera camera = config_.camera(serial);
  DeviceHints hints;
  const auto add = [&](const std::string& hint, bool has_fps_since) {
    hints.requested.push_back(hint);
    if (!has_fps_since || !qm::Hints::setsFrameRate(hint)) hints.valid.push_back(hint);
  };
  for (const std::string& hint : config_.mandatory_hints()) add(hint, camera.has_fps_since(hint));
  for (const ClientId client_id : device.hinting)
    for (const ClientHint& hint : clients_.at(client_id).hints(serial))
      add(hint.text, hint.turn <= camera.fps_time);
  if (hints.requested.size() == config_.mandatory_hints().size())
    for (const std::string& hint : config_.default_hints()) add(hint, camera.has_fps_since(hint));

  if (update(device.hints, hints))
    core_layer_.PushInputEvent(
        std::make_shared<AggregateHintsUpdate>(device.info.device_id, std::move(hints)));
}

std::vector<ClientId> ClientLayer::find_hinting(const DeviceRecord& device) const {
  const std::string& serial = device.info.serial_number;
  std::vector<ClientId> found;
  for (const auto& [id, client] : clients_)
    if (client.isSubscribedTo(device.info.device_id)) found.push_back(id);
  std::sort(found.begin(), found.end(), [&](ClientId a, ClientId b) {
    return clients_.at(a).hints_turn(serial) < clients_.at(b).hints_turn(serial);
  });
  if (!found.empty()) return found;

  // Those who were moved to another device may come back.
  std::copy_if(device.hinting.begin(), device.hinting.end(), std::back_inserter(found), [&](ClientId id) {
    const auto client = clients_.find(id);
    return client != clients_.end() && !client->second.multi_device_aware;
  });
  return found;
}

}  // namespace vesk
