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
  // An empty optional differs from any value, so the first call gives true even for `false`.
  // Either way `known` holds the value afterwards.
  return std::exchange(known, value) != value;
}

}  // namespace

// Goes from the highest device id down to the first that can track or hasn't said yet. While one
// hasn't said, a client that still has a device stays with it. With device 1 able to track and 2
// undecided, a client of 1 stays there and a new client gets 2; once 2 says no, both get 1.
std::optional<uint32_t> ClientLayer::choose_device(const ClientStatus& client) const {
  const bool has_one = !client.devices.empty() && devices_.count(client.devices.front()) != 0;
  for (auto device = devices_.rbegin(); device != devices_.rend(); ++device) {
    const std::optional<bool> can_track = device->second.info.can_track;
    if (!can_track && has_one) return client.devices.front();
    if (can_track.value_or(true)) return device->first;
  }
  if (devices_.empty()) return std::nullopt;
  // Reached when every device has said that it can't track; the client still gets one.
  return devices_.rbegin()->first;
}

void ClientLayer::update_devices(ClientId client_id, ClientStatus& client) {
  std::set<uint32_t> wanted;
  if (client.multi_device_aware) {
    // Goes over a copy, as erasing from the set itself would invalidate the loop's iterator.
    for (const std::string& serial : std::set<std::string>(client.subscriptions)) {
      if (const auto device_id = find_device(serial))
        wanted.insert(*device_id);
      else
        client.subscriptions.erase(serial);  // a subscription ends when its device leaves
    }
  } else if (const auto device_id = choose_device(client)) {
    wanted.insert(*device_id);
  }

  // Has a side effect: a device that is kept is struck off `wanted`, which leaves just the new
  // ones for the loop below. With devices 3, 1 and wanted {1, 2}, 3 goes, 1 stays and 2 is
  // appended, so the oldest subscription stays in front.
  const auto is_unwanted = [&](uint32_t device_id) { return wanted.erase(device_id) == 0; };
  std::vector<uint32_t>& devices = client.devices;
  devices.erase(std::remove_if(devices.begin(), devices.end(), is_unwanted), devices.end());
  for (const uint32_t device_id : wanted) {
    devices.push_back(device_id);
    send_policy_flags(client_id, device_id);
  }
}

// Needs `update_devices` to have run for each client, since `at` throws for a device that has
// left.
void ClientLayer::grant_waiting() {
  for (auto& [id, client] : clients_) {
    for (const uint32_t device_id : client.devices) {
      const DeviceInfo& device = devices_.at(device_id).info;
      if (device.camera) continue;  // what runs several models takes none
      // Extracting takes the wish out of the map, so it is granted once. One without a serial
      // number goes to the first of the client's devices that gets here.
      const auto grant_from = [&](auto& waiting) {
        for (const std::string& serial : {device.serial_number, std::string()})
          if (const auto wish = waiting.extract(serial)) grant(device_id, wish.mapped());
      };
      grant_from(client.waiting_modes);
      grant_from(client.waiting_thresholds);
    }
  }
}

void ClientLayer::grant(uint32_t device_id, const ModeWish& wish) {
  DeviceRecord& device = devices_.at(device_id);
  const std::string& serial = device.info.serial_number;
  const TrackingMode old = TrackingModeOf(device.asked_mode.set);
  const bool counts = device.asked_mode.add(wish);
  const TrackingMode mode = TrackingModeOf(device.asked_mode.set);
  if (!counts || (mode == old && wish.times.size() == 1)) return;  // too old, or cleared what wasn't set
  config_.set_tracking_mode(serial, mode, device.asked_mode.newest_time());
  for (auto& [id, same] : devices_) {  // a playback may have the serial number of its camera
    if (same.info.serial_number != serial) continue;
    // The flag lets `update_tracking_mode` tell from the next report whether the device has
    // refused.
    same.asked_mode = device.asked_mode;
    same.awaits_mode = true;
    configure(id, &ConfigureTracking::tracking_mode, mode);
  }
}

void ClientLayer::grant(uint32_t device_id, const ThresholdsWish& wish) {
  const std::string& serial = devices_.at(device_id).info.serial_number;
  std::optional<ThresholdsWish>& last = cameras_[serial];
  // At equal times the later call wins. The value stays in `cameras_`, from which
  // `configure_new_device` gives it to a device that comes later.
  if (last && wish.time < last->time) return;
  last = wish;
  for (const auto& [id, same] : devices_)
    if (same.info.serial_number == serial)
      core_layer_.PushInputEvent(std::make_shared<ClassifierThresholdsCoreEvent>(id, wish.init, wish.kill));
}

// The order matters: first the clients' device lists are brought up to date, as the other two
// steps look up every id in them with `at`; wishes are granted before tracking is requested.
void ClientLayer::follow_wishes() {
  for (auto& [id, client] : clients_) update_devices(id, client);
  grant_waiting();
  for (auto& [id, device] : devices_) request_tracking(device);
}

// Adds up what all clients want of the device's camera and sends the core layer only what differs
// from the last request.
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
  // Comes last, so a pause outweighs clients and recordings alike.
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
  // `find_hinting` still sees the former list, as its result is computed before the exchange.
  const std::vector<ClientId> old = std::exchange(device.hinting, find_hinting(device));
  // Without clients there's no need to load a model, nor to change the frame rate of a recording.
  if (device.hinting == old && count_subscribers(device.info.device_id) == 0) return;

  const std::string& serial = device.info.serial_number;
  const std::set<std::string> older = config_.hints_before_fps(serial);
  DeviceHints hints;
  const auto add = [&](const std::vector<std::string>& more) {
    for (const std::string& hint : more) {
      hints.requested.push_back(hint);
      if (older.count(hint) == 0 || !qm::Hints::setsFrameRate(hint)) hints.valid.push_back(hint);
    }
  };
  add(config_.mandatory_hints());
  for (const ClientId client_id : device.hinting) add(clients_.at(client_id).hints(serial));
  // Equal sizes mean that no client has added a hint. With 2 mandatory ones and 1 from a client, 3
  // differs from 2 and the defaults are left out.
  if (hints.requested.size() == config_.mandatory_hints().size()) add(config_.default_hints());

  if (update(device.hints, hints))
    core_layer_.PushInputEvent(
        std::make_shared<AggregateHintsUpdate>(device.info.device_id, std::move(hints)));
}

// Asks all clients, subscribed or not, and takes the defaults even where clients' hints would
// displace them.
std::set<std::string> ClientLayer::find_frame_rate_hints(const std::string& serial) const {
  std::set<std::string> found;
  const auto add = [&found](const std::vector<std::string>& hints) {
    std::copy_if(hints.begin(), hints.end(), std::inserter(found, found.end()), qm::Hints::setsFrameRate);
  };
  add(config_.mandatory_hints());
  add(config_.default_hints());
  for (const auto& [id, client] : clients_) add(client.hints(serial));
  return found;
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
    // The former list may name clients that have gone since, for which `at` would throw.
    const auto client = clients_.find(id);
    return client != clients_.end() && !client->second.multi_device_aware;
  });
  return found;
}

}  // namespace vesk
