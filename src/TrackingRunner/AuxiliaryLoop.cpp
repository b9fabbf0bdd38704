/*
 * One thread repeats `turn`: it brings queued changes to the device, reads the present values
 * back, reports temperatures when they are due and polls motion samples while tracking is on.
 * Results leave through the atomics in `state_.settings` and through listener calls made on this
 * thread. An exception in a turn leads to a pause and another try, until the retries are
 * exhausted; then `failed_` is set, which is atomic because `hasFailed` may be called from other
 * threads.
 */
#include "TrackingRunner/AuxiliaryLoop.h"

#include <utility>

#include "Metrics/StatsCounterSet.h"
#include "geometry/PackedVectors.h"
#include "log/Log.h"

namespace vesk::tracking_runner {
namespace {

using std::chrono::milliseconds;

constexpr milliseconds kReadInterval{250};
constexpr milliseconds kIdlePause{50};
constexpr milliseconds kPause{5};
constexpr milliseconds kRepeatPause{1};  // when the next sample isn't there yet

void apply(const Message& change, CaptureDevice& device) {
  if (change.type() == Message::Brightness) device.adjust_brightness(valueOf<BrightnessMessage>(change));
  if (change.type() == Message::Gain) device.set_gain(valueOf<GainMessage>(change));
  if (change.type() == Message::LedPulseWidth)
    device.set_led_pulse_width(valueOf<LedPulseWidthMessage>(change));
  if (change.type() == Message::ExposureReset) device.reset_exposure();
  if (change.type() == Message::ISPEnabled) {
    // It also sets the gain, which somebody may have changed since.
    const bool enabled = valueOf<ISPEnabledMessage>(change);
    if (device.is_isp_enabled() != enabled) device.set_isp_enabled(enabled);
  }
  if (change.type() == Message::Exposure) {
    const auto& [exposure, force] = valueOf<ExposureMessage>(change);
    device.set_exposure(exposure, force);
  }
  if (change.type() == Message::Framerate) {
    const double fps = valueOf<FramerateMessage>(change);
    if (!device.set_fps(fps)) VESK_LOG_ERROR(console, "Could not set device framerate to {}", fps);
  }
}

// An empty `last` is due at once. The comparison is strict: with an interval of 250 ms, something
// done exactly 250 ms ago has to wait a little longer.
template <typename TimePoint, typename Duration>
bool isDue(const std::optional<TimePoint>& last, TimePoint now, Duration interval) {
  return !last || now - *last > interval;
}

Eigen::Vector3f calibrated(const ImuCalibration& calibration, int sensor, const Eigen::Vector3f& value) {
  return unpacked(TransformPoint(calibration, sensor, packed(value)));
}

}  // namespace

AuxiliaryLoop::AuxiliaryLoop(RunnerState& state, const Config& config)
    : state_(state), no_imu_timeout_(config.get(settings::kNoImuDeviceRebootTimeout)) {
  const auto interval = config.get(settings::kTemperatureQueryInterval);
  // Without an interval, or with a device that can't measure, `temperature_interval_` stays empty
  // and `reportTemperatures` does nothing.
  if (!interval || !state_.device->supports_temperature()) return;
  VESK_LOG_INFO(console, "Device temperature being sent to client every {}ms", *interval);
  temperature_interval_ = milliseconds(*interval);
}

void AuxiliaryLoop::start() {
  if (!thread_.joinable()) thread_ = platform::Thread("auxiliary", [this] { run(); });
}

void AuxiliaryLoop::run() {
  openImu();
  // A default time point is the clock's epoch; measured from there, the first missing sample could
  // already exceed the timeout.
  last_motion_ = Clock::now();
  Retries retries;
  while (!state_.stop.given()) {
    try {
      turn();
      // A good turn starts the count afresh, so only failures in a row lead to giving up.
      retries.reset();
    } catch (const std::exception& error) {
      if (retries.exhausted()) {
        VESK_LOG_ERROR(console, "Auxilliary loop ended by exception: {}", error.what());
        failed_ = true;
        return;
      }
      VESK_LOG_ERROR(console, "Auxilliary loop exception: {} - retry count: {}", error.what(),
                     retries.count());
      retries.pause(state_.stop);
    }
  }
  VESK_LOG_INFO(console, "Auxilliary thread exited gracefully");
}

void AuxiliaryLoop::openImu() {
  try {
    // When this throws, `has_imu_` stays false and the loop goes on without motion samples, still
    // serving settings and temperatures.
    has_imu_ = state_.device->OpenImu();
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "Attempted to open IMU but error was thrown: {}", error.what());
  }
  if (!has_imu_) return;

  try {
    imu_calibration_ = state_.device->GetImuCalibration();
    if (!imu_calibration_)
      VESK_LOG_WARN(console, "No IMU calibration detected. Continuing with uncalibrated data");
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "Failed to fetch IMU calibration from device: {}", error.what());
  }
}

void AuxiliaryLoop::turn() {
  applySettings();
  readSettings();
  reportTemperatures();
  if (!state_.tracking) {
    state_.stop.pause(kIdlePause);
    // No samples are fetched while tracking is off, so the time is moved along; otherwise the idle
    // period would count as missing motion once tracking resumes.
    last_motion_ = Clock::now();
  } else if (has_imu_) {
    reportMotion();
  } else {
    state_.stop.pause(kPause);
  }
}

void AuxiliaryLoop::applySettings() {
  // Threads that push changes aren't held up by this lock, since the queue has a mutex of its own.
  // A change that arrives during the loop is still applied in the same turn.
  const std::lock_guard lock(state_.settings.writing);
  while (const auto change = state_.settings.take()) apply(*change, *state_.device);
}

void AuxiliaryLoop::readSettings() {
  const Clock::time_point now = Clock::now();
  if (!isDue(last_read_, now, kReadInterval)) return;
  const CaptureDevice& device = *state_.device;
  state_.settings.frame_rate = device.get_fps();
  state_.settings.gain = device.get_gain();
  state_.settings.exposure = device.get_exposure();
  // When the device gives no pulse width, the last known one stays.
  if (const auto width = device.get_led_pulse_width()) state_.settings.led_pulse_width = *width;
  // Set last: if a getter above throws, the values still count as due and the next turn reads them
  // again.
  last_read_ = now;
}

void AuxiliaryLoop::reportTemperatures() {
  const Clock::time_point now = Clock::now();
  if (!temperature_interval_ || !isDue(last_temperatures_, now, *temperature_interval_)) return;
  state_.listener.onDeviceTemperature(state_.deviceIds().front(), state_.device->get_temperatures());
  last_temperatures_ = now;
}

void AuxiliaryLoop::reportMotion() {
  std::optional<ImuSample> sample = state_.device->get_imu_sample();
  const Clock::time_point now = Clock::now();
  noteReceiving(sample.has_value());
  // An unchanged device time means the same sample again. It counts as receiving but not as new
  // motion, so a device that keeps repeating one sample runs into the timeout as well. The next
  // try then comes after 1 ms rather than 5.
  if (!sample || sample->device_time == last_device_time_) {
    noteMissingMotion(now);
    return state_.stop.pause(sample ? kRepeatPause : kPause);
  }

  last_motion_ = now;
  last_device_time_ = sample->device_time;
  calibrate(*sample);
  for (const uint32_t id : state_.deviceIds()) state_.listener.onIMUEvent(id, *sample);
}

void AuxiliaryLoop::noteReceiving(bool receiving) {
  // Stores the new state and compares the old one, so each change is logged once. As `receiving_`
  // begins as false, a device that never delivers logs nothing here.
  if (std::exchange(receiving_, receiving) == receiving) return;
  if (receiving) {
    VESK_LOG_WARN(console, "run_device_tracker receiving IMU samples");
  } else {
    VESK_LOG_WARN(console, "run_device_tracker error receiving IMU samples");
  }
}

void AuxiliaryLoop::noteMissingMotion(Clock::time_point now) {
  const auto missing = std::chrono::duration_cast<milliseconds>(now - last_motion_).count();
  // With a timeout of 2000, a gap of 2000 ms is still accepted and one of 2001 ms isn't. Without a
  // timeout, missing samples are never reported as a broken device.
  if (!no_imu_timeout_ || static_cast<uint64_t>(missing) <= *no_imu_timeout_) return;
  // Asked after the timeout test, so that a short gap makes no claim. The frame tracker claims
  // through the same state before its own report.
  if (!state_.claimBrokenDeviceReport()) return;
  VESK_LOG_ERROR(console, "Broken device detected, missing IMU data {}",
                 state_.runner.device().serial_number);
  ++StatsCounterSet::instance().counter("tracking::broken_device_imu");
  state_.listener.onBrokenDeviceDetected(state_.deviceIds().front());
}

// Changes the sample in place before the listener sees it: sensor 0 is the accelerometer, 1 the
// gyroscope. Without a calibration the values stay as they came.
void AuxiliaryLoop::calibrate(ImuSample& sample) const {
  if (!imu_calibration_) return;
  sample.accelerometer = calibrated(*imu_calibration_, 0, sample.accelerometer);
  sample.gyroscope = calibrated(*imu_calibration_, 1, sample.gyroscope);
}

}  // namespace vesk::tracking_runner
