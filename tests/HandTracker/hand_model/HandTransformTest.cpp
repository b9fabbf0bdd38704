/*
 * Checks how HandTransform applies a 4x4 matrix to finished hand records and to single poses. The
 * main test builds the matrix from a rotation, a scale and a translation and predicts each part of
 * a record from these. Points take all three, velocities leave out the translation, directions and
 * rotations only turn, and widths stay as they are. transformHands() changes the records in place,
 * so the tests keep an untouched copy to compare with.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <limits>

#include "HandTracker/hand_model/HandTransform.h"
#include "RandomHands.h"
#include "Reports.h"
#include "geometry/PackedVectors.h"

using Eigen::Matrix3f;
using Eigen::Matrix4f;
using Eigen::Vector3f;

namespace {

vesk::TrackingResult randomHands(std::mt19937& random) {
  std::vector<TrackedHand> hands;
  for (const bool is_left : {true, false}) {
    HandMetrics metrics;
    metrics.palmVelocity = {100, -200, 300};
    hands.emplace_back(randomHand(random, is_left), metrics).hand.handId = 1 + !is_left;
  }
  return report(hands);
}

/// Whether the record is where a rotation, a scale and a translation take it.
struct Expectation {
  void point(const VESK_VECTOR& before, const VESK_VECTOR& after) const {
    EXPECT_NEAR((scale * (rigid.linear() * unpacked(before)) + rigid.translation() - unpacked(after)).norm(),
                0, 2e-3);
  }
  void velocity(const VESK_VECTOR& before, const VESK_VECTOR& after) const {
    EXPECT_NEAR((scale * (rigid.linear() * unpacked(before)) - unpacked(after)).norm(), 0, 1e-3);
  }
  void direction(const VESK_VECTOR& before, const VESK_VECTOR& after) const {
    EXPECT_NEAR((rigid.linear() * unpacked(before) - unpacked(after)).norm(), 0, 1e-5);
  }
  void rotation(const VESK_QUATERNION& before, const VESK_QUATERNION& after) const {
    // Compared as matrices, since a quaternion and its negative are the same rotation.
    const Matrix3f expected = rigid.linear() * unpacked(before).toRotationMatrix();
    EXPECT_NEAR((expected - unpacked(after).toRotationMatrix()).norm(), 0, 1e-5);
  }
  void bone(const VESK_BONE& before, const VESK_BONE& after) const {
    point(before.prev_joint, after.prev_joint);
    point(before.next_joint, after.next_joint);
    rotation(before.rotation, after.rotation);
    EXPECT_EQ(before.width + 0, after.width + 0);
  }

  Eigen::Isometry3f rigid;
  float scale;
};

}  // namespace

TEST(HandTransform, TurnsMovesAndScales) {
  std::mt19937 random(21);
  for (int i = 0; i < 100; ++i) {
    const vesk::TrackingResult before = randomHands(random);
    vesk::TrackingResult after = before;

    Expectation expect{Eigen::Isometry3f::Identity(), i % 2 ? 1.3f : 1};
    // A left hand's basis is a proper rotation, while a right hand's would mirror.
    expect.rigid.linear() = randomHand(random, true).basis.cast<float>();
    expect.rigid.translation() = randomHand(random, true).position.cast<float>();
    Matrix4f matrix = expect.rigid.matrix();
    // Only the upper 3x3 block is scaled, so a point p goes to scale * R * p + t and the
    // translation keeps its length.
    matrix.topLeftCorner<3, 3>() *= expect.scale;
    HandTransform(matrix).transformHands(after.hands(), 2);

    for (int h = 0; h < 2; ++h) {
      const VESK_HAND &from = before.hands()[h], &to = after.hands()[h];
      expect.point(from.palm.position, to.palm.position);
      expect.point(from.palm.stabilized_position, to.palm.stabilized_position);
      expect.velocity(from.palm.velocity, to.palm.velocity);
      expect.direction(from.palm.normal, to.palm.normal);
      expect.direction(from.palm.direction, to.palm.direction);
      expect.rotation(from.palm.orientation, to.palm.orientation);
      expect.bone(from.arm, to.arm);
      for (int f = 0; f < 5; ++f)
        for (int b = 0; b < 4; ++b) expect.bone(from.digits[f].bones[b], to.digits[f].bones[b]);
      EXPECT_EQ(from.id + 0, to.id + 0);
    }
  }
}

TEST(HandTransform, LeavesHandsAloneWithoutAReason) {
  std::mt19937 random(22);
  const vesk::TrackingResult before = randomHands(random);
  vesk::TrackingResult after = before;
  Matrix4f moved = Matrix4f::Identity();
  moved(0, 3) = 1;
  // Three calls that must not change a byte: a transform without a matrix, a negative count and a
  // null pointer. The second would shift x by 1 if it went ahead.
  HandTransform().transformHands(after.hands(), 2);
  HandTransform(moved).transformHands(after.hands(), -1);
  HandTransform(moved).transformHands(nullptr, 2);
  EXPECT_EQ(std::memcmp(before.hands(), after.hands(), 2 * sizeof(VESK_HAND)), 0);

  Matrix4f unknown = Matrix4f::Identity();
  unknown(0, 3) = std::numeric_limits<float>::quiet_NaN();
  // NaN compares unequal to everything, so this matrix must not pass for one that changes nothing:
  // the unknown position has to show in the record.
  HandTransform(unknown).transformHands(after.hands(), 1);
  EXPECT_TRUE(std::isnan(after.hands()[0].palm.position.x));
}

TEST(HandTransform, CarriesMarkers) {
  Matrix4f matrix = Matrix4f::Identity();
  matrix.topLeftCorner<3, 3>() = Eigen::AngleAxisf(M_PI / 2, Vector3f::UnitZ()).toRotationMatrix();
  matrix.topRightCorner<3, 1>() << 10, 20, 30;
  VESK_VECTOR position{1, 2, 3};
  VESK_QUATERNION orientation = packed(Eigen::Quaternionf(Eigen::AngleAxisf(M_PI / 2, Vector3f::UnitX())));
  // A quarter turn about z takes (1, 2, 3) to (-2, 1, 3), and the translation takes that to (8,
  // 21, 33). The turn multiplies the orientation from the left; from the right it would send the
  // marker's y axis to -x.
  HandTransform(matrix).transformPose(position, orientation);
  EXPECT_LT((unpacked(position) - Vector3f(8, 21, 33)).norm(), 1e-5);
  // The marker's y axis pointed along z and still does; its x axis now points along y.
  EXPECT_LT((unpacked(orientation) * Vector3f::UnitY() - Vector3f::UnitZ()).norm(), 1e-5);
  EXPECT_LT((unpacked(orientation) * Vector3f::UnitX() - Vector3f::UnitY()).norm(), 1e-5);
}
