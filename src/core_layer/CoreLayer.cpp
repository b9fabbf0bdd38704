/*
 * Holds the core layer's life cycle and its input thread. Start registers for device updates and
 * launches the thread, which alternates between bringing the runners in line with the devices and
 * handling one queued client event. Stop reverses this: it ends the thread first and then lets the
 * runners go. Other threads reach the runners through findRunner, which guards the look-up with
 * mutex_.
 */
#include "core_layer/CoreLayer.h"

#include <utility>

#include "log/Log.h"

namespace vesk {
namespace {

template <typename Metric, typename... Args>
Metric& addMetric(qm::MetricProvider& metrics, const char* name, Args&&... args) {
  auto* metric = metrics.addMetric<Metric>(name, std::forward<Args>(args)...);
  metric->enable();
  return *metric;
}

}  // namespace

// Members are initialised in the order of their declaration, so config_ and metrics_ are ready
// when the metric references and readMountCorrection need them.
CoreLayer::CoreLayer(Config& config, IDeviceLayer& devices, ServiceStatusObserver* observer,
                     TrackingRunnerFactory make_runner)
    : config_(config),
      device_layer_(devices),
      observer_(observer),
      make_runner_(std::move(make_runner)),
      metrics_(qm::MetricProvider::Create("core_layer", "Core Layer")),
      frame_timestamp_metric_(
          addMetric<qm::ValueMetric<int64_t>>(*metrics_, "receive_camera_frame_timestamp")),
      frame_id_metric_(addMetric<qm::ValueMetric<int64_t>>(*metrics_, "frame_id")),
      frame_rate_metric_(addMetric<qm::ValueMetric<float>>(*metrics_, "framerate", "fps", 1000)),
      mount_correction_(readMountCorrection()) {
  frame_rate_metric_.startSampling();
}

CoreLayer::~CoreLayer() { Stop(); }

MountCorrection CoreLayer::readMountCorrection() {
  constexpr float kDefaultTilt = 15;  // degrees
  try {
    if (const auto stored = config_.get(settings::kMountCorrection))
      return MountCorrection::FromValue(*stored);
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "The setting \"{}\" can't be used: {}", settings::kMountCorrection.key,
                  error.what());
    // This fallback is not saved, so the unusable setting stays in the configuration as it was.
    return {true, {}, {}};
  }

  // The setting's predecessor only switched the tilt on and off.
  const MountCorrection correction(config_.get(settings::kTiltCorrection).value_or(true), kDefaultTilt, {});
  // Saves the converted value so that later starts find the new setting. Without either setting,
  // that is an enabled correction with a tilt of 15 degrees. A failed save costs only the saving.
  try {
    config_.set(settings::kMountCorrection.key, correction.ToValue());
    config_.commit();
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "The mount correction can't be saved: {}", error.what());
  }
  return correction;
}

void CoreLayer::Start() {
  device_layer_.AddListener(this);
  input_thread_ = platform::Thread("core layer", [this] { handleEvents(); });
}

void CoreLayer::Stop() {
  device_layer_.RemoveListener(this);
  stopping_ = true;
  // The loop notices stopping_ after the event at hand or a wait of 50 ms. The join must come
  // before leaving_ is touched below, as that list belongs to the input thread until then.
  input_thread_.join();

  Runners runners;
  std::optional<KnownDevices> devices;
  {
    const std::lock_guard lock(mutex_);
    // Swapping empties the members under the lock, while the runners and cameras are let go after
    // it is released.
    runners.swap(runners_);
    devices.swap(known_devices_);
  }
  for (auto& [id, runner] : runners) letLeave(std::move(runner));
  leaving_.clear();  // waits for them
}

std::shared_ptr<const CoreEventOut> CoreLayer::PopOutputEvent(std::chrono::milliseconds timeout) {
  return core_out_.pop(timeout);
}

/// Nobody waits while there are reports, and so clients that ask a lot don't put more before the next frames.
void CoreLayer::EndWait() {
  if (core_out_.size() == 0) core_out_.push(std::make_shared<CoreWake>());
}

void CoreLayer::PushInputEvent(std::shared_ptr<const CoreEventIn> event) { core_in_.push(std::move(event)); }

void CoreLayer::handleEvents() {
  constexpr int kMaxFailures = 3;  // in all its life: the host then starts the service anew
  constexpr std::chrono::milliseconds kWait(50);

  fetchFirstDevices();
  for (int failures = 0; !stopping_;) {
    // A due retry is treated like a device change and so takes the same path through
    // updateRunners.
    if (next_start_ && std::chrono::steady_clock::now() >= *next_start_) devices_changed_ = true;
    // The flag is cleared before the update, so a change that arrives meanwhile causes another
    // round instead of being lost.
    if (devices_changed_.exchange(false)) updateRunners();
    try {
      if (const auto event = core_in_.pop(kWait)) event->accept(*this);
    } catch (const std::exception& error) {
      // The count is not reset by successes. The first two failures are logged with counts 0 and 1
      // and the loop goes on; the third sets failed_ and ends the thread.
      if (++failures == kMaxFailures) {
        VESK_LOG_ERROR(console, "Core Layer loop ended by exception: {} - Reached max attempts: {}",
                       error.what(), kMaxFailures);
        failed_ = true;
        return;
      }
      VESK_LOG_ERROR(console, "Core Layer loop exception: {} - Attempt count: {}", error.what(),
                     failures - 1);
    }
  }
}

CoreLayer::Runner CoreLayer::findRunner(uint32_t device_id) const {
  // Comes before the lock because ResolveDeviceId takes the same mutex, which is not recursive.
  const uint32_t camera = ResolveDeviceId(device_id);
  const std::lock_guard lock(mutex_);
  const auto found = runners_.find(camera);
  return found == runners_.end() ? nullptr : found->second;
}

std::optional<uint32_t> CoreLayer::multiModelDevice() const {
  const std::lock_guard lock(mutex_);
  if (multi_model_entries_.empty()) return std::nullopt;
  return multi_model_entries_.front().device_id;
}

}  // namespace vesk
