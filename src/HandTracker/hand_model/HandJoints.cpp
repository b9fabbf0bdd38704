/*
 * Turns measured joints into the parameters of a hand. The joints of the palm are matched first,
 * as one rigid body, because finger angles are measured from the base and axes of the placed hand.
 * The arm's direction and a single update follow. A second path then lays the finger bones on the
 * joints themselves and keeps just their radii.
 */
#include "HandTracker/hand_model/HandJoints.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

#include "HandTracker/hand_model/CapsuleHand.h"
#include "HandTracker/hand_model/PointPairStats.h"

using Eigen::Vector3d;

namespace {

bool isUsable(const HandJoints& joints, double scale, double length_divisor) {
  const auto is_size = [](double x) { return std::isfinite(x) && x > 0; };
  return joints.points.allFinite() && is_size(scale) && is_size(length_divisor);
}

/// From the far pair of arm points to the near one.
Vector3d armDirection(const HandJoints& joints) {
  const auto pair = [&](int i) -> Vector3d {
    return joints[HandJoints::armPoint(i)] + joints[HandJoints::armPoint(i + 1)];
  };
  // Sums point the same way as the midpoints of the pairs would, at twice the length.
  return pair(0) - pair(2);
}

}  // namespace

bool HandJoints::fitCapsuleHand(CapsuleHand& hand, bool is_left, double scale, double length_divisor) const {
  if (!isUsable(*this, scale, length_divisor)) return false;

  // With the hand at the origin and unturned, its knuckles are plain scaled model points, which
  // the fit below can match with the measured ones. A right hand's mirroring has to be in the
  // basis already, since the fit adds just a rotation.
  hand.position.setZero();
  hand.basis = Vector3d(is_left ? 1 : -1, 1, 1).asDiagonal();
  hand.scale = scale;
  hand.lengthDivisor = length_divisor;

  // The knuckles and the carpal points hardly move against each other: they tell where the hand is.
  PointPairStats pairs;
  for (int f = 0; f < CapsuleHand::kFingers; ++f) {
    const Vector3d knuckle = hand.fingerBase(f);
    // The thumb has no carpal point: its index would be -1.
    if (f > 0)
      pairs.add(knuckle - hand.metacarpalLength(f) * hand.fingerDirection(f), (*this)[carpalPoint(f)]);
    pairs.add(knuckle, (*this)[base(f)]);
  }
  pairs.fit();
  hand.position = pairs.translation;
  // Multiplied from the left, the rotation acts in the world and a right hand stays mirrored.
  hand.basis = pairs.rotation * hand.basis;

  for (int f = 0; f < CapsuleHand::kFingers; ++f)
    hand.fingerAngles[f] =
        fingerAnglesFromJoints(hand, f, (*this)[base(f) + 1], (*this)[base(f) + 2], (*this)[tip(f)]);
  hand.setArmDirection(armDirection(*this));
  hand.update();
  return true;
}

bool HandJoints::updateCapsuleHand(CapsuleHand& hand, bool is_left, double scale, bool keep_shape) const {
  if (!isUsable(*this, scale, 1)) return false;

  if (keep_shape) {
    hand.setArmDirection(armDirection(*this));
    hand.placeArm();
  } else {
    // The result can be ignored: the same numbers have passed the check above.
    fitCapsuleHand(hand, is_left, scale, 1);
  }

  for (int f = 0; f < CapsuleHand::kFingers; ++f)
    for (int b = 0; b < 3; ++b) {
      const Vector3d start = (*this)[base(f) + b];
      Capsule& bone = hand.fingers[f].bones[b];
      bone = Capsule(start, (*this)[base(f) + b + 1] - start, bone.radius);
    }
  return true;
}

Eigen::Vector4d fingerAnglesFromJoints(const CapsuleHand& hand, int finger, const Vector3d& end_1,
                                       const Vector3d& end_2, const Vector3d& tip) {
  const Vector3d direction = hand.fingerDirection(finger);
  const Vector3d normal = hand.fingerNormal(finger);
  // Made in the world: on a right hand it points the other way than the one that places the finger.
  const Vector3d side = direction.cross(normal);
  const double mirror = hand.isRightHandedBasis() ? 1 : -1;

  const Vector3d bone_1 = (end_1 - hand.fingerBase(finger)).normalized();
  const Vector3d bone_2 = (end_2 - end_1).normalized();
  const Vector3d bone_3 = (tip - end_2).normalized();
  // Bending towards the palm is positive on either hand. With direction -z and normal +y, side is
  // +x; a turn from -z to -y has its axis along -x, so the angle comes out positive.
  const auto flexion = [&](const Vector3d& from, const Vector3d& to) {
    const Vector3d axis = from.cross(to);
    return std::atan2(axis.dot(side) < 0 ? axis.norm() : -axis.norm(), from.dot(to));
  };

  CapsuleHand::Angles angles;
  angles[kMiddleJoint] = flexion(bone_1, bone_2);
  // Rounding can push the product of two unit vectors just past 1, where asin would give NaN.
  angles[kBaseJoint] = std::asin(std::clamp(-normal.dot(bone_1), -1.0, 1.0));
  angles[kSpread] = 0;
  angles[kEndJoint] = flexion(bone_2, bone_3);
  angles = CapsuleHand::clampFingerAngles(finger, angles);

  // How far the finger can turn sideways depends on the clamped flexions.
  const auto [low, high] = CapsuleHand::spreadRange(finger, angles);
  const Vector3d level = bone_1 - bone_1.dot(normal) * normal;
  const double turn = std::atan2(mirror * level.dot(side), level.dot(direction));
  // In a range from -0.1 to 0.3, a turn of 0.1 becomes a spread of 0.5. A turn beyond the range
  // falls outside 0 to 1 and is left to the last clamp.
  angles[kSpread] = (turn - low) / (high - low);
  return CapsuleHand::clampFingerAngles(finger, angles);
}

Eigen::Vector4d fingerAnglesFromSolid(const CapsuleHand& hand, int finger, const Capsoodle& solid) {
  return fingerAnglesFromJoints(hand, finger, solid.bones[0].end(), solid.bones[1].end(),
                                solid.bones[2].end());
}
