#include <system_error>
#include <utility>

#include "VeskC/DevicePID.h"
#include "core_layer/CoreLayer.h"
#include "log/Log.h"

namespace vesk {
namespace {

uint32_t productId(const std::string& device_type) {
  if (device_type == "KVN") return eVeskDevicePID_Alder;
  if (device_type == "TQ880") return eVeskDevicePID_TQ880;
  if (device_type == "6Wz") return eVeskDevicePID_6Wz;
  if (device_type == "Vesk Sensor 2") return eVeskDevicePID_VeskSensor2;
  return 0;
}

/// The device that clients see for one of the models on a camera.
DeviceInfo modelDevice(DeviceInfo info, const MultiModelEntry& entry) {
  info.camera = {info.device_id, info.serial_number};
  info.serial_number = ModelCandidate{entry.model_name, entry.bone_length_correction}.serial_number();
  info.device_hardware = "Virtual " + info.device_hardware;
  info.device_id = entry.virtual_device_id;
  return info;
}

}  // namespace

void CoreLayer::DevicesUpdated() {
  std::optional<KnownDevices> devices{{device_layer_.GetDeviceIds(), device_layer_.GetDevices()}};
  {
    const std::lock_guard lock(mutex_);
    known_devices_.swap(devices);
  }
  devices_changed_ = true;
}

void CoreLayer::fetchFirstDevices() {
  try {
    // This waits while cameras are opened, and the device layer may tell about them meanwhile.
    KnownDevices devices{device_layer_.GetDeviceIds(), device_layer_.GetDevices()};
    const std::lock_guard lock(mutex_);
    if (!known_devices_) known_devices_ = std::move(devices);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Initial DeviceUpdated() Failure: {}", error.what());
  }
  devices_changed_ = true;
}

void CoreLayer::updateRunners() try {
  Devices devices;
  {
    const std::lock_guard lock(mutex_);
    if (known_devices_) devices = known_devices_->devices;
  }
  if (removeRunners(devices)) publishDevices();
  createRunners(devices);
  publishDevices();
  if (!startRunners()) publishDevices();
} catch (const std::exception& error) {
  VESK_LOG_ERROR(console, "DeviceUpdated() Failure: {}", error.what());
}

bool CoreLayer::removeRunners(const Devices& devices) {
  Runners removed;
  {
    const std::lock_guard lock(mutex_);
    for (auto entry = runners_.begin(); entry != runners_.end();) {
      const auto runner = entry++;
      const auto device = devices.find(runner->first);
      if (device != devices.end() && device->second == runner->second->captureDevice()) continue;
      if (!multi_model_entries_.empty() && multi_model_entries_.front().device_id == runner->first)
        multi_model_entries_.clear();
      removed.insert(runners_.extract(runner));
    }
  }

  bool replaced = false;
  for (auto& [id, runner] : removed) {
    if (observer_) observer_->onDeviceRemoved();
    letLeave(std::move(runner));
    replaced |= devices.count(id) != 0;
  }
  return replaced;
}

void CoreLayer::letLeave(Runner runner) try {
  leaving_.remove_if([](const Leaving& other) { return other.has_ended->load(); });
  runner->leave();
  const auto has_ended = std::make_shared<std::atomic<bool>>(false);
  leaving_.push_back(
      {has_ended, platform::Thread("leaving runner", [runner = std::move(runner), has_ended]() mutable {
         runner->stop();
         runner.reset();
         *has_ended = true;
       })});
} catch (const std::system_error&) {
  // No thread could be had, so the runner has ended right here.
}

void CoreLayer::createRunners(const Devices& devices) {
  Runners created;
  for (const auto& [id, device] : devices) {
    if (findRunner(id)) continue;
    try {
      const CameraOrientation orientation =
          device->own_settings().orientation.value_or(CameraOrientation::FixedNormal);
      const Runner runner = make_runner_(config_, *this, id, device, orientation, MaskConfig());
      created[id] = runner;
      if (observer_) observer_->onDeviceAdded();
    } catch (const std::exception& error) {
      noteProblem(id, "can't be tracked", error);
    }
  }
  const std::lock_guard lock(mutex_);
  runners_.insert(created.begin(), created.end());
}

bool CoreLayer::startRunners() {
  Runners runners;
  {
    const std::lock_guard lock(mutex_);
    runners = runners_;
  }
  const bool is_retry = std::exchange(next_start_, {}).has_value();
  bool all_started = true;
  for (const auto& [id, runner] : runners) {
    if (runner->isStarted()) continue;
    try {
      runner->start();
    } catch (const std::system_error& error) {
      if (!is_retry) VESK_LOG_ERROR(console, "Tracking of device {} can't start yet: {}", id, error.what());
      next_start_ = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    } catch (const std::exception& error) {
      VESK_LOG_ERROR(console, "Tracking of device {} can't start: {}", id, error.what());
      all_started = false;
      const std::lock_guard lock(mutex_);
      runners_.erase(id);
    }
  }
  return all_started;
}

void CoreLayer::publishDevices() {
  const std::lock_guard order(status_order_);
  Devices devices;
  Runners runners;
  std::vector<MultiModelEntry> entries;
  {
    const std::lock_guard lock(mutex_);
    if (known_devices_) devices = known_devices_->devices;
    runners = runners_;
    entries = multi_model_entries_;
  }

  std::vector<DeviceInfo> list;
  for (const auto& [id, runner] : runners) {
    const auto device = devices.find(id);
    if (device == devices.end() || device->second != runner->captureDevice()) continue;
    try {
      const DeviceInfo info = describe(id, *runner);
      if (entries.empty() || entries.front().device_id != id) {
        list.push_back(info);
      } else {
        for (const MultiModelEntry& entry : entries) list.push_back(modelDevice(info, entry));
      }
    } catch (const std::exception& error) {
      noteProblem(id, "doesn't answer", error);
    }
  }
  core_out_.push(std::make_shared<CoreDeviceList>(std::move(list)));
}

void CoreLayer::noteProblem(uint32_t device_id, const char* problem, const std::exception& error) {
  VESK_LOG_ERROR(console, "Device {} {}: {}", device_id, problem, error.what());
  const std::lock_guard lock(mutex_);
  problems_[device_id] = error.what();
}

DeviceInfo CoreLayer::describe(uint32_t device_id, const TrackingRunner& runner) const {
  const TrackingRunner::Device& device = runner.device();
  const TrackingRunner::Status status = runner.status();
  const TrackingRunner::Source source = runner.source();  // before the flags: it looks for the transform
  const CaptureDevice& camera = *runner.captureDevice();

  DeviceInfo info;
  info.serial_number = device.serial_number;
  info.device_hardware = device.type;
  info.device_firmware = device.firmware_version;
  info.device_id = device_id;
  info.running = status.tracking;
  info.can_track = status.can_track;
  info.product_id = productId(device.type);
  info.baseline = source.calibration ? source.calibration->get_baseline() : 0;
  info.camera_orientation = status.camera_orientation;
  info.tracking_mode = status.tracking_mode;
  info.own_settings = camera.own_settings();
  info.device_transform_is_available = camera.has_device_transform();
  info.device_transform_is_set = camera.has_custom_device_transform();
  info.device_transform_configurable = camera.is_device_transform_configurable();
  info.transforms = withMountCorrection(source);
  info.camera_count = device.camera_count;
  info.calibration = source.calibration;
  info.image_width = static_cast<int32_t>(device.image_size.width);
  info.image_height = static_cast<int32_t>(device.image_size.height);
  info.device_usb_speed = device.usb_speed.value_or(0);
  return info;
}

}  // namespace vesk
