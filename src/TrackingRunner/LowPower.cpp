/*
 * Decides from the time since hands were last seen whether a frame is passed over. The low-power
 * state begins in skips, once no hands have come for longer than the timeout, and ends in
 * noteResult. In between, frames get through at the reduced rate, counted from the last evaluation
 * the caller has noted.
 */
#include "TrackingRunner/LowPower.h"

#include <algorithm>

#include "log/Log.h"

namespace vesk::tracking_runner {

LowPower::LowPower(const Config& config) {
  const auto settings = config.get(settings::kLowPower);
  if (!settings || !settings->as<bool>()) return;

  reduced_model_fps_ = settings->getOr("reduced_model_fps", reduced_model_fps_);
  inactive_time_ = std::chrono::milliseconds(settings->getOr<int32_t>("inactive_time_ms", 10000));
  exit_with_pose_ = settings->getOr("exit_with_pose", exit_with_pose_);
  exit_pose_strength_ = std::clamp(settings->getOr("exit_pose_strength", exit_pose_strength_), 0.0f, 1.0f);
  // A rate of zero or less turns the mode off, which also keeps skips from dividing by zero.
  enabled_ = reduced_model_fps_ > 0;
  VESK_LOG_INFO(
      console,
      "Low power mode is enabled with inactivity timeout {}ms, model framerate reduced to {}fps and "
      "exit with pose: {}",
      inactive_time_.count(), reduced_model_fps_, exit_with_pose_);
}

bool LowPower::skips(Clock::time_point now) {
  if (!enabled_) return false;
  if (now - last_hands_ > inactive_time_) inactive_ = true;
  // At 2 fps, frames are skipped until 500 ms have passed since the last evaluation.
  return inactive_ && now - last_evaluation_ < std::chrono::milliseconds(1000 / reduced_model_fps_);
}

void LowPower::noteResult(const TrackingResult& result, Clock::time_point now) {
  const VESK_HAND* const hands = result.hands();
  const VESK_HAND* const end = hands + std::min<size_t>(result.event().hand_count, TrackingResult::kMaxHands);
  if (hands == end) return;

  last_hands_ = now;
  const bool pinching = std::any_of(
      hands, end, [this](const VESK_HAND& hand) { return hand.pinch_strength > exit_pose_strength_; });
  // With exit_with_pose_, hands that don't pinch still renew last_hands_, but can't end an
  // inactivity that has begun.
  if (!exit_with_pose_ || pinching) inactive_ = false;
}

}  // namespace vesk::tracking_runner
