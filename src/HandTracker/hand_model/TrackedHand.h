#pragma once

#include <array>

#include "HandTracker/hand_model/CapsuleHand.h"

/// What applications learn about a hand's pose.
struct HandMetrics {
  double grabStrength = 0;
  double pinchStrength = 0;
  double curlSum = 0;
  double pinchDistance = 0;                                ///< millimetres
  float confidence = 1;                                    ///< 0 to 1
  Eigen::Vector3d palmVelocity = Eigen::Vector3d::Zero();  ///< millimetres per second
  bool valid = true;                                       ///< metrics that aren't are reported as zero
};

/// A hand as it is followed from frame to frame, with all that the client records say about it.
struct TrackedHand {
  TrackedHand(const CapsuleHand& hand, const HandMetrics& metrics) : hand(hand), metrics(metrics) {
    for (int f = 0; f < CapsuleHand::kFingers; ++f) extended[f] = hand.isFingerExtended(f, 1);
  }

  /// Decides anew which fingers are extended. That takes more than it takes to stay so.
  void updateExtended() {
    for (int f = 0; f < CapsuleHand::kFingers; ++f)
      extended[f] = hand.isFingerExtended(f, extended[f] ? 1.1 : 0.9);
  }

  CapsuleHand hand;
  HandMetrics metrics;
  std::array<bool, CapsuleHand::kFingers> extended;
};
