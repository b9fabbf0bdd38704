// What the client layer does when a client asks for something.
#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "VeskC/VeskC.h"
#include "client_layer/ClientLayer.h"
#include "log/Log.h"

namespace vesk {
namespace {

// Desktop has no bit of its own: it's the mode when both of these are clear.
constexpr uint32_t kModes = eVeskPolicyFlag_HeadMountedTracking | eVeskPolicyFlag_ScreenTop;

}  // namespace

void ClientLayer::process(const ClientConnected& event) { clients_.try_emplace(event.client_id, event); }

void ClientLayer::process(const ClientDisconnected& event) {
  clients_.erase(event.client_id);
  // A client's pause ends with the last of those whom it could have been meant for.
  const bool is_anybody_left = std::any_of(clients_.begin(), clients_.end(), [](const auto& entry) {
    // A client that tells devices apart and has none doesn't count, so it can't keep a pause going
    // by its presence.
    return !entry.second.multi_device_aware || !entry.second.devices.empty();
  });
  if (!is_anybody_left) paused_ = config_.is_paused();
}

void ClientLayer::process(const HeadsetNameUpdate& event) {
  if (ClientStatus* client = find_client(event.client_id))
    client->headset = event.name;
  else
    VESK_LOG_ERROR(console, "Failed attempt to set host device name.");
}

void ClientLayer::process(const DeviceListQuery& event) {
  if (const ClientStatus* client = find_client(event.client_id))
    send_device_list(event.client_id, *client);
  else
    VESK_LOG_ERROR(console, "DeviceListQuery recieved from client with no requested origin");
}

void ClientLayer::process(const PauseUpdate& event) {
  if (config_.pause_resume_allowed()) paused_ = event.pause_requested;
}

// ---- Subscriptions ----

void ClientLayer::process(const DeviceSubscriptions& event) {
  ClientStatus* client = find_client(event.client_id);
  if (!client || !client->multi_device_aware) return;

  const std::set<std::string> old = std::exchange(client->subscriptions, {});
  // Common hints go to devices that are new to the selection. From {A} to {A, B, B}, the first B
  // alone gets that far: A was there before, and the second B isn't inserted. Devices that aren't
  // listed are left out.
  for (const std::string& serial : event.serials)
    if (find_device(serial) && client->subscriptions.insert(serial).second && old.count(serial) == 0)
      if (auto hints = client->take_common_hints(serial, event.time))
        set_hints(*client, serial, std::move(*hints), event.time);
}

// ---- Policies ----

void ClientLayer::process(const LegacyPolicyFlagUpdate& event) {
  ClientStatus* client = find_client(event.client_id);
  if (!client) return;
  // A mode that it only repeats is no wish. Images are, so that it always gets an answer.
  const bool same_mode = ((event.policy ^ client->told_policy) & kModes) == 0;
  // Example: the policy told last was head-mounted tracking, and now comes the same with images.
  // No mode bit differs, so set holds images, clear holds the other bits, and neither mentions a
  // mode.
  const uint32_t wishes = same_mode ? ~kModes : ~0U;
  process(PolicyFlagUpdate(event.client_id, event.policy & wishes, ~event.policy & wishes, {}, event.time));
  // Has to come last, because process() can reach send_policy_flags(), which stores the flags of
  // its answer in the same field.
  client->told_policy = event.policy;
}

void ClientLayer::process(const PolicyFlagUpdate& event) {
  const uint32_t set = event.set_flags;
  const uint32_t clear = event.clear_flags;
  const std::string serial = event.serial.value_or("");
  ClientStatus* client = find_client(event.client_id);
  // accepts() must come before set_images(), which can add an entry for the serial number. Setting
  // and clearing the same flag drops the whole request.
  if (!client || (set & clear) != 0 || !accepts(*client, serial)) return;
  const bool changes_images = ((set | clear) & eVeskPolicyFlag_Images) != 0;
  if (changes_images) client->set_images(serial, (set & eVeskPolicyFlag_Images) != 0);

  // Setting head-mounted tracking makes told both bits, so screen-top is cleared as well. Clearing
  // screen-top makes it that bit alone, and an earlier wish for head-mounted tracking stands. It's
  // 0 when no mode is mentioned, and then none is granted.
  const uint32_t told = (set & kModes) != 0 ? kModes : clear & kModes;  // a mode that is set clears the other
  const ModeWish wish(told, set, event.time);
  for (const uint32_t subscribed : client->devices) {
    const DeviceInfo& device = devices_.at(subscribed).info;
    if (told == 0 || (!serial.empty() && device.serial_number != serial)) continue;
    if (!device.camera) {
      grant(subscribed, wish);
      continue;
    }
    // A shared camera keeps its mode, so the client hears the flags in force at once. The error is
    // logged when they differ from the wish in a bit that it mentions.
    if (((PolicyFlagOf(device.tracking_mode) ^ wish.set) & told) != 0)
      VESK_LOG_ERROR(console, "Operation unsupported when in multi-model mode");
    send_policy_flags(event.client_id, subscribed);
  }

  // Kept until the client gets such a device. With an empty serial number, that means a client
  // which has no device yet.
  if (told != 0 && !find_subscription(*client, serial)) client->waiting_modes[serial].add(wish);

  // A new tracking mode is answered when the device has taken it over, and all else about a device that isn't
  // there when the client gets it.
  const std::optional<uint32_t> device_id = find_device(serial);
  if (changes_images && !client->multi_device_aware)
    send_policy_flags(event.client_id, std::nullopt);
  else if ((changes_images || (set | clear) == 0) && (serial.empty() || device_id))
    send_policy_flags(event.client_id, device_id);
}

void ClientLayer::send_policy_flags(ClientId client_id, std::optional<uint32_t> device_id) {
  ClientStatus& client = clients_.at(client_id);
  uint32_t flags = config_.pause_resume_allowed() ? eVeskPolicyFlag_AllowPauseResume : 0;
  const std::string serial = device_id ? devices_.at(*device_id).info.serial_number : "";
  if (client.images(serial)) flags |= eVeskPolicyFlag_Images;
  // Without a device, the mode is that of the client's first one; if it has none, no mode bit is
  // set.
  if (const auto device = device_id ? device_id : find_subscription(client, ""))
    flags |= PolicyFlagOf(devices_.at(*device).info.tracking_mode);
  client.told_policy = flags;

  // The serial number is left out when a client that doesn't tell devices apart hears about its
  // own device.
  const bool names_device = device_id && (client.multi_device_aware || !client.isSubscribedTo(*device_id));
  output_queue_.push(std::make_shared<ClientPolicyFlags>(
      client_id, flags, names_device ? std::optional(serial) : std::nullopt));
}

// ---- Hints and thresholds ----

void ClientLayer::process(const DeviceHintsUpdate& event) {
  ClientStatus* client = find_client(event.client_id);
  if (!client) {
    VESK_LOG_ERROR(console, "Failed attempt to update hints: client {} doesn't exist.", event.client_id);
    return;
  }
  std::string serial = event.serial.value_or("");
  if (!accepts(*client, serial)) return;
  // Hints without a serial number are stored under that of the client's first device. If it has
  // none, they stay under the empty one, from where a later subscription can take them.
  if (const auto device_id = find_subscription(*client, serial)) {
    const DeviceInfo& device = devices_.at(*device_id).info;
    if (device.camera) VESK_LOG_ERROR(console, "Operation unsupported when in multi-model mode");
    serial = device.serial_number;
  }
  set_hints(*client, serial, event.hints, event.time);
}

void ClientLayer::set_hints(ClientStatus& client, const std::string& serial, std::vector<std::string> hints,
                            int64_t turn) {
  std::map<std::string, std::set<std::string>> before;  // by camera
  // Must be collected before client.set_hints() replaces the hints, or there would be nothing to
  // compare with afterwards.
  for (const auto& [camera, settings] : config_.cameras())
    if (settings.hints_before_fps) before[camera] = find_frame_rate_hints(camera);
  client.set_hints(serial, std::move(hints), turn);
  // What the client gives up, and nobody else gives, is new when it's told again.
  for (const auto& [camera, given_before] : before) {
    // Say the rate was set while clients A and B both gave hint h. When A gives it up, B still
    // gives it, and h stays on the list. When B does so too, h is erased, and giving it again
    // counts as newer than the rate.
    std::set<std::string> older = config_.hints_before_fps(camera);
    const std::set<std::string> given = find_frame_rate_hints(camera);
    for (const std::string& hint : given_before)
      if (given.count(hint) == 0) older.erase(hint);
    config_.set_hints_before_fps(camera, older);
  }
}

void ClientLayer::process(const ClassifierThresholdsUpdate& event) {
  ClientStatus* client = find_client(event.client_id);
  if (!client) {
    VESK_LOG_ERROR(console, "Failed attempt to update threshold: client {} doesn't exist.", event.client_id);
    return;
  }
  const std::string serial = event.serial.value_or("");
  if (!accepts(*client, serial)) return;
  const ThresholdsWish wish{event.time, event.init_threshold, event.kill_threshold};
  // A client's device gets the thresholds now, if grant() finds nothing newer. Otherwise they
  // wait, and replace both values of a wish that waits already.
  if (const auto device_id = find_subscription(*client, serial))
    grant(*device_id, wish);
  else
    client->waiting_thresholds[serial] = wish;
}

ClientStatus* ClientLayer::find_client(ClientId client_id) {
  const auto found = clients_.find(client_id);
  return found == clients_.end() ? nullptr : &found->second;
}

// Known serial numbers pass, as does the empty one. An unknown one takes one of ten places that
// the client has, so an eleventh is refused while the first ten still pass. This bounds the
// entries that requests can add to the client's tables.
bool ClientLayer::accepts(ClientStatus& client, const std::string& serial) const {
  constexpr size_t kMost = 10, kLongest = 100;
  const auto is_printable = [](char c) { return c >= ' ' && c <= '~'; };
  if (serial.empty() || cameras_.count(serial) != 0 || client.unseen.count(serial) != 0) return true;
  if (client.unseen.size() < kMost && serial.size() <= kLongest &&
      std::all_of(serial.begin(), serial.end(), is_printable))
    return client.unseen.insert(serial).second;
  VESK_LOG_INFO(console, "Discarding a request for one more unknown device (serial: {})", serial);
  return false;
}

std::optional<uint32_t> ClientLayer::find_subscription(const ClientStatus& client,
                                                       const std::string& serial) const {
  // The order of client.devices decides which one is first. Its ids must be in devices_, since
  // at() throws otherwise.
  for (const uint32_t device_id : client.devices)
    if (serial.empty() || devices_.at(device_id).info.serial_number == serial) return device_id;
  return std::nullopt;
}

}  // namespace vesk
