/*
 * Carries hands in two steps: `addHand` derives a `Hand` and its digits from a tracked hand's
 * solids and appends them to the frame, and `convertFrame` packs that frame into records that the
 * caller provides. Digits travel apart from their hand, in two lists, and find it again by the
 * hand's id, so ids must differ within a frame. `handSphere` and `boneBases` work out geometry for
 * the first step, while bases become quaternions only in the second.
 */
#include "HandTracker/hand_model/HandRecords.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <limits>

#include "HandTracker/hand_model/TrackedHand.h"
#include "geometry/PackedVectors.h"
#include "geometry/Rotations.h"

using Eigen::Matrix3d;
using Eigen::Vector3d;
using Eigen::Vector3f;
using FakeProtocol::Message::Digit;
using FakeProtocol::Message::Frame;
using FakeProtocol::Message::Hand;

namespace {

/// Times that run backwards give a hand that has just appeared.
float visibleSeconds(const CapsuleHand& hand) {
  return static_cast<float>(std::max(hand.lastSeen - hand.firstSeen, std::int64_t{0}) / 1e6);
}

void convertHand(const Hand& hand, VESK_HAND& record) {
  // The record may still hold an earlier frame, and a digit that doesn't arrive must read as zero.
  // It also means that digits can only be written after their hand.
  record = {};
  record.id = hand.id;
  record.type = hand.isLeft ? eVeskHandType_Left : eVeskHandType_Right;
  record.confidence = hand.confidence.value_or(0);
  // A float counts single microseconds only up to 2^24, about 16.8 s; longer times are rounded to
  // coarser steps.
  record.visible_time = static_cast<std::uint64_t>(hand.visibleTime * 1e6f);
  record.pinch_distance = hand.pinchDistance.value_or(0);
  record.grab_angle = hand.curl.value_or(0);
  record.pinch_strength = hand.pinchStrength.value_or(0);
  record.grab_strength = hand.grabStrength.value_or(0);

  record.palm = {packed(hand.palmPosition),
                 packed(hand.stabilizedPosition),
                 packed(hand.palmVelocity),
                 packed(hand.palmNormal),
                 hand.palmWidth,
                 packed(hand.palmDirection),
                 packed(palmOrientation(hand.palmNormal, hand.palmDirection))};
  record.arm = {packed(hand.elbow), packed(hand.wrist), hand.armWidth,
                packed(basisToQuaternion(hand.armBasis))};
}

void convertDigit(const Digit& digit, int finger, VESK_DIGIT& record) {
  record.finger_id = finger;
  for (int b = 0; b < 4; ++b)
    record.bones[b] = {packed(Vector3f(digit.joints.col(b))), packed(Vector3f(digit.joints.col(b + 1))),
                       digit.width, packed(basisToQuaternion(digit.boneBases[b]))};
  record.is_extended = digit.extended;
}

}  // namespace

void CapsuleHand::toHand(const TrackedHand& tracked, Hand& out) {
  const CapsuleHand& hand = tracked.hand;
  const HandSphere sphere = handSphere(hand);
  const RoundedRectangle& arm = hand.forearm;

  out.id = hand.handId;
  out.palmPosition = hand.position.cast<float>();
  out.palmDirection = -hand.basis.col(2).cast<float>();
  out.palmNormal = -hand.basis.col(1).cast<float>();
  out.sphereCenter = sphere.center.cast<float>();
  out.sphereRadius = sphere.radius;
  out.sphereTag = -1;
  out.visibleTime = visibleSeconds(hand);
  out.isLeft = hand.isRightHandedBasis();
  out.palmWidth = hand.width();
  out.elbow = hand.elbow().cast<float>();
  out.wrist = hand.wrist().cast<float>();
  // The rounding adds its radius on either side: a half axis of 20 and a radius of 10 make 60.
  out.armWidth = 2 * (arm.halfAxisA.norm() + arm.radius);
  out.armBasis << arm.halfAxisA.normalized(), (out.isLeft ? 1 : -1) * arm.normal, -arm.halfAxisB.normalized();

  const HandMetrics& metrics = tracked.metrics;
  // Leaves the optional values empty and the velocity untouched. They end up as zeros because
  // `addHand` passes a fresh `Hand` and `convertHand` fills in 0 for what is empty.
  if (!metrics.valid) return;
  out.palmVelocity = metrics.palmVelocity.cast<float>();
  out.pinchStrength = metrics.pinchStrength;
  out.grabStrength = metrics.grabStrength;
  out.confidence = metrics.confidence;
  out.curl = metrics.curlSum;
  out.pinchDistance = metrics.pinchDistance;
}

// The returned reference points into one of the frame's vectors and holds only until another digit
// is added there.
Digit& CapsuleHand::toDigit(const TrackedHand& tracked, Frame& frame, int finger) {
  const CapsuleHand& hand = tracked.hand;
  const std::array<Capsule, 3>& bones = hand.fingers[finger].bones;
  const bool extended = tracked.extended[finger];

  Digit& digit = (extended ? frame.extendedDigits : frame.otherDigits).emplace_back();
  // Finger 3 of hand 12 gets 123, and `convertFrame` takes the finger back out as 123 % 10.
  digit.id = finger + 10 * hand.handId;
  digit.handId = hand.handId;
  digit.tipDirection = bones[1].axis.normalized().cast<float>();
  digit.width = 2 * bones[0].radius;
  // Bones of 40, 25 and 20 give 65 for a finger, which counts half of its first bone, and 45 for
  // the thumb, which leaves it out.
  digit.length = bones[2].length() + bones[1].length() + (finger == 0 ? 0 : 0.5 * bones[0].length());
  digit.visibleTime = visibleSeconds(hand);
  digit.extended = extended;
  digit.joints.col(0) = hand.carpalPoint(finger).cast<float>();
  for (int b = 0; b < 3; ++b) digit.joints.col(b + 1) = bones[b].start.cast<float>();
  digit.joints.col(4) = bones[2].end().cast<float>();
  digit.boneBases = boneBases(hand, finger);
  return digit;
}

void addHand(const TrackedHand& tracked, Frame& frame) {
  CapsuleHand::toHand(tracked, frame.hands.emplace_back());
  for (int f = 0; f < CapsuleHand::kFingers; ++f) CapsuleHand::toDigit(tracked, frame, f);
}

void convertFrame(const Frame& frame, VESK_TRACKING_EVENT& event, std::uint32_t capacity,
                  bool keep_reserved) {
  if (!keep_reserved) event.info.reserved = nullptr;
  event.info.frame_id = frame.frameId;
  event.info.timestamp = frame.timestamp;
  event.tracking_frame_id = frame.trackingFrameId;
  event.frame_rate = frame.frameRate;

  VESK_HAND* const hands = event.hands;
  const std::uint32_t count = std::min<std::size_t>(frame.hands.size(), capacity);
  for (std::uint32_t i = 0; i < count; ++i) convertHand(frame.hands[i], hands[i]);
  event.hand_count = count;

  for (const auto* digits : {&frame.extendedDigits, &frame.otherDigits})
    for (const Digit& digit : *digits) {
      // Only the records just written are searched, so digits of hands beyond `capacity` find
      // nothing and are dropped below, before `hand` is used.
      VESK_HAND* const hand =
          std::find_if(hands, hands + count, [&](const VESK_HAND& h) { return h.id == digit.handId; });
      const int finger = digit.id % 10;
      if (digit.skip != 0 || hand == hands + count || finger < 0 || finger >= CapsuleHand::kFingers) continue;
      convertDigit(digit, finger, hand->digits[finger]);
    }
}

/// Each joint A lies on the ball's surface, and its bone w along it: (c - A) w = 0. The centre c fits all of
/// them best.
HandSphere handSphere(const CapsuleHand& hand) {
  // The smallest sum of the squares ((c - A) w)^2 is where (sum of w w') c = sum of (w A) w. The
  // bones aren't normalized here, so longer ones count for more.
  Matrix3d directions = Matrix3d::Zero();
  Vector3d offsets = Vector3d::Zero();
  Vector3d joint_sum = Vector3d::Zero();
  double squared_sum = 0;
  int count = 0;
  const auto add = [&](const Vector3d& joint, const Vector3d& bone) {
    directions += bone * bone.transpose();
    offsets += bone.dot(joint) * bone;
    joint_sum += joint;
    squared_sum += joint.squaredNorm();
    ++count;
  };
  for (int f = 0; f < CapsuleHand::kFingers; ++f) {
    const std::array<Capsule, 3>& bones = hand.fingers[f].bones;
    // The metacarpal points back from the finger's base. Its sign doesn't matter, as the bone
    // enters each product twice.
    if (f > 0) add(bones[0].start, -hand.metacarpalLength(f) * hand.fingerDirection(f));
    for (const Capsule& bone : bones) add(bone.end(), bone.axis);
  }

  const Vector3d center = directions.inverse() * offsets;
  // Bones that all lie in one plane don't determine a centre, and the inverse can then be infinite
  // or NaN.
  if (!center.allFinite()) return {hand.position, std::numeric_limits<float>::epsilon()};
  // The mean of |A - c|^2, expanded so that one pass over the joints is enough. Rounding can push
  // it just below zero, hence the clamp before the root.
  const double squared_radius = (squared_sum - 2 * center.dot(joint_sum)) / count + center.squaredNorm();
  return {center, std::sqrt(std::max(squared_radius, 0.0))};
}

std::array<Matrix3d, 4> boneBases(const CapsuleHand& hand, int finger) {
  const Vector3d direction = hand.fingerDirection(finger);
  const Vector3d normal = hand.fingerNormal(finger);
  const int mirror = hand.isRightHandedBasis() ? -1 : 1;

  std::array<Matrix3d, 4> bases;
  bases[0] << mirror * direction.cross(normal), normal, -direction;
  Vector3d from = direction;
  for (int b = 0; b < 3; ++b) {
    const Vector3d& to = hand.fingers[finger].bones[b].axis;
    // Each basis is the one before, turned as the finger bends from bone to bone. z starts
    // opposite to the metacarpal's direction and so stays opposite to the current bone's.
    bases[b + 1] = vesk::geometry::rotationBetweenDirections<double>(from, to) * bases[b];
    from = to;
  }
  return bases;
}

Eigen::Quaternionf basisToQuaternion(const Matrix3d& basis) {
  Matrix3d rotation = basis;
  // A quaternion can't hold a reflection; turning one axis round changes the determinant from -1
  // to 1.
  if (rotation.determinant() < 0) rotation.col(0) = -rotation.col(0);
  return Eigen::Quaterniond(rotation).cast<float>();
}
