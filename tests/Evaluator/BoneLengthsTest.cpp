/*
 * Checks how bone lengths are measured from 28 joints, applied to them, read from a user's file
 * and learnt from tracked hands. Entry i of the lengths belongs to the bone from joint i to joint
 * i + 1; a 0 there leaves the joints as they are. The joints come from one fixed formula, so a
 * test can work out the expected lengths from the same hand. With a usable file the correction
 * takes its lengths from there, otherwise it learns.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <Eigen/Core>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "Evaluator/BoneLengthCorrection.h"
#include "support/TemporaryFolder.h"

namespace vesk {
namespace {

using testing::FloatNear;
using testing::Pointwise;

using Points = Eigen::Map<const Eigen::Matrix<float, 3, 28>>;

/// Joints that lie anywhere, no two in one place.
JointArray someJoints() {
  JointArray joints;
  for (size_t i = 0; i < joints.size(); ++i) joints[i] = std::sin(static_cast<float>(i * i));
  return joints;
}

/// A length for every finger bone.
BoneLengths someLengths() {
  BoneLengths lengths = boneLengthsFromJoints(someJoints().data());
  float length = 0.02f;
  // Entries of 0 are no finger bones and stay. The others get about 0.021, 0.022 and so on, so
  // that no two are equal and a mix-up shows.
  for (float& bone : lengths)
    if (bone > 0) bone = length += 0.001f;
  return lengths;
}

TEST(BoneLengths, KeepDirectionsWhenApplied) {
  const JointArray joints = someJoints();
  const BoneLengths lengths = someLengths();
  JointArray corrected = joints;
  applyBoneLengths(corrected.data(), lengths);
  EXPECT_THAT(boneLengthsFromJoints(corrected.data()), Pointwise(FloatNear(1e-6f), lengths));

  const Points before(joints.data());
  const Points after(corrected.data());
  for (int joint = 0; joint < 27; ++joint) {
    if (lengths[joint] == 0) {
      EXPECT_EQ(before.col(joint + 1), after.col(joint + 1)) << "a palm's joint moves";
      continue;
    }
    // A joint may shift along with those before it, but the bone's direction must stay, and then
    // the product of the unit vectors is 1.
    const Eigen::Vector3f old = before.col(joint + 1) - before.col(joint);
    const Eigen::Vector3f bone = after.col(joint + 1) - after.col(joint);
    EXPECT_NEAR(old.normalized().dot(bone.normalized()), 1, 1e-5) << joint;
  }
}

TEST(BoneLengths, LeaveJointsThatCoincide) {
  JointArray joints = someJoints();
  // Floats 12 to 14 are joint 4 and floats 15 to 17 are joint 5, so bone 4 becomes zero long.
  std::copy_n(&joints[12], 3, &joints[15]);  // the index finger's first bone has no direction
  JointArray corrected = joints;
  applyBoneLengths(corrected.data(), {});
  EXPECT_EQ(corrected, joints);

  applyBoneLengths(corrected.data(), someLengths());
  BoneLengths expected = someLengths();
  expected[4] = 0;
  EXPECT_THAT(boneLengthsFromJoints(corrected.data()), Pointwise(FloatNear(1e-6f), expected));
}

class BoneLengthCorrectionTest : public testing::Test {
 protected:
  BoneLengthCorrectionTest() { file = folder / "user_bone_lengths.json"; }

  const vesk::test::TemporaryFolder folder;
  std::filesystem::path file;
};

PoseData pose(const JointArray& joints, float logVariance, float presence) {
  // Both hands get the same 84 floats, from 10 and from 96 on. Their log variances come right
  // behind: 10 + 84 = 94 and 96 + 84 = 180.
  std::array<float, PoseData::kSize> values{};
  std::copy(joints.begin(), joints.end(), &values[10]);
  std::copy(joints.begin(), joints.end(), &values[96]);
  values[94] = values[180] = logVariance;
  values[182] = values[183] = presence;
  return PoseData(values.data());
}

TEST_F(BoneLengthCorrectionTest, TakesTheLengthsThatTheUserHasWritten) {
  const std::string rest = R"("middle_lengths": [9, 10, 11, 12], "ring_lengths": [14, 15, 16, 17],
                              "pinky_lengths": [19, 20, 21, 22], "more": 1})";
  // Text that holds a number counts as that number, null leaves the bone as measured, and the
  // fifth entry is one more than the index finger has bones.
  std::ofstream(file) << R"({"thumb_lengths": [1, "2", 3], "index_lengths": [4, 5, 6, null, 8],)" + rest;
  const auto lastPose = std::make_shared<OwningTensor>(TensorType::Float32, std::vector<int32_t>{1, 84});
  // One float short of 28 joints with three values each, so it cannot hold a hand.
  const auto tooShort = std::make_shared<OwningTensor>(TensorType::Float32, std::vector<int32_t>{1, 83});
  const JointArray joints = someJoints();
  std::copy(joints.begin(), joints.end(), static_cast<float*>(lastPose->tensor().data));
  const BoneLengthCorrection correction(file, lastPose, tooShort);
  EXPECT_FALSE(correction.isLearning());

  // From the index finger on, each length equals its place in the array, so a shifted finger
  // shows. Entry 7 is null in the file and keeps the length that the joints have.
  BoneLengths lengths{1, 2, 3, 0, 4, 5, 6, 0, 0, 9, 10, 11, 12, 0, 14, 15, 16, 17, 0, 19, 20, 21, 22};
  lengths[7] = boneLengthsFromJoints(joints.data())[7];
  PoseData corrected = pose(joints, 0, 1);
  correction.correct(corrected);
  for (const float* hand : {corrected.leftJoints().data(), corrected.rightJoints().data(),
                            static_cast<const float*>(lastPose->tensor().data)})
    EXPECT_THAT(boneLengthsFromJoints(hand), Pointwise(FloatNear(1e-5f), lengths));
}

TEST_F(BoneLengthCorrectionTest, LearnsWithoutAUsableFile) {
  EXPECT_TRUE(BoneLengthCorrection(file, nullptr, nullptr).isLearning());
  for (const char* content : {"", "[]", "{", R"({"thumb_lengths": 3})", R"({"thumb_lengths": [1, 2]})"}) {
    std::ofstream(file) << content;
    EXPECT_TRUE(BoneLengthCorrection(file, nullptr, nullptr).isLearning()) << content;
  }
  std::filesystem::remove(file);
  std::filesystem::create_symlink(file, file);  // as closed as a folder that nobody may enter
  EXPECT_TRUE(BoneLengthCorrection(file, nullptr, nullptr).isLearning());
  std::filesystem::remove(file);
  std::filesystem::create_directory(file);
  // A path that leads nowhere counts as no file, but a folder in its place is an error.
  EXPECT_THROW(BoneLengthCorrection(file, nullptr, nullptr), std::runtime_error);
}

TEST_F(BoneLengthCorrectionTest, LearnsFromTheSurestHands) {
  constexpr float kKill = 0.5f;
  constexpr float kPresent = 1;
  const float sure = std::log(0.1f);
  const float unsure = std::log(0.4f);
  BoneLengthCorrection correction(file, nullptr, nullptr);
  const auto start = BoneLengthCorrection::Clock::now();

  // The size of the hands that are learnt from, against that of the hands that come out.
  const struct {
    double seconds;
    float size;
    float logVariance;
    float presence;
    float learnt;
  } frames[] = {{0, 1, unsure, kPresent, 1}, {1, 2, sure, kPresent, 2}, {2, 3, unsure, kPresent, 2},
                {3, 4, sure, kPresent, 4},   {7.9, 5, unsure, 0, 4},    {8, 6, unsure, 0, 6},
                {9, 7, NAN, kPresent, 6}};
  // The sure hand of size 2 replaces size 1, the unsure 3 is ignored, and the equally sure 4 is
  // taken. At 7.9 s, 4.9 s after that, an unsure hand still changes nothing; at 8 s, five seconds
  // after, it is learnt from. The NaN at the end, which compares false with every number, must
  // change nothing.
  for (const auto& [seconds, size, logVariance, presence, learnt] : frames) {
    SCOPED_TRACE(seconds);
    JointArray joints = someJoints();
    for (float& value : joints) value *= size;
    PoseData hands = pose(joints, logVariance, presence);
    // The time is passed in, so nine seconds of frames take no waiting. Rounding turns 7.9 into
    // exactly 7,900 ms.
    correction.learn(hands, kKill, start + std::chrono::milliseconds(std::lround(1000 * seconds)));
    correction.correct(hands);
    // Scaling the joints scales their bones alike, so the first bone at size 1 times the size
    // learnt is what must come out.
    const float expected = learnt * boneLengthsFromJoints(someJoints().data())[0];
    EXPECT_NEAR(boneLengthsFromJoints(hands.leftJoints().data())[0], expected, 1e-5);
    EXPECT_NEAR(boneLengthsFromJoints(hands.rightJoints().data())[0], expected, 1e-5);
  }
}

}  // namespace
}  // namespace vesk
