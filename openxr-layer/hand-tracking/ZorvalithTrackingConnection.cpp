/*
 * Keeps the process's one connection to the tracking service. Consumers share it through a slot
 * that holds it weakly, so it lives as long as somebody uses it, until EndForever stops it and
 * bars new ones. Its thread polls for messages and dispatches them: device events change the
 * device map under a mutex, and tracking frames get the runtime's time and go to their device.
 * Frames are discarded until consumers have added enough clock samples to the time fit. Hints,
 * frames and mode changes reach devices through pointers copied under the lock, after it is
 * released.
 */
#include "hand-tracking/ZorvalithTrackingConnection.h"

#include <algorithm>
#include <chrono>

#include "common/Config.h"
#include "common/Logging.h"
#include "hand-tracking/ConnectionMetadata.h"

namespace Zorvalith::OpenXR {
namespace {

// The longest wait of one poll, and the pause after a failed one. Stop may have to wait this long
// for the thread.
constexpr uint32_t kPollMilliseconds = 100;

// The pointer is weak so that the slot alone doesn't keep the connection open; the last consumer
// to leave closes it.
struct Slot {
  std::mutex mutex;
  std::weak_ptr<ZorvalithTrackingConnection> connection;  // guarded by mutex
  bool ended = false;                                     // guarded by mutex
};

/// Never destroyed: the application may still call the layer while the process ends.
Slot& ProcessSlot() {
  static auto& slot = *new Slot;
  return slot;
}

void LogClientEvent(uint32_t deviceId, const VESK_LOG_EVENT& event) {
  // The message may be null, which can't be formatted as a string.
  const char* const text = event.message ? event.message : "";
  switch (event.severity) {
    case eVeskLogSeverity_Debug:
      LAYER_LOG(VeskC, debug, "{} (ID: {})", text, deviceId);
      break;
    case eVeskLogSeverity_Error:
      LAYER_LOG(VeskC, error, "{} (ID: {})", text, deviceId);
      break;
    case eVeskLogSeverity_Warning:
      LAYER_LOG(VeskC, warning, "{} (ID: {})", text, deviceId);
      break;
    case eVeskLogSeverity_Information:
      LAYER_LOG(VeskC, info, "{} (ID: {})", text, deviceId);
      break;
  }
}

void LogDeviceStatus(const VESK_DEVICE_STATUS_CHANGE_EVENT& event) {
  const uint32_t id = event.device.id;
  // True only when all bits of the mask are set: status 2 doesn't have mask 6. Comparing both
  // states this way logs a change once, and not with every event while the condition lasts.
  const auto has = [](uint32_t status, uint32_t mask) { return (status & mask) == mask; };
  const uint32_t now = event.status;
  const uint32_t before = event.last_status;
  const auto began = [&](uint32_t mask) { return has(now, mask) && !has(before, mask); };
  const auto ended = [&](uint32_t mask) { return !has(now, mask) && has(before, mask); };

  if (began(eVeskDeviceStatus_Smudged))
    LAYER_LOG_WARN("Zorvalith tracking device lens has become smudged (ID: {})", id);
  if (began(eVeskDeviceStatus_LowResource))
    LAYER_LOG_WARN("Zorvalith tracking device has entered low-resource mode (ID: {})", id);
  if (began(eVeskDeviceStatus_Robust))
    LAYER_LOG_WARN("Zorvalith tracking device has entered robust mode (ID: {})", id);
  if (began(eVeskDeviceStatus_Paused))
    LAYER_LOG_WARN("Zorvalith device tracking has been paused (ID: {})", id);
  if (began(eVeskDeviceStatus_BadCalibration))
    LAYER_LOG_ERROR("Zorvalith device tracking has bad calibration (ID: {})", id);
  if (began(eVeskDeviceStatus_BadControl))
    LAYER_LOG_ERROR("Zorvalith device tracking has bad control status (ID: {})", id);
  if (began(eVeskDeviceStatus_BadFirmware))
    LAYER_LOG_ERROR("Zorvalith device tracking has bad firmware (ID: {})", id);
  if (began(eVeskDeviceStatus_BadTransport))
    LAYER_LOG_ERROR("Zorvalith device tracking has a bad transport (ID: {})", id);
  if (ended(eVeskDeviceStatus_Smudged))
    LAYER_LOG_INFO("Zorvalith tracking device lens is no longer smudged (ID: {})", id);
  if (ended(eVeskDeviceStatus_LowResource))
    LAYER_LOG_INFO("Zorvalith device has left low-resource mode (ID: {})", id);
  if (ended(eVeskDeviceStatus_Robust)) LAYER_LOG_INFO("Zorvalith device has left robust mode (ID: {})", id);
  if (ended(eVeskDeviceStatus_Paused))
    LAYER_LOG_INFO("Zorvalith device tracking has been resumed (ID: {})", id);
}

}  // namespace

bool FrameDropTest::ShouldDrop() {
  const auto config = Config::Current();
  if (!config->test_framedrops_enable) return false;
  // A run that has begun is finished before chance is asked again.
  if (left_ > 0) {
    --left_;
    return true;
  }
  // The draw lies between 0 and 1, so a frequency of 0 starts no run and 0.25 starts one for about
  // a quarter of the draws.
  if (std::uniform_real_distribution<float>()(generator_) >= config->test_framedrops_frequency) return false;
  // This frame is the first of the run: with 3 consecutive frames, two more follow.
  left_ = config->test_framedrops_consecutive_frames - 1;
  return true;
}

std::shared_ptr<ZorvalithTrackingConnection> ZorvalithTrackingConnection::Get(const LayerInstance& instance) {
  Slot& slot = ProcessSlot();
  // Held from the lookup until the new connection is stored, so that two first callers can't each
  // build one. If building throws, the slot is unchanged and the next caller tries again.
  const std::lock_guard lock(slot.mutex);
  if (slot.ended) throw ZorvalithTrackingError(eVeskRS_NotConnected, "The process ends");
  auto connection = slot.connection.lock();
  if (!connection) {
    connection = std::make_shared<ZorvalithTrackingConnection>(instance);
    slot.connection = connection;
  }
  return connection;
}

// Unlike Get, this never connects: it returns null when nobody holds a connection or after
// EndForever.
std::shared_ptr<ZorvalithTrackingConnection> ZorvalithTrackingConnection::Current() {
  Slot& slot = ProcessSlot();
  const std::lock_guard lock(slot.mutex);
  return slot.connection.lock();
}

void ZorvalithTrackingConnection::EndForever() {
  Slot& slot = ProcessSlot();
  std::shared_ptr<ZorvalithTrackingConnection> connection;
  {
    const std::lock_guard lock(slot.mutex);
    // Set under the same lock that Get takes, so no connection can be made after this one is taken
    // out.
    slot.ended = true;
    connection = slot.connection.lock();
    slot.connection.reset();
  }
  // Consumers may still hold the connection, so it is stopped explicitly rather than left to its
  // last owner. Stop joins a thread, and doing that under the lock would hold up every caller of
  // Get and Current.
  if (connection) connection->Stop();
}

// The loop starts as soon as the thread exists and uses the client, so the class must declare the
// thread after the members that the loop needs. Declaration order decides this, not the order of
// this list.
ZorvalithTrackingConnection::ZorvalithTrackingConnection(const LayerInstance& instance)
    : instance_(instance),
      client_(std::make_shared<ClientConnection>(BuildConnectionMetadata(instance.application))),
      thread_("hand tracking", [this] { ServiceMessageLoop(); }) {}

// The order matters. Once the thread has ended, it can add no more devices and no longer reads the
// client's handle; only then may the devices go, and the client after them.
void ZorvalithTrackingConnection::Stop() {
  running_ = false;
  thread_.join();
  ForgetDevices();
  client_.reset();
}

// The result is copied under the lock and shares ownership, so the device outlives its removal
// from the map while a caller uses it.
std::shared_ptr<ZorvalithTrackingDevice> ZorvalithTrackingConnection::FirstDevice() const {
  const std::shared_lock lock(mutex_);
  return devices_.empty() ? nullptr : devices_.begin()->second;
}

std::shared_ptr<ZorvalithTrackingDevice> ZorvalithTrackingConnection::FindDevice(uint32_t id) const {
  const std::shared_lock lock(mutex_);
  const auto found = devices_.find(id);
  return found == devices_.end() ? nullptr : found->second;
}

void ZorvalithTrackingConnection::ServiceMessageLoop() {
  while (running_) {
    VESK_CONNECTION_MESSAGE message{};
    const eVeskRS result = Client().PollConnection(client_->handle(), kPollMilliseconds, &message);
    // Nothing arrived. The timeout exists so that the loop looks at `running_` again.
    if (result == eVeskRS_Timeout) continue;
    if (result < 0) {
      LAYER_LOG_ERROR("Failed to poll tracking connection: {}", result);
      // A failing poll may return at once; without the pause the loop would spin and flood the
      // log.
      std::this_thread::sleep_for(std::chrono::milliseconds(kPollMilliseconds));
      continue;
    }
    // An exception that left the thread's function would end the process. Caught here, it costs
    // one event.
    try {
      Dispatch(message);
    } catch (const std::exception& error) {
      LAYER_LOG_ERROR("Failed to handle a tracking event: {}", error.what());
    }
  }
}

// The type decides which structure `event` points to, so each cast must match its case. Unlisted
// types are ignored.
void ZorvalithTrackingConnection::Dispatch(const VESK_CONNECTION_MESSAGE& message) {
  const uint32_t id = message.device_id;
  switch (message.type) {
    case eVeskEventType_Connection:
    case eVeskEventType_ConnectionLost:
      return ForgetDevices();  // their ids begin anew with every session
    case eVeskEventType_Device:
      return DeviceAdded(*static_cast<const VESK_DEVICE_EVENT*>(message.event));
    case eVeskEventType_DeviceFailure:
      return DeviceLost(static_cast<const VESK_DEVICE_FAILURE_EVENT*>(message.event)->device.id);
    case eVeskEventType_DeviceStatusChange:
      return LogDeviceStatus(*static_cast<const VESK_DEVICE_STATUS_CHANGE_EVENT*>(message.event));
    case eVeskEventType_DeviceTransform:
      return DeviceTransformChanged(id);
    case eVeskEventType_Tracking:
      return TrackingFrameReceived(id, *static_cast<const VESK_TRACKING_EVENT*>(message.event));
    case eVeskEventType_TrackingMode:
      return TrackingModeChanged(id, *static_cast<const VESK_TRACKING_MODE_EVENT*>(message.event));
    case eVeskEventType_LogEvent:
      return LogClientEvent(id, *static_cast<const VESK_LOG_EVENT*>(message.event));
    case eVeskEventType_LogEvents: {
      const auto& events = *static_cast<const VESK_LOG_EVENTS*>(message.event);
      for (uint32_t i = 0; i < events.count; ++i) LogClientEvent(id, events.events[i]);
      return;
    }
    default:
      return;
  }
}

void ZorvalithTrackingConnection::DeviceAdded(const VESK_DEVICE_EVENT& event) {
  // Built before the lock is taken, so that threads looking for a device don't wait for it.
  const auto device = std::make_shared<ZorvalithTrackingDevice>(client_, event.device);
  {
    const std::lock_guard lock(mutex_);
    devices_.emplace(device->id(), device);  // a known one stays
  }
  // Must run after the lock is released, because it takes the same mutex. It sends the hints to
  // all devices, not just the new one.
  UpdateTrackingHints();
}

void ZorvalithTrackingConnection::DeviceLost(uint32_t id) {
  // Locals are destroyed in reverse order, so this one must be declared before the lock. Erasing
  // the entry directly could close the device while the mutex is held.
  Device device;  // closed after the lock is released
  const std::lock_guard lock(mutex_);
  const auto found = devices_.find(id);
  if (found == devices_.end()) return;
  device = std::move(found->second);
  devices_.erase(found);
}

void ZorvalithTrackingConnection::ForgetDevices() {
  Devices devices;  // closed after the lock is released
  const std::lock_guard lock(mutex_);
  devices.swap(devices_);
}

void ZorvalithTrackingConnection::TrackingFrameReceived(uint32_t deviceId, const VESK_TRACKING_EVENT& event) {
  // Until the fit has more than half of its samples, a converted time would mean little, so the
  // frame is lost. The drop test is asked only after that.
  if (!timeFit.IsReady() || frameDropTest_.ShouldDrop()) return;
  const Device device = FindDevice(deviceId);
  if (!device) return;

  auto frame = std::make_shared<TrackingFrame>();
  frame->time = timeFit.Convert(event.info.timestamp);
  frame->id = event.tracking_frame_id;
  // Copies the hands, so the frame doesn't depend on the message's memory.
  frame->hands.assign(event.hands, event.hands + event.hand_count);
  // Both times go through the same fit, so its offset cancels out: a frame stamped 5000
  // microseconds ago has an age of about 5,000,000 ns.
  const XrDuration age = timeFit.Convert(Client().GetNow()) - frame->time;
  device->AddFrame(std::move(frame), age);
}

void ZorvalithTrackingConnection::TrackingModeChanged(uint32_t deviceId,
                                                      const VESK_TRACKING_MODE_EVENT& event) {
  // Ends the exchange: once the device reports HMD mode, nothing more is requested.
  if (event.current_tracking_mode == eVeskTrackingMode_HMD) return;
  LAYER_LOG_INFO("Device is not currently in HMD mode, setting to HMD");
  if (const Device device = FindDevice(deviceId)) device->SetHeadMountedMode();
}

void ZorvalithTrackingConnection::DeviceTransformChanged(uint32_t deviceId) {
  const Device device = FindDevice(deviceId);
  // The device may have been removed before its event was handled.
  if (!device) return;
  LAYER_LOG_DEBUG("Device transform changed for deviceID: {}", deviceId);
  device->TransformChanged();
}

std::vector<std::string> ZorvalithTrackingConnection::GetTrackingHints() const {
  constexpr const char* kImmersive = "app_immersive";
  constexpr const char* kPassthrough = "app_passthrough";
  std::vector<std::string> hints = instance_.hints();
  const auto has = [&](const char* hint) {
    return std::find(hints.begin(), hints.end(), hint) != hints.end();
  };
  // A hint about immersion or passthrough that is already in the list wins, so the two never end
  // up together through this function.
  if (!Config::Current()->hinting_auto_hint_blend_mode || has(kImmersive) || has(kPassthrough)) return hints;

  const XrEnvironmentBlendMode mode = instance_.blendMode();
  // Additive and alpha-blend modes let the room show through and give the passthrough hint; any
  // other mode, such as opaque, gives the immersive one.
  const bool seesRoom =
      mode == XR_ENVIRONMENT_BLEND_MODE_ADDITIVE || mode == XR_ENVIRONMENT_BLEND_MODE_ALPHA_BLEND;
  hints.push_back(seesRoom ? kPassthrough : kImmersive);
  return hints;
}

void ZorvalithTrackingConnection::UpdateTrackingHints() {
  // Held while the list is built and sent. Otherwise a thread with an older list could send it
  // after a newer one.
  const std::lock_guard sending(hintsMutex_);
  const std::vector<std::string> hints = GetTrackingHints();
  Devices devices;
  {
    const std::shared_lock lock(mutex_);
    // Sending works on a copy, so frames and lookups don't wait for it, and a device that is
    // removed meanwhile stays alive until the loop is done.
    devices = devices_;
  }
  for (const auto& [id, device] : devices) {
    // Caught for each device, so that one which refuses doesn't keep the hints from the rest.
    try {
      device->SetTrackingHints(hints);
    } catch (const ZorvalithTrackingError& error) {
      LAYER_LOG_ERROR("{}: {}", error.what(), error.result);  // hints are no reason to fail a frame
    }
  }
}

}  // namespace Zorvalith::OpenXR
