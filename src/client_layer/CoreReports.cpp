// What the client layer does when the core layer reports something.
#include <utility>

#include "client_layer/ClientLayer.h"
#include "client_layer/OriginConversions.h"
#include "log/Log.h"

namespace vesk {

// ---- Measurements ----

const ClientLayer::DeviceRecord* ClientLayer::find_reporter(uint32_t device_id, const char* report) const {
  const DeviceRecord* device = find_device(device_id);
  if (!device)
    VESK_LOG(console, error, "vesk::ClientLayer::process", "Discarding {} with unknown device_id: {}", report,
             device_id);
  return device;
}

template <typename Predicate>
std::vector<ClientId> ClientLayer::subscribers(uint32_t device_id, Predicate wanted) const {
  std::vector<ClientId> ids;
  for (const auto& [id, client] : clients_)
    if (client.isSubscribedTo(device_id) && wanted(client)) ids.push_back(id);
  return ids;
}

// Converts the payload once per origin, not per client, and sends one message for all clients of
// that origin. Two clients with `DeviceCenter` and one with `PrimaryCamera` make two messages; an
// origin without clients costs no conversion.
template <typename News, typename Payload, typename Convert>
void ClientLayer::distribute(const Payload& payload, const char* report, Convert convert) {
  const DeviceRecord* device = find_reporter(payload.device_id, report);
  if (!device) return;
  // Has to name every origin: clients of one left out here would get nothing.
  for (const ClientOrigin origin : {ClientOrigin::DeviceCenter, ClientOrigin::PrimaryCamera}) {
    auto clients =
        subscribers(payload.device_id, [&](const ClientStatus& client) { return client.origin == origin; });
    if (!clients.empty())
      output_queue_.push(
          std::make_shared<News>(std::move(clients), convert(payload, origin), device->info.serial_number));
  }
}

void ClientLayer::process(const CoreTrackingEvent& event) {
  distribute<ClientTrackingEvent>(event.tracking_event, "CoreTrackingEvent",
                                  [&](const TrackingEvent& hands, ClientOrigin origin) {
                                    return convert_tracking_event(hands, origin, config_.hand_scale_factor());
                                  });
}

void ClientLayer::process(const CoreFiducialEvent& event) {
  distribute<ClientFiducialEvent>(event.fiducial_event, "CoreFiducialEvent", convert_fiducial_event);
}

void ClientLayer::process(const CoreHeadPoseEvent& event) {
  distribute<ClientHeadPoseEvent>(event.head_pose_event, "CoreHeadPoseEvent",
                                  [](const HeadPoseEvent& pose, ClientOrigin) { return pose; });
}

/// A new calibration comes with the camera positions that belong to it, in one message.
void ClientLayer::process(const CoreCalibEvent& event) {
  const CalibEvent& news = event.calibration_event;
  // A report without a calibration ends here, and what was known stays.
  if (!news.calibration) return;
  const auto device = devices_.find(news.device_id);
  if (device != devices_.end()) {
    DeviceInfo& info = device->second.info;
    // Has to be found out before the two assignments. All clients are sent the new list,
    // subscribed or not, ahead of the calibration itself.
    const bool changed = info.calibration != news.calibration || info.transforms != event.transforms;
    info.calibration = news.calibration;
    info.transforms = event.transforms;
    if (changed)
      for (const auto& [id, client] : clients_) send_device_list(id, client);
  }
  distribute<ClientCalibEvent>(news, "CoreCalibEvent",
                               [](const CalibEvent& calibration, ClientOrigin) { return calibration; });
}

void ClientLayer::process(const CoreImageEvent& event) {
  const ImageEvent& image = event.image_event;
  const DeviceRecord* device = find_reporter(image.device_id, "CoreImageEvent");
  if (!device) return;
  // The device may go on sending for a while after images were forbidden.
  const bool allowed = config_.images_allowed();
  const std::string& serial = device->info.serial_number;
  // With images forbidden nobody qualifies; the message is queued even so, with an empty list of
  // clients.
  auto clients = subscribers(image.device_id,
                             [&](const ClientStatus& client) { return allowed && client.images(serial); });
  output_queue_.push(std::make_shared<ClientImageEvent>(std::move(clients), image, serial));
}

void ClientLayer::process(const CoreIMUEvent& event) {
  const IMUEvent& sample = event.imu_event;
  const DeviceRecord* device = find_reporter(sample.device_id, "CoreIMUEvent");
  if (!device) return;
  // Samples aren't converted, so one message serves both origins.
  auto clients = subscribers(sample.device_id, [](const ClientStatus&) { return true; });
  output_queue_.push(
      std::make_shared<ClientIMUEvent>(std::move(clients), sample, device->info.serial_number));
}

void ClientLayer::process(const DeviceTemperatureEvent& event) {
  std::vector<ClientId> everybody;
  for (const auto& [id, client] : clients_) everybody.push_back(id);
  // Looked up without `find_reporter`: temperatures of a device that isn't listed are passed on
  // too, with an empty serial number.
  const DeviceRecord* device = find_device(event.device_id);
  output_queue_.push(std::make_shared<ClientDeviceTemperature>(
      std::move(everybody), event.device_id, event.temperatures, device ? device->info.serial_number : ""));
}

// ---- The state of devices ----

void ClientLayer::process(const TrackingStatus& event) {
  const auto found = devices_.find(event.device_id);
  if (found == devices_.end()) {
    VESK_LOG_INFO(console, "Status for device {} added, but this device does not exist.", event.device_id);
    return;
  }
  // All of this is stored before `follow_wishes`, where `choose_device` reads `can_track`: the
  // report may move clients to another device.
  DeviceInfo& device = found->second.info;
  device.running = event.tracking;
  device.can_track = event.can_track;
  device.camera_orientation = event.camera_orientation;
  // Without a mode in the report, the last one known stays.
  if (event.tracking_mode) update_tracking_mode(found->second, *event.tracking_mode);
  follow_wishes();
}

// Tells the device's clients when the mode has changed, or when the first report after a request
// shows another mode than asked. If A runs, B is asked and A is reported, nothing has changed, but
// the clients hear that it is still A.
void ClientLayer::update_tracking_mode(DeviceRecord& device, TrackingMode mode) {
  const bool is_refused =
      std::exchange(device.awaits_mode, false) && mode != TrackingModeOf(device.asked_mode.set);
  if (std::exchange(device.info.tracking_mode, mode) == mode && !is_refused) return;
  for (const auto& [id, client] : clients_) {
    if (!client.isSubscribedTo(device.info.device_id)) continue;
    VESK_LOG_INFO(console, "Tracking mode has been changed to {} for device {} (client {})",
                  TrackingModeToString(mode), device.info.device_id, id);
    send_policy_flags(id, device.info.device_id);
  }
}

void ClientLayer::process(const CoreDeviceList& event) {
  // `devices_` is built afresh from the list. What is left in `known` at the end, the devices that
  // have gone, is dropped with it.
  std::map<uint32_t, DeviceRecord> known = std::exchange(devices_, {});
  for (const DeviceInfo& info : event.devices) {
    // Has to be asked before the next line, where `known[...]` would add an empty record for a new
    // device.
    const bool is_new = known.count(info.device_id) == 0;
    DeviceRecord& device = devices_[info.device_id] = std::move(known[info.device_id]);
    // The list replaces all of `info`; a known device gets back just the mode that it had.
    const TrackingMode mode = std::exchange(device.info, info).tracking_mode;
    if (!is_new) device.info.tracking_mode = mode;  // its changes are reported
    cameras_[info.serial_number];
    if (is_new && !info.camera) configure_new_device(device);
  }
  for (const auto& [id, client] : clients_) send_device_list(id, client);
  follow_wishes();  // after the list: this may tell clients about their new device
}

// Sends the camera's saved settings, except those that are marked in `own_settings`. A device with
// `own_settings.frame_rate` isn't asked for `camera.fps`, but still gets the mask.
void ClientLayer::configure_new_device(DeviceRecord& record) {
  DeviceInfo& device = record.info;
  const ClientConfig::Camera camera = config_.camera(device.serial_number);
  auto request = std::make_shared<ConfigureTracking>(device.device_id);
  if (!device.own_settings.orientation)
    request->camera_orientation = device.camera_orientation = camera.orientation;
  request->image_mask = camera.mask;
  if (!device.own_settings.frame_rate) request->frame_rate = camera.fps;
  if (!device.own_settings.tracking_mode) request->tracking_mode = camera.tracking_mode;
  // The camera has read these two while it was opened; they may have changed since.
  request->isp_enabled = config_.isp_enabled();
  request->auto_exposure_enabled = config_.autoexposure_enabled(device.tracking_mode);
  // The record takes the requested mode at once, without waiting for the report; lacking a
  // request, it keeps the mode from the list.
  device.tracking_mode = request->tracking_mode.value_or(device.tracking_mode);  // soon
  // All bits count as told when the saved mode was set. With 100 as that time, a client's wish
  // from 90 is too old to change the mode, one from 110 isn't.
  record.asked_mode = ModeWish(~0U, PolicyFlagOf(device.tracking_mode), camera.tracking_mode_time);
  core_layer_.PushInputEvent(std::move(request));
  // Thresholds granted earlier outlast the device: a camera that returns gets them again.
  if (const auto& thresholds = cameras_[device.serial_number])
    core_layer_.PushInputEvent(std::make_shared<ClassifierThresholdsCoreEvent>(
        device.device_id, thresholds->init, thresholds->kill));
}

}  // namespace vesk
