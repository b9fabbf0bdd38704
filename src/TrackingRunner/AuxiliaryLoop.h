#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>

#include "DataStructures/ImuCalibration.h"
#include "TrackingRunner/RunnerState.h"
#include "config/Config.h"
#include "platform/Thread.h"

namespace vesk::tracking_runner {

/// Does on a thread of its own what would hold up the frames: applies and reads the settings of the device,
/// asks for its temperatures and fetches its motion samples.
///
/// It starts before the tracking thread, which ends when it has failed.
class AuxiliaryLoop {
 public:
  AuxiliaryLoop(RunnerState& state, const Config& config);
  ~AuxiliaryLoop() { join(); }

  /// Happens once. Throws when the thread can't start.
  void start();
  /// Waits until the thread has seen the stop signal.
  void join() { thread_.join(); }
  bool hasFailed() const { return failed_; }

 private:
  using Clock = std::chrono::steady_clock;

  void run();
  void turn();
  void openImu();

  void applySettings();
  void readSettings();
  void reportTemperatures();

  void reportMotion();
  void noteReceiving(bool receiving);
  void noteMissingMotion(Clock::time_point now);
  void calibrate(ImuSample& sample) const;

  RunnerState& state_;
  const std::optional<uint64_t> no_imu_timeout_;  ///< ms
  std::optional<std::chrono::milliseconds> temperature_interval_;

  // Empty before the first time.
  std::optional<Clock::time_point> last_read_;
  std::optional<Clock::time_point> last_temperatures_;

  bool has_imu_ = false;
  std::optional<ImuCalibration> imu_calibration_;
  bool receiving_ = false;
  Clock::time_point last_motion_;
  int64_t last_device_time_ = 0;

  std::atomic<bool> failed_ = false;
  platform::Thread thread_;
};

}  // namespace vesk::tracking_runner
