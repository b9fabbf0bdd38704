/// The room in which the runtime sees a head and the tracking service sees hands: both ask here, so they
/// agree about where everything was at any time. Times are nanoseconds of the steady clock.
#pragma once

#include <chrono>
#include <cmath>

#include "common/PoseMath.h"

namespace scene {

using Zorvalith::OpenXR::Pose;

inline int64_t Now() { return std::chrono::steady_clock::now().time_since_epoch().count(); }

inline Pose Turned(float degrees, const Eigen::Vector3f& axis, const Eigen::Vector3f& position) {
  return {Eigen::Quaternionf(Eigen::AngleAxisf(degrees * 0.0174532925f, axis)), position};
}

inline Pose Inverse(const Pose& pose) {
  const Eigen::Quaternionf back = pose.orientation.conjugate();
  return {back, back * -pose.position};
}

/// A head that looks around and sways, at up to half a metre per second.
inline Pose Head(int64_t time) {
  const float t = static_cast<float>(std::fmod(time * 1e-9, 6.283185307));
  return Turned(20 * std::sin(2 * t), Eigen::Vector3f::UnitY(),
                {0.2f * std::sin(2 * t), 0.05f * std::sin(3 * t), 0});
}

/// The floor, seen from the LOCAL space that everything else is given in.
inline const Pose kStage = Turned(90, Eigen::Vector3f::UnitY(), {0.5f, -1.6f, 0.3f});

/// Where the wrist of a resting hand is. Its fingers point ahead, the palm down.
inline Eigen::Vector3f Wrist(bool left) { return {left ? -0.15f : 0.15f, -0.25f, -0.35f}; }

}  // namespace scene
