#pragma once

#include <random>

#include "HandTracker/hand_model/CapsuleHand.h"
#include "geometry/Rotations.h"

/// A hand somewhere in front of the camera, with every angle that can be seen in its joints within its
/// limits.
inline CapsuleHand randomHand(std::mt19937& random, bool is_left) {
  const auto pick = [&](double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(random);
  };
  CapsuleHand hand;
  hand.basis = vesk::geometry::randomRotation<double>({pick(0, 1), pick(0, 1), pick(0, 1)}, 1);
  if (!is_left) hand.basis.col(0) = -hand.basis.col(0);
  hand.position = {pick(-300, 300), pick(-300, 300), pick(100, 600)};
  hand.scale = pick(0.8, 1.2);
  hand.lengthDivisor = pick(0.9, 1.1);
  for (int f = 0; f < CapsuleHand::kFingers; ++f)
    for (int a : {kMiddleJoint, kBaseJoint, kSpread, kEndJoint})
      hand.fingerAngles[f][a] =
          pick(CapsuleHand::defaultFinger(f).lowerLimits[a], CapsuleHand::defaultFinger(f).upperLimits[a]);
  hand.armAngles.head<2>() = Eigen::Vector2d(pick(-1.7, 1.7), pick(-0.9, 1));
  hand.update();
  return hand;
}
