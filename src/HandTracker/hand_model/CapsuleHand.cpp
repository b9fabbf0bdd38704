/*
 * Builds a hand with its arm out of simple solids from a few parameters: position, basis, scale,
 * factors for lengths and radii, and joint angles. The solids are derived from these, so a changed
 * parameter reaches solid, carpalPoint and getJointPositions only through update. That places the
 * fingers first, because the ball of the thumb hangs on the thumb's first bone, and then the palm
 * and the arm. The clamps for angles are separate helpers that update doesn't apply.
 */
#include "HandTracker/hand_model/CapsuleHand.h"

#include <algorithm>
#include <cmath>

#include "geometry/Rotations.h"
#include "serialization/MatrixSerializer.h"

using Eigen::Vector3d;

namespace {

// The built-in hand. Its constants live in functions so that static hands find them ready.

const std::array<FingerShape<double>, CapsuleHand::kFingers>& defaultFingers() {
  // Sizes are for a scale of 1. A finger's direction and normal have to be unit vectors at right
  // angles, as placeFinger takes their cross product for the third axis and mixes the three by
  // sines and cosines.
  static const std::array<FingerShape<double>, CapsuleHand::kFingers> fingers{{
      {{19.3382610281, -6.0, 53.168484654},
       {0.436329113772, 0, -0.899787143982},
       {0.804793943718, 0.447213915513, 0.390264553767},
       {46.22, 31.57, 16.69},
       9.375,
       {0.1, 0, 0.5, 0.1},
       {-0.3, -0.6, 0, -0.6},
       {0.78, 0.7, 1.6, 1.4},
       0},
      {{23.1812851873, 2.0, -23.1493459317},
       {0.166044313785, -0.14834045293, -0.974897120667},
       {0.0249066470677, 0.988936352868, -0.1462345681},
       {39.78, 22.38, 12.18},
       8.955,
       {0.2, 0, 0.5, 0.16},
       {0, -0.6, -0.25, 0},
       {1.57, 1.5, 1.0, 1.57},
       68.12},
      {{2.78877821918, 4.0, -23.252105626},
       {0.0295207858556, -0.148340452932, -0.988495641481},
       {-0.145765270107, 0.977715980076, -0.151075968756},
       {44.63, 26.33, 13.4},
       8.795,
       {0.2, 0, 0.5, 0.16},
       {0, -0.6, 0, 0},
       {1.57, 1.5, 1.0, 1.57},
       64.6},
      {{-17.447168266, 4.0, -17.2791440615},
       {-0.121317937368, -0.148340347175, -0.981466810174},
       {-0.216910468316, 0.968834928679, -0.119619102602},
       {41.37, 25.65, 13.32},
       8.369,
       {0.2, 0, 0.5, 0.16},
       {0, -0.6, 0, 0},
       {1.57, 1.5, 1.0, 1.57},
       58.0},
      {{-35.3374394559, 0, -9.72871382551},
       {-0.259328923438, -0.105851224797, -0.959970847306},
       {-0.353350220937, 0.935459475557, -0.00769356576168},
       {32.74, 18.11, 12.29},
       7.434,
       {0.2, 0, 0.5, 0.16},
       {0, -0.6, 0, 0},
       {1.57, 1.5, 1.0, 1.57},
       53.69},
  }};
  return fingers;
}

/// Where the forearm points in the hand's frame.
Vector3d armDirection(const CapsuleHand::Angles& arm) {
  // A unit vector for any angles; zeros give (0, 0, -1). It points from the elbow to the hand, so
  // placeArm lays the forearm out against it.
  return {std::sin(arm[1]), -std::sin(arm[0]) * std::cos(arm[1]), -std::cos(arm[0]) * std::cos(arm[1])};
}

}  // namespace

CapsuleHand::CapsuleHand() { setDefaultPose(); }

CapsuleHand::CapsuleHand(const Eigen::Matrix3d& basis, const Vector3& position, double width)
    : scale(width / kWidth), position(position), basis(basis) {
  // Reversing one axis changes the handedness of the basis that was passed in. Only parameters are
  // set here; the solids wait for update.
  this->basis.col(0) = -basis.col(0);
  fingerAngles.fill(Angles::Zero());
}

const FingerShape<double>& CapsuleHand::defaultFinger(int finger) { return defaultFingers()[finger]; }

void CapsuleHand::setDefaultPose() {
  scale = radiusFactor = lengthDivisor = 1;
  position.setZero();
  basis.setIdentity();
  armAngles.setZero();
  for (int f = 0; f < kFingers; ++f) fingerAngles[f] = defaultFinger(f).angles;
  update();
}

void CapsuleHand::update() {
  // Comes first because the solids are laid out along these axes. setArmDirection, too, needs an
  // orthonormal basis, whose transpose is its inverse.
  vesk::geometry::orthonormalize(basis);
  for (int f = 0; f < kFingers; ++f) placeFinger(f);
  placeThumbBall();
  placePalm();
  placeArm();
}

/// The first bone is turned sideways by t within its range and bent by a towards the palm:
///   F = cos a (cos t D + sin t S) - sin a N,  with S the model's D x N, turned like the others.
void CapsuleHand::placeFinger(int finger, const Vector3& bone_lengths) {
  const FingerShape<double>& shape = defaultFinger(finger);
  const Angles& angles = fingerAngles[finger];
  const auto [low, high] = spreadRange(finger, angles);
  // The spread is a fraction of the range, not an angle: a straight index finger (1) has the range
  // -0.3 to 0.3, so 0.75 gives t = 0.15.
  const double t = low + (high - low) * angles[kSpread];
  const double a = angles[kBaseJoint];

  // Crossed in the model's frame and turned afterwards: with a basis of the other handedness, the
  // cross product of the turned vectors would point to the opposite side.
  const Vector3 side = basis * shape.direction.cross(shape.normal);
  const Vector3 sideways = std::cos(t) * fingerDirection(finger) + std::sin(t) * side;
  const Vector3 normal = fingerNormal(finger);
  fingers[finger] =
      Capsoodle(fingerBase(finger), std::cos(a) * sideways - std::sin(a) * normal,
                std::sin(a) * sideways + std::cos(a) * normal, bone_lengths, angles[kMiddleJoint],
                angles[kEndJoint], Vector3::Constant(fingerRadius(finger)));
}

CapsuleHand::Vector3 CapsuleHand::scaledBoneLengths(int finger) const {
  constexpr double kLeastDivisor = 0.001;
  Vector3 lengths(boneLength(finger, 0), boneLength(finger, 1), boneLength(finger, 2));
  if (finger == 0) return lengths;
  // These scales divide: a bone of 40 becomes 32 with a finger's scale of 1.25, and 40 again with
  // a bone's scale of 0.8. A list of another size has no effect, and the least divisor keeps a
  // scale of 0 from giving infinite bones.
  if (fingerLengthScales.size() == 4) lengths /= std::max(fingerLengthScales[finger - 1], kLeastDivisor);
  if (boneLengthScales.size() == 1)
    lengths = lengths.cwiseQuotient(boneLengthScales[0].cwiseMax(kLeastDivisor));
  return lengths;
}

void CapsuleHand::placeThumbBall() {
  const double s = scale * radiusFactor;
  const Capsule& bone = fingers[0].bones[0];
  const Vector3 joint = bone.end();
  const Vector3 thenar_end = toWorld({10.6378153413, 0, 48.5703714703});
  thenar = BiCapsule(joint, thenar_end - joint, fingerRadius(0), s * 20);

  // Starts 15% of the bone's length before its end, so the web follows the thumb while its other
  // end stays fixed to the palm.
  const Vector3 web_start = joint - 0.15 * bone.axis;
  const Vector3 web_end = toWorld({26.9392676249, 0, 6.68547379291});
  thumbWeb = Capsule(web_start, web_end - web_start, s * 10);
}

void CapsuleHand::placePalm() {
  const double s = scale * radiusFactor;
  // The scale stands in the two axes, which leaves the five corners in the model's units.
  palm = {position,
          scale * basis.col(0),
          scale * basis.col(2),
          {{{-4.24312627907, -11.7261911637},
            {-33.8200772381, 0.16205718274},
            {-20.8064504633, 59.7741827796},
            {17.7441422847, 53.7069100167},
            {19.9620595322, -8.25469779885}}},
          s * 14};

  palmPlate.radius = s * 14;
  palmPlate.center = toWorld({-4.36385750984, 6.5, 31.0111342526});
  palmPlate.setAxes(scale * (basis * Vector3(18.0007987134, 0, -0.31455631997)),
                    scale * (basis * Vector3(-0.455431439337, -6.5, -25.9922600441)));

  const Vector3 edge_start = toWorld({-21.7602468668, -6.0, 54.8657320766});
  const Vector3 edge_end = toWorld({-32.3369904367, 0, 16.1736838566});
  pinkyEdge = Capsule(edge_start, edge_end - edge_start, s * 13);
}

void CapsuleHand::placeArm() {
  const Vector3 along = armDirection(armAngles);
  // This is the x axis without its part along the arm. Its length before normalizing is
  // cos(armAngles[1]), at least 0.54 within the limits of clampArmAngles.
  const Vector3 across = along.cross(Vector3::UnitX()).cross(along).normalized();
  forearm.radius = scale * 20.5 * radiusFactor;
  forearm.setAxes(9 * scale * (basis * across), forearmLength() / 2 * (basis * along));
  // The forearm ends behind the wrist point, half way between the hand's direction and its own.
  const Vector3 behind = (along - Vector3::UnitZ()).normalized();
  // With zero angles and a scale of 1 the centre lies 20 + 125 = 145 behind the wrist point: the
  // gap and half the forearm.
  forearm.center = wristPoint() - 20 * scale * (basis * behind) - forearm.halfAxisB;

  const double bend = armAngles[2], roll = armAngles[3];
  const Vector3 x = forearm.halfAxisA.normalized();
  const Vector3 back = -forearm.halfAxisB.normalized();
  const Vector3 rolled = std::sin(roll) * back.cross(x) + std::cos(roll) * x;
  // Without a bend the upper arm goes straight on from the forearm. A bend of 90 degrees with no
  // roll points it along x; the roll turns that direction about the forearm.
  upperArm =
      Capsule(elbow(), upperArmLength() * (std::sin(bend) * rolled + std::cos(bend) * back), scale * 39);
}

const RadialSolid& CapsuleHand::solid(int i) const {
  switch (i) {
    case 5:
      return palm;
    case 6:
      return thumbWeb;
    case 7:
      return pinkyEdge;
    case 8:
      return palmPlate;
    default:
      if (i >= 0 && i < kFingers) return fingers[i];
      // Stands for any index not named above, even a negative one.
      return thenar;
  }
}

double CapsuleHand::boneLength(int finger, int bone) const {
  const double length = scale * defaultFinger(finger).boneLengths[bone];
  // The divisor spares the thumb's first bone: at a scale of 1.5 and a divisor of 1.2, a length of
  // 40 gives 60 there and 50 for other bones.
  return finger == 0 && bone == 0 ? length : length / lengthDivisor;
}

CapsuleHand::Vector3 CapsuleHand::carpalPoint(int finger) const {
  // Goes back along the finger's direction in the palm, not along its first bone, which may be
  // bent.
  return fingers[finger].bones[0].start - metacarpalLength(finger) * fingerDirection(finger);
}

std::pair<double, double> CapsuleHand::spreadRange(int finger, const Angles& angles) {
  const double base = angles[kBaseJoint];
  // The curve peaks at about 0.22, for a base angle of 0.36, so the lower end stays below 0.5.
  if (finger == 0) return {std::max(-0.5, 0.870426 * base + 0.062685 - 1.20647 * base * base), 0.5};

  const bool middle_or_ring = finger == 2 || finger == 3;
  const double flexion = middle_or_ring ? base + angles[kMiddleJoint] : base;
  const double room = std::clamp(1 - 0.4 * flexion, 0.2, 1.0);  // a bent finger hardly moves sideways
  // For the little finger (4) with a flexion of 1 the room is 0.6 and the range -0.3 to 0.18. From
  // a flexion of 2 on, a fifth of the range is left.
  return {(finger == 4 ? -0.5 : -0.3) * room, 0.3 * room};
}

CapsuleHand::Angles CapsuleHand::lowerLimits(int finger) const {
  Angles limits = defaultFinger(finger).lowerLimits;
  // Depends on how the finger is bent now, so the limit has to be asked for again after its angles
  // change.
  limits[kSpread] = spreadRange(finger, fingerAngles[finger]).first;
  return limits;
}

CapsuleHand::Angles CapsuleHand::upperLimits(int finger) const {
  Angles limits = defaultFinger(finger).upperLimits;
  limits[kSpread] = spreadRange(finger, fingerAngles[finger]).second;
  return limits;
}

CapsuleHand::Angles CapsuleHand::clampFingerAngles(int finger, const Angles& angles) {
  const FingerShape<double>& shape = defaultFinger(finger);
  // Takes the table's limits for the spread as well, so the result doesn't depend on the hand's
  // present pose.
  return angles.cwiseMax(shape.lowerLimits).cwiseMin(shape.upperLimits);
}

CapsuleHand::Angles CapsuleHand::constrainEndJoint(int finger, Angles angles) {
  const double lowest = defaultFinger(finger).lowerLimits[kEndJoint];
  // Above its lowest angle the end joint may bend no further than the middle one: 0.9 with a
  // middle joint at 0.6 becomes 0.6.
  if (angles[kEndJoint] <= lowest)
    angles[kEndJoint] = lowest;
  else
    angles[kEndJoint] = std::min(angles[kEndJoint], angles[kMiddleJoint]);
  return angles;
}

CapsuleHand::Vector3 CapsuleHand::wristPoint() const { return toWorld({-7.05809944059, 4.0, 50.0}); }

double CapsuleHand::forearmLength() const { return scale * 250; }

double CapsuleHand::upperArmLength() const { return scale * 260; }

CapsuleHand::Angles CapsuleHand::clampArmAngles(const Angles& angles) {
  return angles.cwiseMax(Angles(-1.7, -0.9, -2.36, -2.36)).cwiseMin(Angles(1.7, 1.0, 2.36, 2.36));
}

/// The inverse of `armDirection`.
void CapsuleHand::setArmDirection(const Vector3& direction) {
  const Vector3 d = basis.transpose() * direction.normalized();
  const double forward = 0 - d.z();  // not -0, which would send an arm without a direction backwards
  // A direction of (0, -1, 0) in the hand's frame gives atan2(1, 0) = 1.57, within the limit of
  // 1.7. The bend and roll of the upper arm keep their values but are clamped, too.
  armAngles[0] = std::atan2(-d.y(), forward);
  armAngles[1] = std::atan2(d.x(), std::hypot(d.y(), forward));
  armAngles = clampArmAngles(armAngles);
}

HandJoints CapsuleHand::getJointPositions() const {
  HandJoints joints;
  const auto set = [&](int joint, const Vector3& p) { joints.points.col(joint) = p.cast<float>(); };
  for (int f = 0; f < kFingers; ++f) {
    if (f > 0) set(HandJoints::carpalPoint(f), carpalPoint(f));
    for (int b = 0; b < 3; ++b) set(HandJoints::base(f) + b, fingers[f].bones[b].start);
    set(HandJoints::tip(f), fingers[f].bones[2].end());
  }
  // Two pairs on either side of the forearm. halfAxisB points to the hand and is 125 long at a
  // scale of 1, so the pairs lie 18.75 and 37.5 behind the wrist point.
  for (int i = 0; i < 4; ++i)
    set(HandJoints::armPoint(i),
        wristPoint() - (i < 2 ? 0.15 : 0.3) * forearm.halfAxisB + (i % 2 == 0 ? 1 : -1) * forearm.halfAxisA);
  return joints;
}

/// The parameters stand in an archive; the solids are placed again after reading.
template <>
const vesk::descriptor& vesk::get_descriptor<CapsuleHand>() {
  static const descriptor fields{field(&CapsuleHand::position),     field(&CapsuleHand::basis),
                                 field(&CapsuleHand::scale),        field(&CapsuleHand::lengthDivisor),
                                 field(&CapsuleHand::radiusFactor), field(&CapsuleHand::fingerAngles),
                                 field(&CapsuleHand::armAngles),    hook<&CapsuleHand::update>()};
  return fields;
}

static const vesk::descriptor_entry kEntry(typeid(CapsuleHand), &vesk::get_descriptor<CapsuleHand>);
