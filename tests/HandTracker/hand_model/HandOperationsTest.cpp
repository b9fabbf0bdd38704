/*
 * Checks the functions that work on whole hands: blending and averaging, moving, contact with
 * fingers, arms, other hands and rays, posing fingers, and decoding raw numbers into joints.
 * Results are compared through distanceBetweenHands or with a hand posed by its parameters.
 * Contact looks at the solids, so a hand with new parameters needs update() first, while the
 * posing functions are judged by the angles alone.
 */
#include <gtest/gtest.h>

#include "HandTracker/hand_model/HandOperations.h"
#include "HandTracker/hand_model/HandPoseDecoder.h"
#include "RandomHands.h"

using Eigen::Matrix3d;
using Eigen::Vector3d;

namespace {

CapsuleHand handAt(const Vector3d& position) {
  CapsuleHand hand;
  hand.position = position;
  hand.update();
  return hand;
}

}  // namespace

TEST(HandOperations, BlendAndAverageHandsOfOneSide) {
  std::mt19937 random(11);
  for (bool is_left : {true, false}) {
    const CapsuleHand a = randomHand(random, is_left), b = randomHand(random, is_left);
    EXPECT_LT(distanceBetweenHands(blendHands(a, b, 0, 0), a, true), 1e-6);
    EXPECT_LT(distanceBetweenHands(blendHands(a, b, 1, 1), b, true), 1e-6);

    const CapsuleHand average = averageHands({a, b});
    EXPECT_EQ(average.isRightHandedBasis(), is_left);
    EXPECT_LT((average.basis - blendHands(a, b, 0.5, 0.5).basis).norm(), 1e-6);
    EXPECT_LT(distanceBetweenHands(averageHands({a, a, a}), a, true), 1e-6);
  }
  // A left and a right hand have no average: the answer is a hand in its default pose.
  EXPECT_LT(distanceBetweenHands(averageHands({randomHand(random, true), randomHand(random, false)}),
                                 CapsuleHand(), true),
            1e-9);
}

TEST(HandOperations, MoveTheSolidsWithTheParameters) {
  std::mt19937 random(12);
  const CapsuleHand hand = randomHand(random, false);
  CapsuleHand moved = hand;
  transformHandAbout(moved, vesk::geometry::rotationFromAngleAxisVector<double>({0.5, 1, 0}), {10, 0, 0},
                     {1, 2, 3});
  // Places the solids anew from the moved parameters. Agreement shows that the move took
  // parameters and solids along together, and the check after it that something moved at all.
  CapsuleHand placed = moved;
  placed.update();
  EXPECT_LT(distanceBetweenHands(moved, placed, true), 1e-9);
  EXPECT_GT(distanceBetweenHands(moved, hand, true), 1);

  CapsuleHand copy;
  setParameters(copy, placementBlock(moved), moved.fingerAngles);
  EXPECT_LT(distanceBetweenHands(copy, moved, true), 1e-9);
}

TEST(HandOperations, FeelContact) {
  const CapsuleHand hand;  // at the origin, its palm level
  struct Row {
    double shift;
    bool intersects;
  };
  for (const auto& [shift, intersects] : {Row{0, true}, Row{60, true}, Row{200, false}})
    EXPECT_EQ(handsIntersect(hand, handAt({shift, 0, 0}), 1), intersects) << shift;

  CapsuleHand crossed;
  EXPECT_FALSE(fingersIntersect(crossed));
  // The spread is a share of the finger's range, 0 at one end and 1 at the other, so -2 and 3 lie
  // far outside and push the two fingers across each other.
  crossed.fingerAngles[1][kSpread] = -2;
  crossed.fingerAngles[2][kSpread] = 3;
  crossed.update();
  EXPECT_TRUE(fingersIntersect(crossed));

  // From above, through the palm; and far beside it.
  double best = 1e9;
  // best goes in as the nearest distance so far and comes back as the new one, about 300 from this
  // height over a level palm. Where the ray meets nothing, the answer is -1 and best stays as it
  // was.
  const int nearest = nearestSolidOnRay(hand, {0, 300, 20}, {0, -1, 0}, best);
  EXPECT_TRUE(nearest == 5 || nearest == 8) << nearest;
  EXPECT_NEAR(best, 300, 10);
  EXPECT_TRUE(rayHitsHand(hand, {0, 300, 20}, {0, -1, 0}));
  best = 1e9;
  EXPECT_EQ(nearestSolidOnRay(hand, {500, 300, 20}, {0, -1, 0}, best), -1);
  EXPECT_EQ(best, 1e9);

  // The arm reaches back from the hand: over a camera, and over the other hand.
  const CapsuleHand ahead = handAt({-32, 0, -150});
  // The hand is at x = -32, half of the baseline of 64, so its arm passes over a camera. Half of
  // 500 is 250, far to the side.
  EXPECT_TRUE(armTouchesCamera(ahead, 64, 1));
  EXPECT_FALSE(armTouchesCamera(ahead, 500, 1)) << "each camera has its own baseline";
  // The order matters: the arm of the hand in front runs back over the other hand, whose own arm
  // leads away from it.
  EXPECT_TRUE(armTouchesHand(ahead, hand, true));
  EXPECT_FALSE(armTouchesHand(hand, ahead, true));
}

TEST(HandOperations, PoseFingers) {
  CapsuleHand hand;
  for (int f = 0; f < CapsuleHand::kFingers; ++f) makeFist(hand, f);
  EXPECT_EQ(hand.grabStrength(), 1);
  EXPECT_FALSE(hand.isFingerExtended(2, 1));
  EXPECT_GT(largestFingerCurl(hand), M_PI);
  for (int f = 0; f < CapsuleHand::kFingers; ++f) stretchFinger(hand, f);
  EXPECT_EQ(hand.grabStrength(), 0);
  EXPECT_TRUE(hand.areAllFingersExtended());
  setLengthDivisorFromWidths(hand);
  EXPECT_NEAR(hand.lengthDivisor, 1, 0.01);
}

TEST(HandPoseDecoder, DecodesWhatTheHandModelPlaces) {
  // Raw numbers whose angles, sizes and position are known: x = log(pi / (a + pi/2) - 1) decodes to the angle
  // a.
  const auto raw_angle = [](double a) { return static_cast<float>(std::log(M_PI / (a + M_PI / 2) - 1)); };
  // Solved for the angle, the formula above reads a = pi / (1 + exp(x)) - pi / 2. A raw 0
  // therefore means pi / 2 - pi / 2 = 0, and the angles left at zero here are straight joints.
  RawHandPose raw{};
  CapsuleHand hand;
  hand.lengthDivisor = 1.4;
  for (int f = 1; f < CapsuleHand::kFingers; ++f) {
    hand.fingerAngles[f] = {0.7, 0.3, 0, 0.4};
    // The raw spread is an angle, but the hand keeps it as a share of a range that depends on the
    // finger's other angles. Those have to be set first; 0.1 rad then becomes (0.1 - low) / (high
    // - low).
    const auto [low, high] = CapsuleHand::spreadRange(f, hand.fingerAngles[f]);
    hand.fingerAngles[f][kSpread] = (0.1 - low) / (high - low);
    for (int a : {kMiddleJoint, kBaseJoint, kEndJoint}) raw[4 * f + a] = raw_angle(hand.fingerAngles[f][a]);
    raw[4 * f + kSpread] = raw_angle(0.1);
  }
  hand.fingerAngles[0] = {0, 0, 0, 0};
  const auto [low, high] = CapsuleHand::spreadRange(0, hand.fingerAngles[0]);
  // The angle 0 as a share of the range, since the thumb's raw numbers stay zero.
  hand.fingerAngles[0][kSpread] = -low / (high - low);
  hand.armAngles.head<2>() = Eigen::Vector2d(0.2, -0.3);
  raw[20] = raw_angle(0.2);
  raw[21] = raw_angle(-0.3);
  raw[22] = 2;   // the palm's x axis
  raw[27] = -3;  // with this one it spans the palm
  hand.update();

  const DecodedHand decoded = decodeHand(raw, std::nullopt);
  EXPECT_EQ(decoded.scale, 1);
  EXPECT_NEAR(decoded.lengthFactor, 1.4, 1e-6);
  EXPECT_LT((84.25f * decoded.joints.points - hand.getJointPositions().points).cwiseAbs().maxCoeff(), 1e-2);

  const DecodedHand smoothed = decodeHand(raw, 1.0f);
  EXPECT_EQ(smoothed.lengthFactor, decoded.lengthFactor);
  EXPECT_GT((smoothed.joints.points - decoded.joints.points).norm(), 0.01);
  EXPECT_THROW(decoderFinger(5), std::runtime_error);
}
