#include <gtest/gtest.h>

#include "HandTracker/hand_model/CapsuleHand.h"
#include "RandomHands.h"

using Eigen::Vector3d;

TEST(CapsuleHand, RestsAsALeftHandAtTheOrigin) {
  const CapsuleHand hand;
  EXPECT_TRUE(hand.isRightHandedBasis());

  // The index finger bends by 0.2 and then by 0.36 in all, towards the palm.
  const Vector3d forward = hand.fingerDirection(1), back = hand.fingerNormal(1);
  const Vector3d tip = Vector3d(23.1812851873, 2, -23.1493459317) + 39.78 * forward +
                       22.38 * (std::cos(0.2) * forward - std::sin(0.2) * back) +
                       12.18 * (std::cos(0.36) * forward - std::sin(0.36) * back);
  const HandJoints joints = hand.getJointPositions();
  EXPECT_NEAR((joints[HandJoints::tip(1)] - tip).norm(), 0, 1e-5);
  EXPECT_NEAR((joints[HandJoints::base(1)] - 68.12 * forward - joints[HandJoints::carpalPoint(1)]).norm(), 0,
              1e-5);
  EXPECT_NEAR((joints[HandJoints::base(0)] - Vector3d(19.3382610281, -6, 53.168484654)).norm(), 0, 1e-5);
  EXPECT_NEAR((hand.wrist() - hand.elbow() - Vector3d(0, 0, -250)).norm(), 0, 1e-9);
}

TEST(HandJoints, GiveBackTheHandTheyCameFrom) {
  std::mt19937 random(5);
  for (int i = 0; i < 400; ++i) {
    const bool is_left = i % 2;
    const CapsuleHand hand = randomHand(random, is_left);
    CapsuleHand fitted;
    ASSERT_TRUE(hand.getJointPositions().fitCapsuleHand(fitted, is_left, hand.scale, hand.lengthDivisor));

    EXPECT_NEAR((fitted.position - hand.position).norm(), 0, 1e-3) << i;
    EXPECT_NEAR((fitted.basis - hand.basis).norm(), 0, 1e-5) << i;
    for (int f = 0; f < CapsuleHand::kFingers; ++f)
      EXPECT_NEAR((fitted.fingerAngles[f] - hand.fingerAngles[f]).norm(), 0, 1e-3) << i << ", finger " << f;
    EXPECT_NEAR((fitted.armAngles - hand.armAngles).norm(), 0, 1e-4) << i;
  }
}
