/*
 * Checks the blending of two hands, and of two tracking events, by a weight x that puts 0 at the
 * first and 1 at the second and may lie outside that range. The hand tests cover rotation, joint
 * positions and the limits of scalar fields in turn. The event test covers how hands of two frames
 * are paired and which frame the plain fields come from.
 */
#include <gtest/gtest.h>

#include <limits>

#include "VeskC/shared/InterpolateTrackingEvent.h"
#include "geometry/PackedVectors.h"
#include "support/makeHand.h"

namespace vesk {
namespace {

using test::makeHand;

// Compares by distance with some slack, because at a weight of -100 the coordinates reach
// thousands and floats round there.
void expectJoint(const VESK_BONE& bone, const Eigen::Vector3f& prev, const Eigen::Vector3f& next) {
  EXPECT_LT((unpacked(bone.prev_joint) - prev).norm(), 1e-2);
  EXPECT_LT((unpacked(bone.next_joint) - next).norm(), 1e-2);
}

TEST(InterpolateHand, BlendsRotationsLikeEigen) {
  std::mt19937 random(3);
  std::normal_distribution<float> number;
  // Four normally distributed numbers, normalized, give rotations spread evenly over all
  // directions. The fixed seed repeats the same ones on every run.
  const auto turn = [&] {
    return Eigen::Quaternionf(number(random), number(random), number(random), number(random)).normalized();
  };
  VESK_HAND a = makeHand(1, eVeskHandType_Left);
  VESK_HAND b = makeHand(2, eVeskHandType_Left);
  for (int i = 0; i < 10000; ++i) {
    const Eigen::Quaternionf from = turn();
    const Eigen::Quaternionf to = turn();
    const float x = std::uniform_real_distribution<float>(0, 1)(random);
    a.palm.orientation = packed(from);
    b.palm.orientation = packed(to);

    // Along the same arc, and as far as the blend of two vectors gets.
    const float whole = from.angularDistance(to) / 2;
    // Half the rotation angle is the angle between the two quaternions as vectors. Their straight
    // blend reaches 1 - x + x cos(whole) along the first and x sin(whole) across it, hence the
    // arctangent. With whole = 60° and x = 0.25 that is atan2(0.217, 0.875) = 13.9°, where slerp
    // by x would give 15°.
    const float part = std::atan2(x * std::sin(whole), 1 - x + x * std::cos(whole));
    const Eigen::Quaternionf expected = from.slerp(part / whole, to);
    // A quaternion and its negative are the same rotation, so the sign of the product is dropped.
    EXPECT_NEAR(std::abs(unpacked(InterpolateHand(a, b, x).palm.orientation).dot(expected)), 1, 1e-4);
  }
}

TEST(InterpolateHand, MovesFingersWithThePalm) {
  // The second hand has moved, and its fingers have moved by another 10 mm.
  const Eigen::Vector3f motion(30, -20, 10);
  const Eigen::Vector3f bend(0, 10, 0);
  const auto moved = [](VESK_VECTOR v, const Eigen::Vector3f& by) {
    return VESK_VECTOR{v.x + by.x(), v.y + by.y(), v.z + by.z()};
  };
  const VESK_HAND a = makeHand(1, eVeskHandType_Left);
  VESK_HAND b = a;
  b.palm.position = moved(a.palm.position, motion);
  for (VESK_DIGIT& digit : b.digits) {
    for (VESK_BONE& bone : digit.bones) {
      bone.prev_joint = moved(bone.prev_joint, motion + bend);
      bone.next_joint = moved(bone.next_joint, motion + bend);
    }
  }
  // Only one end of the arm moves, so the other has to stay put at every weight, even at -100.
  b.arm.prev_joint = moved(a.arm.prev_joint, motion);

  // Each pair holds x and the share of the bend expected there. The palm's motion follows x
  // without limit, but the bend doesn't: at 0.5 a joint moves in y by -10 + 4.955 = -5.045, and at
  // 9 by -180 + 15 = -165.
  const std::pair<float, float> weights[] = {
      {-100, -100}, {0, -0.0006f}, {0.5f, 0.4955f}, {1, 0.9683f}, {9, 1.5f}};
  for (const auto& [x, bent] : weights) {
    const VESK_HAND hand = InterpolateHand(a, b, x);
    const VESK_BONE& start = a.digits[2].distal;
    expectJoint(hand.digits[2].distal, unpacked(start.prev_joint) + motion * x + bend * bent,
                unpacked(start.next_joint) + motion * x + bend * bent);
    expectJoint(hand.arm, unpacked(a.arm.prev_joint) + motion * x, unpacked(a.arm.next_joint));
  }
}

TEST(InterpolateHand, KeepsValuesInTheirRange) {
  VESK_HAND a = makeHand(1, eVeskHandType_Left);
  VESK_HAND b = makeHand(1, eVeskHandType_Right);
  a.confidence = a.pinch_strength = a.grab_strength = a.pinch_distance = a.grab_angle = 0.5f;
  b.confidence = b.pinch_strength = b.grab_strength = b.pinch_distance = b.grab_angle = 1;
  b.flags = 4;
  a.visible_time = 1000;
  b.visible_time = 2000;
  b.palm.normal = {0, 1, 0};  // opposite
  // A zero vector has no length to divide by, so the result must stay zero and not become NaN.
  a.palm.direction = b.palm.direction = {0, 0, 0};

  struct Case {
    float x, strength, distance, angle;
    uint32_t flags;
    uint64_t visible_time;
    float normal;
  };
  // The blended scalar is 0.5 + x / 2. At -4 that is -1.5, raised to 0; at 9 it is 5, which the
  // distance keeps while strengths stop at 1 and the angle at pi. Flags and type aren't blended
  // but switch at 0.5. The time 1000 - 4000 wraps around as unsigned. The normals cancel out at
  // 0.5, where the second hand's is expected.
  const Case cases[] = {
      {-4, 0, 0, 0, 3, uint64_t(-3000), -1},
      {0.25f, 0.625f, 0.625f, 0.625f, 3, 1250, -1},
      {0.5f, 0.75f, 0.75f, 0.75f, 4, 1500, 1},
      {9, 1, 5, 3.1415927f, 4, 10000, 1},
  };
  for (const Case& expected : cases) {
    const VESK_HAND hand = InterpolateHand(a, b, expected.x);
    // The unary plus makes a copy, so EXPECT_EQ binds its reference to that and not to the field.
    EXPECT_EQ(+hand.confidence, expected.strength);
    EXPECT_EQ(+hand.pinch_strength, expected.strength);
    EXPECT_EQ(+hand.grab_strength, expected.strength);
    EXPECT_EQ(+hand.pinch_distance, expected.distance);
    EXPECT_EQ(+hand.grab_angle, expected.angle);
    EXPECT_EQ(+hand.flags, expected.flags);
    EXPECT_EQ(+hand.type, expected.x < 0.5f ? eVeskHandType_Left : eVeskHandType_Right);
    EXPECT_EQ(+hand.visible_time, expected.visible_time);
    EXPECT_EQ(+hand.palm.normal.y, expected.normal);
    EXPECT_EQ(+hand.palm.direction.z, 0);
  }
}

TEST(InterpolateTrackingEvent, TakesTheHandsOfTheLaterFrame) {
  // Hands are paired by id: 8 is in both frames and gets blended, 9 is new and must arrive byte
  // for byte, and 7 is gone from the later frame and must not appear.
  VESK_HAND before[] = {makeHand(7, eVeskHandType_Left), makeHand(8, eVeskHandType_Right)};
  VESK_HAND after[] = {makeHand(9, eVeskHandType_Left), makeHand(8, eVeskHandType_Right)};
  after[1].palm.position.x = before[1].palm.position.x + 10;
  int profiling;
  const VESK_TRACKING_EVENT a{{&profiling, 11, 1000}, 13, 2, before, 90};
  const VESK_TRACKING_EVENT b{{&profiling, 21, 2000}, 23, 2, after, 100};
  VESK_HAND hands[2];
  VESK_TRACKING_EVENT out{};
  // The caller provides the room for the hands, here for the two of the later frame.
  out.hands = hands;

  // Below 0.5 the frame ids come from the first event, from 0.5 on from the second. Timestamp and
  // rate are blended: 1000 + 0.4 * 1000 = 1400 and 90 + 0.4 * 10 = 94.
  InterpolateTrackingEvent(a, b, 0.4f, &out);
  EXPECT_EQ(+out.info.frame_id, 11);
  EXPECT_EQ(+out.tracking_frame_id, 13);
  EXPECT_EQ(+out.info.timestamp, 1400);
  EXPECT_EQ(+out.frame_rate, 94);
  EXPECT_EQ(+out.hand_count, 2u);
  EXPECT_EQ(+out.info.reserved, nullptr) << "it leads to memory of the frame";
  EXPECT_EQ(std::memcmp(&hands[0], &after[0], sizeof(VESK_HAND)), 0);
  EXPECT_NEAR(hands[1].palm.position.x, before[1].palm.position.x + 4, 1e-3);
  InterpolateTrackingEvent(a, b, 0.5f, &out);
  EXPECT_EQ(+out.info.frame_id, 21);

  // Times that no clock gives don't matter, as long as nothing breaks.
  VESK_TRACKING_EVENT odd = b;
  odd.info.timestamp = std::numeric_limits<int64_t>::min();
  // The distance between these two timestamps already exceeds int64_t, even before the weight
  // multiplies it.
  InterpolateTrackingEvent(a, odd, 1e30f, &out);
}

}  // namespace
}  // namespace vesk
