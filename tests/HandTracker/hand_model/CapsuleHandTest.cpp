/*
 * Checks the hand model by reaching the same answer a second way: by adding up bones, with Eigen's
 * umeyama, or by sending a hand through its joints or an archive and back. A CapsuleHand keeps
 * parameters such as position, basis and angles beside the solids placed from them, and update()
 * brings the solids in line after a parameter has changed. Some measures read the angles and
 * others the solids, so the tests call update() where the solids matter.
 */
#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <limits>
#include <sstream>

#include "HandTracker/hand_model/CapsuleHand.h"
#include "HandTracker/hand_model/PointPairStats.h"
#include "RandomHands.h"
#include "serialization/serializers.h"
#include "streams/StreamAdapter.h"

using Eigen::Vector3d;

TEST(CapsuleHand, RestsAsALeftHandAtTheOrigin) {
  const CapsuleHand hand;
  EXPECT_TRUE(hand.isRightHandedBasis());

  // The index finger bends by 0.2 and then by 0.36 in all, towards the palm.
  const Vector3d forward = hand.fingerDirection(1), back = hand.fingerNormal(1);
  // Adds the three bones to the finger's base: 39.78 straight ahead, 22.38 turned by 0.2, and
  // 12.18 turned by 0.36, to which the last joint contributes 0.16.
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
    // The scale and the length divisor are given, and the rest has to come from the joints. The
    // hand to fill starts as a left one, so a right hand also has to change its side.
    ASSERT_TRUE(hand.getJointPositions().fitCapsuleHand(fitted, is_left, hand.scale, hand.lengthDivisor));

    EXPECT_NEAR((fitted.position - hand.position).norm(), 0, 1e-3) << i;
    EXPECT_NEAR((fitted.basis - hand.basis).norm(), 0, 1e-5) << i;
    for (int f = 0; f < CapsuleHand::kFingers; ++f)
      EXPECT_NEAR((fitted.fingerAngles[f] - hand.fingerAngles[f]).norm(), 0, 1e-3) << i << ", finger " << f;
    // Without the joints' single precision the angles come back exactly.
    for (int f = 0; f < CapsuleHand::kFingers; ++f)
      EXPECT_NEAR((fingerAnglesFromSolid(hand, f, hand.fingers[f]) - hand.fingerAngles[f]).norm(), 0, 1e-11)
          << i;
    EXPECT_NEAR((fitted.armAngles - hand.armAngles).norm(), 0, 1e-4) << i;
  }
}

TEST(HandJoints, RefuseNumbersThatAreNoHand) {
  const float nan = std::numeric_limits<float>::quiet_NaN(),
              infinite = std::numeric_limits<float>::infinity();
  struct Row {
    int joint;
    float coordinate;
    double scale, length_divisor;
  };
  std::mt19937 random(6);
  const CapsuleHand before = randomHand(random, true);
  // The first two rows spoil a coordinate, the second one in joint 27, the last of the 28. The
  // others write a finite 0 into joint 0 and carry the bad number in the scale or the length
  // divisor.
  for (const Row& row :
       {Row{5, nan, 1, 1}, {27, infinite, 1, 1}, {0, 0, nan, 1}, {0, 0, 0, 1}, {0, 0, 1, -1}}) {
    HandJoints joints = randomHand(random, true).getJointPositions();
    joints.points(1, row.joint) = row.coordinate;
    CapsuleHand hand = before;
    EXPECT_FALSE(joints.fitCapsuleHand(hand, true, row.scale, row.length_divisor));
    // updateCapsuleHand takes no length divisor, so the row with -1 has nothing for it to refuse.
    if (row.length_divisor == 1) {
      EXPECT_FALSE(joints.updateCapsuleHand(hand, true, row.scale, false));
    }
    // A refused fit must leave the old hand whole. Comparing the joints covers the solids as well
    // as the parameters.
    EXPECT_EQ(hand.position, before.position);
    EXPECT_EQ(hand.fingerAngles, before.fingerAngles);
    EXPECT_EQ(hand.getJointPositions().points, before.getJointPositions().points);
  }
}

TEST(PointPairStats, FitsLikeUmeyama) {
  std::srand(4);
  for (int i = 0; i < 50; ++i) {
    const Eigen::Matrix<double, 3, 9> a = Eigen::Matrix<double, 3, 9>::Random();
    const Eigen::Matrix<double, 3, 9> b =
        (2 * Eigen::Quaterniond::UnitRandom().toRotationMatrix() * a).colwise() + Vector3d(3, 4, 5) +
        0.3 * Eigen::Matrix<double, 3, 9>::Random();
    PointPairStats pairs;
    for (int k = 0; k < 9; ++k) pairs.add(a.col(k), b.col(k));
    pairs.fit();
    // With scaling the translation is the mean of b minus s R times the mean of a; without it s is
    // 1. The rotation is the same in both, so only the translations differ.
    const Eigen::Matrix4d similar = Eigen::umeyama(a, b, true), rigid = Eigen::umeyama(a, b, false);
    EXPECT_LT((pairs.rotation - rigid.topLeftCorner<3, 3>()).norm(), 1e-9);
    EXPECT_LT((pairs.translation - rigid.topRightCorner<3, 1>()).norm(), 1e-9);
    EXPECT_LT((pairs.scale * pairs.rotation - similar.topLeftCorner<3, 3>()).norm(), 1e-9);
    EXPECT_LT((pairs.scaledTranslation - similar.topRightCorner<3, 1>()).norm(), 1e-9);
  }
}

TEST(CapsuleHand, MeasuresItsPose) {
  CapsuleHand hand;
  EXPECT_EQ(hand.grabStrength(), 0);
  EXPECT_NEAR(hand.curlSum(), 0.36, 1e-12);
  EXPECT_TRUE(hand.areAllFingersExtended());

  // These measures follow fingerAngles without an update(). Finger 4 below sits on the limit, 1.25
  // * 0.8 = 1, and still counts as extended there.
  for (int f = 1; f < CapsuleHand::kFingers; ++f) hand.fingerAngles[f] = {0.7, 0.2, 0.5, 0.1};
  hand.fingerAngles[4] = {0.8, 0, 0.5, 0};  // its weighted flexion is just the threshold
  EXPECT_NEAR(hand.grabStrength(), 0.5, 1e-12);
  EXPECT_TRUE(hand.isFingerExtended(4, 1));
  EXPECT_FALSE(hand.isFingerExtended(1, 1));

  // The thumb's tip 41 mm from the middle finger's at scale 1, half way between a pinch and none.
  for (double scale : {1.0, 2.0}) {
    hand.setDefaultPose();
    hand.scale = scale;
    hand.update();
    // Takes the thumb's tip to a place straight below the middle finger's, 41 mm away at scale 1
    // and 82 mm at scale 2. The same strength at both shows that the distance counts relative to
    // the hand's size.
    const Vector3d gap =
        (hand.fingers[2].bones[2].end() + Vector3d(0, -41 * scale, 0)) - hand.fingers[0].bones[2].end();
    hand.fingers[0].translate(gap);
    // Moves the other fingers out of reach, so that the middle finger is the nearest to the thumb.
    for (int f : {1, 3, 4}) hand.fingers[f].translate({0, 500, 0});
    EXPECT_NEAR(hand.pinchStrength(), 0.5, 1e-9);
  }
  // Brings the centres of two bones together while the tips stay apart: the distance is taken
  // between whole bones.
  hand.fingers[1].translate(hand.fingers[0].bones[1].center() - hand.fingers[1].bones[2].center());
  EXPECT_NEAR(hand.pinchDistance(), 0, 1e-9);
}

TEST(CapsuleHand, ComesBackFromAnArchive) {
  std::mt19937 random(9);
  const CapsuleHand hand = randomHand(random, false);
  std::stringstream bytes;
  vesk::OutputStreamAdapter out(bytes);
  vesk::OArchiveVeskSerial(out).WriteObject(vesk::get_descriptor<CapsuleHand>(), &hand);
  CapsuleHand copy;
  vesk::IArchiveVeskSerial(bytes).ReadObject(vesk::get_descriptor<CapsuleHand>(), &copy);
  // No update() follows the reading, so the solids have to be in place already, and exactly where
  // they were.
  EXPECT_EQ(copy.getJointPositions().points, hand.getJointPositions().points);
}
