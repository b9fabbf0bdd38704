/*
 * Carries requests from clients to the core layer and reports back, and answers calls about
 * devices and settings. One worker thread takes requests from input_queue_ and reports from the
 * core layer in turn; dispatch() hands them to the process() overload for their type, under
 * mutex_. Answers leave through output_queue_. Changes to settings that concern devices go through
 * change_settings(), which takes the same mutex, lets follow_wishes() pass on the consequences and
 * saves once the lock is gone. The mutex isn't recursive, so process() and its helpers must not
 * call public methods that lock.
 */
#include "client_layer/ClientLayer.h"

#include <cxxabi.h>

#include <Eigen/LU>
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "Capture/custom_device_transforms/DefaultDeviceTransforms.h"
#include "HintResolver/Hints.h"
#include "client_layer/OriginConversions.h"
#include "log/Log.h"

namespace vesk {
namespace {

// __cxa_demangle allocates with malloc, hence std::free. When it returns null, the raw name
// serves; a null type means that no event was in hand.
std::string NameOf(const std::type_info* type) {
  if (!type) return "";
  const std::unique_ptr<char, decltype(&std::free)> name(
      abi::__cxa_demangle(type->name(), nullptr, nullptr, nullptr), std::free);
  return name ? name.get() : type->name();
}

}  // namespace

ClientLayer::ClientLayer(ICoreLayer& core_layer, Config& settings)
    : core_layer_(core_layer), config_(settings), paused_(config_.is_paused()) {}

ClientLayer::~ClientLayer() { stop(); }

void ClientLayer::start() {
  worker_thread_ = platform::Thread("client layer", [this] { worker(); });
}

// Clears running_ before the join, which would otherwise wait for a loop that goes on. The
// destructor calls this as well.
void ClientLayer::stop() {
  running_ = false;
  worker_thread_.join();
}

std::shared_ptr<const ClientEventOut> ClientLayer::PopOutputEvent(std::chrono::milliseconds timeout) {
  return output_queue_.pop(timeout);
}

// The push comes before EndWait(), so that a worker which stops waiting finds the request in the
// queue.
void ClientLayer::PushInputEvent(std::shared_ptr<const ClientEventIn> event) {
  input_queue_.push(std::move(event));
  core_layer_.EndWait();
}

// ---- The worker ----

void ClientLayer::worker() {
  // Counted over the whole run: a good round doesn't set the count back. The first two exceptions
  // are logged and the loop goes on; the third sets failed_ and ends the thread without emptying
  // the input queue as below.
  constexpr int kMaxAttempts = 3;
  int attempt = 1;
  while (running_) {
    try {
      handleWaitingEvents();
    } catch (const std::exception& error) {
      // dispatch() leaves processing_ set when a handler throws, which gives the name here.
      // Clearing it keeps that name out of the message for a later exception from outside a
      // handler.
      const std::string event = NameOf(std::exchange(processing_, nullptr));
      if (attempt == kMaxAttempts) {
        VESK_LOG_ERROR(console,
                       "Client Layer loop ended by exception: {} - Processing: {}, Terminating after {} "
                       "attempts.",
                       error.what(), event, attempt);
        failed_ = true;
        return;
      }
      VESK_LOG_ERROR(console, "Client Layer loop exception: {} - Processing: {}, Attempt count: {}",
                     error.what(), event, attempt);
      ++attempt;
    }
  }

  // What clients asked for before the end still counts: the settings keep the tracking modes.
  try {
    while (const auto request = input_queue_.pop(std::chrono::milliseconds(0))) dispatch(*request);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Client Layer ended by exception: {}", error.what());
  }
}

/// Many requests for each report, so that none waits for long; but no more than take a moment, whatever they
/// ask for, so that clients which flood the service don't hold up the frames. For the same reason, their
/// answers must have left before there are more.
void ClientLayer::handleWaitingEvents() {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kMaxTime(1);
  constexpr size_t kMaxAnswers = 50;
  constexpr std::chrono::milliseconds kMaxWait(50);

  // Anything but zero also ends the loop. It stays 0 when the time runs out, and a report is then
  // taken without waiting; it's 1 ms while 50 or more answers are unsent, and 50 ms when no
  // request is left.
  std::chrono::milliseconds wait(0);
  for (const auto end = Clock::now() + kMaxTime; wait == wait.zero() && Clock::now() < end;) {
    // Tested before each pop, so that requests stay in their queue while answers pile up.
    if (output_queue_.size() >= kMaxAnswers)
      wait = std::chrono::milliseconds(1);
    else if (const auto request = input_queue_.pop(std::chrono::milliseconds(0)))
      dispatch(*request);
    else
      wait = kMaxWait;
  }

  if (const auto report = core_layer_.PopOutputEvent(wait))
    dispatch(*report);
  else if (wait == kMaxWait)
    VESK_LOG_TRACE(console, "ClientLayer did not receive a core event in {}ms", wait.count());
}

// accept() calls back the process() overload for the event's real type. The lock covers the
// consequences too, so the public getters wait until they are done.
template <typename Event>
void ClientLayer::dispatch(const Event& event) {
  const std::lock_guard lock(mutex_);
  processing_ = &typeid(event);
  event.accept(*this);
  // Event is the base class ClientEventIn for requests, so this follows them and not the reports.
  // If process() throws, it's left to the next request or settings change.
  if constexpr (std::is_same_v<Event, ClientEventIn>) follow_wishes();
  processing_ = nullptr;
}

// ---- Devices ----

const std::string& ClientLayer::DeviceRecord::camera_serial() const {
  return info.camera ? info.camera->serial_number : info.serial_number;
}

uint32_t ClientLayer::DeviceRecord::camera_id() const {
  return info.camera ? info.camera->device_id : info.device_id;
}

uint32_t ClientLayer::count_subscribers(uint32_t device_id) const {
  return std::count_if(clients_.begin(), clients_.end(),
                       [&](const auto& entry) { return entry.second.isSubscribedTo(device_id); });
}

// An id of a device itself comes first, then that of a shared camera. If camera 7 isn't listed but
// runs models 8 and 9, asking for 7 gives the record of 8, the lowest id. The pointer goes into
// devices_, so it must not be used after the lock ends.
const ClientLayer::DeviceRecord* ClientLayer::find_device(uint32_t device_id) const {
  const auto found = devices_.find(device_id);
  if (found != devices_.end()) return &found->second;
  for (const auto& [id, device] : devices_)
    if (device.camera_id() == device_id) return &device;
  return nullptr;
}

// Compares the devices' own serial numbers, not camera_serial(), so a shared camera isn't found by
// its number unless it's listed itself.
std::optional<uint32_t> ClientLayer::find_device(const std::string& serial) const {
  for (const auto& [id, device] : devices_)
    if (device.info.serial_number == serial) return id;
  return std::nullopt;
}

void ClientLayer::send_device_list(ClientId client_id, const ClientStatus& client) {
  std::vector<DeviceInfo> list;
  for (const auto& [id, device] : devices_) {
    // A copy: the default transform fits this client's headset and must not get into devices_,
    // which serves the other clients too.
    DeviceInfo& info = list.emplace_back(device.info);
    if (info.device_transform_is_set || client.headset.empty()) continue;

    if (const auto transform = qm::DefaultDeviceTransform(client.headset, info.device_hardware))
      info.transforms.deviceTransform = *transform;
    else
      VESK_LOG_INFO(console, "No default device transform available for {}", client.headset);
  }
  output_queue_.push(
      std::make_shared<ClientDeviceList>(client_id, convert_device_list(client.origin, std::move(list))));
}

std::vector<DeviceSummary> ClientLayer::get_devices() const {
  const std::lock_guard lock(mutex_);
  std::vector<DeviceSummary> summaries;
  for (const auto& [id, device] : devices_)
    summaries.push_back({id, device.info.device_hardware, count_subscribers(id), device.info.running,
                         device.info.serial_number, device.info.device_firmware});
  return summaries;
}

// The id of a shared camera gives the details of one of its models, so device_id in the answer can
// differ from the one asked for.
std::optional<DeviceDetails> ClientLayer::get_device_info(uint32_t device_id) const {
  const std::lock_guard lock(mutex_);
  const DeviceRecord* device = find_device(device_id);
  if (!device) return std::nullopt;
  const DeviceInfo& info = device->info;
  Matrix4 transform = info.transforms.deviceTransform;
  // From where it's set unless somebody names another origin
  if (info.device_transform_is_set) transform = transform * info.transforms.toLegacyFrame.inverse();
  return DeviceDetails{info.device_hardware,
                       info.serial_number,
                       info.device_firmware,
                       info.device_id,
                       info.device_transform_is_available,
                       info.device_transform_is_set,
                       info.device_transform_configurable,
                       transform,
                       info.device_usb_speed};
}

std::optional<CameraOrientation> ClientLayer::get_device_status(uint32_t device_id) const {
  const std::lock_guard lock(mutex_);
  const DeviceRecord* device = find_device(device_id);
  return device ? std::optional(device->info.camera_orientation) : std::nullopt;
}

// ---- Settings ----

/// Saving waits for the disk, and therefore for the end of the lock.
template <typename Change>
void ClientLayer::change_settings(Change change) {
  {
    // An exception from change() skips both follow_wishes() and the saving. A change that can be
    // refused should therefore throw before it alters anything, as in set_camera_orientation().
    const std::lock_guard lock(mutex_);
    change();
    follow_wishes();
  }
  config_.save_configuration();
}

bool ClientLayer::images_allowed() const { return config_.images_allowed(); }

void ClientLayer::set_images_allowed(bool allowed) {
  change_settings([&] { config_.set_images_allowed(allowed); });
}

// False for Automatic, before anything happens, and for an unknown device. A device that shares
// its camera throws instead, with nothing changed or saved.
bool ClientLayer::set_camera_orientation(uint32_t device_id, CameraOrientation orientation) {
  if (orientation == CameraOrientation::Automatic) return false;
  bool is_known = false;
  change_settings([&] {
    const DeviceRecord* device = find_device(device_id);
    is_known = device != nullptr;
    if (!is_known) return;
    if (device->info.camera) throw std::runtime_error("Operation unsupported when in multi-model mode");
    config_.set_camera_orientation(device->info.serial_number, orientation);
    configure(device_id, &ConfigureTracking::camera_orientation, orientation);
  });
  return is_known;
}

bool ClientLayer::set_frame_rate(uint32_t device_id, double fps) {
  bool is_known = false;
  change_settings([&] {
    const DeviceRecord* device = find_device(device_id);
    is_known = device != nullptr;
    if (!is_known) return;
    const std::string& serial = device->camera_serial();
    // The hints about the frame rate that clients give at this moment go with the new rate, as
    // older than it. set_hints() strikes them from that list once nobody gives them.
    config_.set_fps(serial, fps, find_frame_rate_hints(serial));
    configure(device->camera_id(), &ConfigureTracking::frame_rate, fps);

    // Hints that the camera has got are older, also when nobody uses it now. Several models have none.
    const auto camera = devices_.find(device->camera_id());
    if (camera == devices_.end() || !camera->second.hints) return;
    // A reference into the record, so that the record keeps matching what the core layer is told
    // below.
    std::vector<std::string>& hints = camera->second.hints->valid;
    hints.erase(std::remove_if(hints.begin(), hints.end(), qm::Hints::setsFrameRate), hints.end());
    core_layer_.PushInputEvent(std::make_shared<AggregateHintsUpdate>(camera->first, *camera->second.hints));
  });
  return is_known;
}

bool ClientLayer::is_paused() const {
  const std::lock_guard lock(mutex_);
  return paused_;
}

// Changes the setting and the state in force, so it also overrides what a client asked for with
// PauseUpdate, which touches paused_ alone.
void ClientLayer::set_paused(bool paused) {
  change_settings([&] {
    config_.set_paused(paused);
    paused_ = paused;
  });
}

// Isn't kept as a setting: nothing is saved, and the request goes to the devices listed now.
void ClientLayer::set_model_evaluation_paused(bool paused) {
  const std::lock_guard lock(mutex_);
  configure_all(&ConfigureTracking::model_evaluation_paused, paused);
}

MaskConfig ClientLayer::get_image_mask(uint32_t device_id) const {
  const std::lock_guard lock(mutex_);
  const DeviceRecord* device = find_device(device_id);
  return device ? config_.camera(device->camera_serial()).mask : MaskConfig();
}

void ClientLayer::set_image_mask(uint32_t device_id, const MaskConfig& mask) {
  change_settings([&] {
    const DeviceRecord* device = find_device(device_id);
    if (!device) return;
    config_.set_image_mask(device->camera_serial(), mask);
    configure(device->camera_id(), &ConfigureTracking::image_mask, mask);
  });
}

bool ClientLayer::autoexposure_enabled(TrackingMode mode) const { return config_.autoexposure_enabled(mode); }

void ClientLayer::set_autoexposure_enabled(TrackingMode mode, bool enabled) {
  change_settings([&] {
    config_.set_autoexposure_enabled(mode, enabled);
    // All of them: some may just be taking over that mode. They look up what holds for theirs.
    configure_all(&ConfigureTracking::auto_exposure_enabled, enabled);
  });
}

std::optional<bool> ClientLayer::frame_subtraction() const { return config_.frame_subtraction(); }

void ClientLayer::set_frame_subtraction(bool enabled) {
  change_settings([&] {
    config_.set_frame_subtraction(enabled);  // first: the cameras read it when they are told
    configure_all(&ConfigureTracking::frame_subtraction, enabled);
  });
}

bool ClientLayer::isp_enabled() const { return config_.isp_enabled(); }

void ClientLayer::set_isp_enabled(bool enabled) {
  change_settings([&] {
    // The result decides whether the devices are told; change_settings() saves either way.
    if (config_.set_isp_enabled(enabled)) configure_all(&ConfigureTracking::isp_enabled, enabled);
  });
}

float ClientLayer::hand_scale_factor() const { return config_.hand_scale_factor(); }

// Touches no device or table, so it needs neither mutex_ nor follow_wishes(). When the settings
// refuse the factor, nothing is saved.
bool ClientLayer::set_hand_scale_factor(float factor) {
  if (!config_.set_hand_scale_factor(factor)) return false;
  VESK_LOG_INFO(console, "Setting hand scale factor to: {}", factor);
  config_.save_configuration();
  return true;
}

}  // namespace vesk
