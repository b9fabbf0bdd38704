/*
 * Checks the records that applications get, made from tracked hands or from a message frame. The
 * tests pose hands whose geometry is known and compare rotations, joints, times and flags with it.
 * Adding 0 to a field gives the test macros its value rather than a reference into the record. The
 * last test looks at what TrackedHand remembers from one frame to the next.
 */
#include <gmock/gmock.h>

#include "RandomHands.h"
#include "Reports.h"
#include "geometry/PackedVectors.h"

using Eigen::Vector3f;
using FakeProtocol::Message::Frame;

namespace {

CapsuleHand placedHand(bool is_left, int id) {
  CapsuleHand hand;
  hand.handId = id;
  // Mirroring the x axis makes it a right hand. The turn that follows multiplies from the left and
  // keeps the side, and its slanted axis keeps the hand away from the coordinate axes.
  if (!is_left) hand.basis.col(0) = -hand.basis.col(0);
  hand.basis = Eigen::AngleAxisd(0.8, Eigen::Vector3d(1, 2, -1).normalized()) * hand.basis;
  hand.position = {30, 200, -40};
  hand.update();
  return hand;
}

/// Whether the rotation turns -z along the bone, and y out of the back of the hand.
void expectAlongBone(const VESK_BONE& bone, const Vector3f& back, const std::string& name) {
  const Vector3f along = (unpacked(bone.next_joint) - unpacked(bone.prev_joint)).normalized();
  EXPECT_NEAR((unpacked(bone.rotation) * -Vector3f::UnitZ() - along).norm(), 0, 1e-5) << name;
  // Only roughly, as fingers bend and spread against the palm: 0.8 allows for about 37 degrees.
  EXPECT_GT((unpacked(bone.rotation) * Vector3f::UnitY()).dot(back), 0.8) << name;
}

}  // namespace

TEST(HandRecords, TurnBothHandsAlongTheirBones) {
  const vesk::TrackingResult result =
      report({{placedHand(true, 7), HandMetrics()}, {placedHand(false, 8), HandMetrics()}});
  ASSERT_EQ(result.event().hand_count, 2u);
  for (int i = 0; i < 2; ++i) {
    const VESK_HAND& hand = result.hands()[i];
    const std::string name = i == 0 ? "left" : "right";
    EXPECT_EQ(hand.id + 0, 7u + i);
    EXPECT_EQ(hand.type + 0, i == 0 ? eVeskHandType_Left : eVeskHandType_Right);

    const Vector3f back = -unpacked(hand.palm.normal);
    EXPECT_NEAR((unpacked(hand.palm.orientation) * Vector3f::UnitY() - back).norm(), 0, 1e-5);
    EXPECT_NEAR((unpacked(hand.palm.orientation) * -Vector3f::UnitZ() - unpacked(hand.palm.direction)).norm(),
                0, 1e-5);
    expectAlongBone(hand.arm, back, name + " arm");
    for (int f = 1; f < 5; ++f)
      for (const VESK_BONE& bone : hand.digits[f].bones)
        expectAlongBone(bone, back, name + " finger " + std::to_string(f));
    // The thumb has no metacarpal bone, and its back looks sideways.
    const Vector3f thumb_back = placedHand(i == 0, 0).fingerNormal(0).cast<float>();
    // Starts at bone 1, as the missing bone 0 has no direction to compare with.
    for (int b = 1; b < 4; ++b) expectAlongBone(hand.digits[0].bones[b], thumb_back, name + " thumb");
  }
}

TEST(HandRecords, KeepMeasuredBonesAndTimes) {
  std::mt19937 random(3);
  const HandJoints joints = randomHand(random, false).getJointPositions();
  CapsuleHand hand;
  ASSERT_TRUE(joints.updateCapsuleHand(hand, false, 1.3, false));  // the model's own bones would be longer
  hand.handId = 1;
  hand.firstSeen = 1'000'000;
  hand.lastSeen = 1'010'000;
  HandMetrics metrics;
  metrics.grabStrength = 0.25;
  metrics.palmVelocity = {1, 2, 3};

  const vesk::TrackingResult result = report({{hand, metrics}});
  const VESK_HAND& record = result.hands()[0];
  for (int f = 0; f < 5; ++f)
    for (int b = 1; b < 4; ++b)
      EXPECT_EQ(unpacked(record.digits[f].bones[b].next_joint), joints.points.col(HandJoints::base(f) + b));
  EXPECT_EQ(record.visible_time + 0, 10'000u);
  EXPECT_EQ(record.grab_strength + 0, 0.25f);
  EXPECT_EQ(record.confidence + 0, 1.0f);
  EXPECT_EQ(unpacked(record.palm.velocity), Vector3f(1, 2, 3));
  EXPECT_EQ(unpacked(record.palm.stabilized_position), Vector3f::Zero());

  metrics.valid = false;
  // Now earlier than firstSeen. The difference of -1,000,000 would be a huge number without a
  // sign, and the record has to show 0 instead. The grab strength is still 0.25, but invalid
  // metrics aren't passed on.
  hand.lastSeen = 0;
  const vesk::TrackingResult empty = report({{hand, metrics}});
  EXPECT_EQ(empty.hands()[0].grab_strength + 0, 0.0f);
  EXPECT_EQ(empty.hands()[0].confidence + 0, 0.0f);
  EXPECT_EQ(empty.hands()[0].visible_time + 0, 0u);
}

TEST(HandRecords, HoldTwoHandsAndTheirOwnDigits) {
  Frame frame;
  for (std::uint32_t id : {1, 2, 3}) frame.hands.emplace_back().id = id;
  struct Row {
    int id;
    std::uint32_t hand;
    float skip;
  };
  // A digit's id is ten times its hand's id plus the finger. Only 11, finger 1 of hand 1, counts:
  // 12 is skipped, 17 would be a finger 7, -9 is no finger, and 33 belongs to the third hand, for
  // which there is no room.
  for (const auto& [id, hand, skip] :
       {Row{11, 1, 0}, Row{12, 1, 1}, Row{17, 1, 0}, Row{-9, 1, 0}, Row{33, 3, 0}}) {
    auto& digit = frame.extendedDigits.emplace_back();
    digit.id = id;
    digit.handId = hand;
    digit.skip = skip;
    digit.extended = true;
  }
  const vesk::TrackingResult result = convert(frame);
  EXPECT_EQ(result.event().hand_count, 2u);
  std::vector<std::uint32_t> extended;
  for (const VESK_DIGIT& digit : result.hands()[0].digits) extended.push_back(digit.is_extended);
  EXPECT_THAT(extended, testing::ElementsAre(0, 1, 0, 0, 0));
}

TEST(TrackedHand, ExtendsFingersWithHysteresis) {
  CapsuleHand hand;
  const auto bend = [&](double weighted) { hand.fingerAngles[1] = {weighted / 1.25, 0, 0.5, 0}; };
  bend(0.5);
  TrackedHand tracked(hand, HandMetrics());
  // The finger stops being extended between 1.05 and 1.15 and is extended again between 0.95 and
  // 0.85. In between the last answer stands, so 1.0 counts as extended at first, but 0.95 doesn't
  // on the way back.
  for (const auto& [weighted, extended] :
       {std::pair(1.0, true), {1.05, true}, {1.15, false}, {0.95, false}, {0.85, true}}) {
    bend(weighted);
    // Only the hand is replaced; the earlier decision stays in tracked.extended.
    tracked.hand = hand;
    tracked.updateExtended();
    EXPECT_EQ(tracked.extended[1], extended) << weighted;
  }
}
