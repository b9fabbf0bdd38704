#pragma once

#include <Eigen/Core>
#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "HandTracker/hand_model/FingerShape.h"
#include "HandTracker/hand_model/HandJoints.h"
#include "HandTracker/solids/BiCapsule.h"
#include "HandTracker/solids/Capsoodle.h"
#include "HandTracker/solids/Capsule.h"
#include "HandTracker/solids/RadialPolygon.h"
#include "HandTracker/solids/RoundedRectangle.h"

struct TrackedHand;
namespace FakeProtocol::Message {
struct Digit;
struct Frame;
struct Hand;
}  // namespace FakeProtocol::Message

/// One hand: a few parameters, and the solids that `update` places from them.
///
/// The tracking pipeline owns one for each side, fits it to every frame's joints and reads everything that
/// applications learn about a hand from it, all on its own thread. It is a plain value. Whoever changes a
/// parameter calls `update`; until then the solids show the old one.
///
/// Fingers count from 0 (thumb) to 4 (pinky). Positions are in millimetres in the world, angles in radians.
/// The built-in hand is a left one (see `FingerShape`); a right hand has a mirrored basis.
class CapsuleHand {
 public:
  using Vector3 = Eigen::Vector3d;
  using Angles = Eigen::Vector4d;  ///< of a finger in the order of `FingerAngle`, or of the arm

  static constexpr int kFingers = 5;
  static constexpr double kWidth = 84.25;  ///< at scale 1

  /// A left hand at the origin, at rest.
  CapsuleHand();
  /// Mirrors the basis. The angles are the caller's to set, and so is the first `update`.
  CapsuleHand(const Eigen::Matrix3d& basis, const Vector3& position, double width);

  static const FingerShape<double>& defaultFinger(int finger);

  void setDefaultPose();
  /// Places every solid.
  void update();
  /// Places one finger from its angles, with the model's bone lengths or with others.
  void placeFinger(int finger) { placeFinger(finger, scaledBoneLengths(finger)); }
  void placeFinger(int finger, const Vector3& bone_lengths);
  void placeArm();

  // Who it is. The model itself reads only the id and the times, for the client records.
  std::uint64_t userTag = 0;  ///< free for the owner
  std::int32_t handId = -1;
  std::int64_t lastSeen = 0;   ///< microseconds
  std::int64_t firstSeen = 0;  ///< microseconds
  bool userFlag = false;       ///< free for the owner

  // Parameters.
  double scale = 1;
  Vector3 position = Vector3::Zero();  ///< the centre of the palm
  /// The hand's axes in the world, at right angles. A right hand's basis is mirrored: it is no rotation.
  Eigen::Matrix3d basis = Eigen::Matrix3d::Identity();
  std::array<Angles, kFingers> fingerAngles;
  /// Where the forearm points: up and down, to the side. Then the elbow's bend and its roll about the
  /// forearm.
  Angles armAngles = Angles::Zero();
  double radiusFactor = 1;
  double lengthDivisor = 1;  ///< of every finger bone but the thumb's first
  // Further divisors, for fingers 1 to 4 and for their bones. Lists without exactly four values, or one
  // point, are ignored.
  std::vector<double> fingerLengthScales;
  std::vector<Vector3> boneLengthScales;

  // Solids.
  std::array<Capsoodle, kFingers> fingers;
  RadialPolygon<5> palm;
  Capsule thumbWeb;
  Capsule pinkyEdge;
  RoundedRectangle palmPlate;
  BiCapsule thenar;  ///< the ball of the thumb
  RoundedRectangle forearm;
  Capsule upperArm;

  /// The solids of the hand without the arm: the fingers, then the palm's in the order above.
  static constexpr int kSolids = 10;
  const RadialSolid& solid(int i) const;
  RadialSolid& solid(int i) { return const_cast<RadialSolid&>(std::as_const(*this).solid(i)); }

  /// Whether the basis has the orientation of the built-in hand: true for a left hand.
  bool isRightHandedBasis() const { return basis.determinant() > 0; }
  double width() const { return scale * kWidth; }

  // Fingers as the parameters place them.
  Vector3 toWorld(const Vector3& model_point) const { return position + scale * (basis * model_point); }
  Vector3 fingerBase(int finger) const { return toWorld(defaultFinger(finger).base); }
  Vector3 fingerDirection(int finger) const { return basis * defaultFinger(finger).direction; }
  Vector3 fingerNormal(int finger) const { return basis * defaultFinger(finger).normal; }
  double fingerRadius(int finger) const { return scale * defaultFinger(finger).radius * radiusFactor; }
  double boneLength(int finger, int bone) const;
  double metacarpalLength(int finger) const { return scale * defaultFinger(finger).metacarpalLength; }
  /// The end of the metacarpal bone at the wrist, behind the placed first bone.
  Vector3 carpalPoint(int finger) const;

  /// How far a finger with these flexions turns sideways, from spread 0 to spread 1.
  static std::pair<double, double> spreadRange(int finger, const Angles& angles);
  /// The limits of a finger's angles, the spread's as an angle of its present range.
  Angles lowerLimits(int finger) const;
  Angles upperLimits(int finger) const;
  static Angles clampFingerAngles(int finger, const Angles& angles);
  /// The end joint bends no further than the middle one.
  static Angles constrainEndJoint(int finger, Angles angles);

  // Arm.
  /// A fixed point of the hand, unlike `wrist`, the end of the forearm.
  Vector3 wristPoint() const;
  Vector3 wrist() const { return forearm.center + forearm.halfAxisB; }
  Vector3 elbow() const { return forearm.center - forearm.halfAxisB; }
  double forearmLength() const;
  double upperArmLength() const;
  static Angles clampArmAngles(const Angles& angles);
  /// Sets the arm angles so that the forearm will point this way from the elbow to the wrist.
  void setArmDirection(const Vector3& direction);

  HandJoints getJointPositions() const;

  // What applications learn about the hand's pose.
  double grabStrength() const;   ///< 0 open to 1 fist
  double pinchStrength() const;  ///< 0 to 1, when the thumb's tip touches another
  double pinchDistance() const;  ///< between the ends of thumb and index finger, in millimetres
  double curlSum() const;        ///< mean bend of the fingers, 0 to pi
  /// A larger threshold lets a more bent finger pass; 1 is the usual one.
  bool isFingerExtended(int finger, double threshold) const;
  bool areAllFingersExtended() const;

  // Output. Both write what the hand and its metrics say, as they stand: neither places anything.
  static void toHand(const TrackedHand& tracked, FakeProtocol::Message::Hand& hand);
  /// Appends a digit to the frame's list of extended or other ones. The reference holds until the next digit
  /// is appended.
  static FakeProtocol::Message::Digit& toDigit(const TrackedHand& tracked,
                                               FakeProtocol::Message::Frame& frame, int finger);

 private:
  Vector3 scaledBoneLengths(int finger) const;
  void placeThumbBall();
  void placePalm();
};
