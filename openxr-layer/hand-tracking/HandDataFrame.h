#pragma once

#include <array>

#include "common/PoseMath.h"

namespace Zorvalith::OpenXR {

/// The joints of XR_EXT_hand_tracking and the elbow.
constexpr size_t kJointCount = XR_HAND_FOREARM_JOINT_COUNT_ZORVALITH;

struct Joint : Location {
  float radius = 0;
};

using Joints = std::array<Joint, kJointCount>;

struct LocatedHand {
  bool isActive = false;
  Joints joints;
  std::array<Velocity, kJointCount> velocities;
};

/// The poses that the hand-interaction profiles derive from a hand.
enum class HandPoseDataType { View, Shoulder, Aim, Grip, Pinch, Poke, Palm };

/// One hand at one time in one base space, with the head and the shoulder that go with it.
struct HandDataFrame {
  XrHandEXT hand;
  LocatedHand located;
  Location view;
  Location shoulder;

  Location GetPose(HandPoseDataType type) const;

 private:
  const Joint& joint(int index) const { return located.joints[index]; }
  Location Palm() const;
  Location Grip() const;
  Location Poke() const;
  Location Pinch() const;
  Location Aim() const;

  Eigen::Quaternionf MirroredForRight(const Eigen::Quaternionf& left) const;
  float side() const { return hand == XR_HAND_LEFT_EXT ? 1.f : -1.f; }
};

}  // namespace Zorvalith::OpenXR
