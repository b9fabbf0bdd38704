/*
 * Works on whole hands from outside the class: packs their parameters into vectors, moves, blends
 * and averages them, and tests their solids against points, rays and each other. Functions that
 * set parameters either place the solids themselves or leave that to the caller, as
 * `setPlacementBlock` does. The tests read mostly solids, so the hands must have been placed
 * before. Distances are taken to a solid's core and compared with its radius, often widened by a
 * factor.
 */
#include "HandTracker/hand_model/HandOperations.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>

#include "geometry/Rotations.h"

using Eigen::Matrix3d;
using Eigen::Vector3d;

namespace {

// One past the solids of the hand. Loops that run up to and including it cover the hand and the
// forearm, but not the upper arm.
constexpr int kForearmIndex = CapsuleHand::kSolids;

const RadialSolid& solidOrForearm(const CapsuleHand& hand, int i) {
  return i == kForearmIndex ? hand.forearm : hand.solid(i);
}

bool isWithin(const RadialSolid& solid, const Vector3d& point, double distance) {
  // Comparing squares saves a root but loses the sign, so the distance must not be negative.
  return solid.squaredDistanceToCore(point) < distance * distance;
}

void setAnglesAndPlace(CapsuleHand& hand, int finger, double middle, double base, double spread) {
  // The end joint follows the other two: middle 1 and base 0.5 give 0.8 - 0.13 = 0.67.
  hand.fingerAngles[finger] = {middle, base, spread, (0.8 - 0.26 * base) * middle};
  hand.placeFinger(finger);
}

}  // namespace

Eigen::Matrix<float, 3, 7> tipsAndCenters(const CapsuleHand& hand) {
  Eigen::Matrix<float, 3, 7> points;
  for (int f = 0; f < CapsuleHand::kFingers; ++f)
    points.col(f) = hand.fingers[f].bones[2].end().cast<float>();
  points.col(5) = hand.position.cast<float>();
  points.col(6) = hand.forearm.center.cast<float>();
  return points;
}

Eigen::Matrix3f armPoints(const CapsuleHand& hand) {
  Matrix3d points;
  points << hand.wrist(), hand.forearm.center, hand.elbow();
  return points.cast<float>();
}

Eigen::Matrix<float, 3, 4> palmAndArmPoints(const CapsuleHand& hand) {
  Eigen::Matrix<double, 3, 4> points;
  points << hand.position, hand.wristPoint(), hand.elbow(), hand.wrist();
  return points.cast<float>();
}

PlacementBlock placementBlock(const CapsuleHand& hand) {
  PlacementBlock block;
  // The order is a contract with `setPlacementBlock`: scale at 0, radius factor at 1, position
  // from 2, basis from 5 column by column, arm angles from 14, length divisor at 18.
  block << hand.scale, hand.radiusFactor, hand.position, hand.basis.col(0), hand.basis.col(1),
      hand.basis.col(2), hand.armAngles, hand.lengthDivisor;
  return block;
}

void setPlacementBlock(CapsuleHand& hand, const PlacementBlock& block) {
  // Solids keep their old places until the caller runs `update`.
  hand.scale = block[0];
  hand.radiusFactor = block[1];
  hand.position = block.segment<3>(2);
  // `reshaped` fills column by column, which matches the order of packing.
  hand.basis = block.segment<9>(5).reshaped(3, 3);
  hand.armAngles = block.segment<4>(14);
  hand.lengthDivisor = block[18];
}

void setParameters(CapsuleHand& hand, const PlacementBlock& block,
                   const std::array<CapsuleHand::Angles, CapsuleHand::kFingers>& angles) {
  setPlacementBlock(hand, block);
  hand.fingerAngles = angles;
  hand.update();
}

Eigen::Matrix<double, 20, 1> fingerAngleVector(const CapsuleHand& hand) {
  Eigen::Matrix<double, 20, 1> angles;
  for (int f = 0; f < CapsuleHand::kFingers; ++f) angles.segment<4>(4 * f) = hand.fingerAngles[f];
  return angles;
}

void transformHand(CapsuleHand& hand, const Matrix3d& r, const Vector3d& t, unsigned parts) {
  // Position and basis move whatever `parts` says; the mask picks just the solids. One that is
  // left out no longer fits the parameters until it is placed again. Finger angles stay, since
  // they are relative to the basis.
  hand.position = r * hand.position + t;
  hand.basis = r * hand.basis;
  for (int i = 0; i < CapsuleHand::kSolids; ++i)
    if (parts & (i < CapsuleHand::kFingers ? kFingers : kPalm)) hand.solid(i).transform(r, t);
  if (parts & kForearm) hand.forearm.transform(r, t);
  if (parts & kUpperArm) hand.upperArm.transform(r, t);
}

void transformHandAbout(CapsuleHand& hand, const Matrix3d& r, const Vector3d& c, const Vector3d& t,
                        unsigned parts) {
  // Turning about c is r (p - c) + c + t, which is r p plus this constant. The point c itself
  // moves by t.
  transformHand(hand, r, c - r * c + t, parts);
}

CapsuleHand blendHands(const CapsuleHand& a, const CapsuleHand& b, double x, double y) {
  // Starting from a copy, the blend takes its id, times and per-finger length lists from a. Here x
  // moves placement and arm, y the fingers; 0 stands for a and 1 for b.
  CapsuleHand blend = a;
  // A weighted sum of two rotations is in general no rotation, so the basis is turned instead.
  blend.basis = vesk::geometry::rotateToward<double>(a.basis, b.basis, x);
  blend.position = (1 - x) * a.position + x * b.position;
  blend.scale = (1 - x) * a.scale + x * b.scale;
  blend.radiusFactor = (1 - x) * a.radiusFactor + x * b.radiusFactor;
  blend.lengthDivisor = (1 - x) * a.lengthDivisor + x * b.lengthDivisor;
  blend.armAngles = CapsuleHand::clampArmAngles((1 - x) * a.armAngles + x * b.armAngles);
  for (int f = 0; f < CapsuleHand::kFingers; ++f)
    blend.fingerAngles[f] =
        CapsuleHand::clampFingerAngles(f, (1 - y) * a.fingerAngles[f] + y * b.fingerAngles[f]);
  blend.update();
  return blend;
}

CapsuleHand averageHands(const std::vector<CapsuleHand>& hands) {
  // An empty list gives the default hand, and so does a mix of left and right ones further down. A
  // single hand comes back whole, with its id and times, which an average of several doesn't
  // carry.
  if (hands.empty()) return {};
  if (hands.size() == 1) return hands[0];

  // The mean orientation is the quaternion q with the greatest sum of (q q_i)^2: the main axis of the sum of
  // q_i q_i'. A mirrored basis is a rotation once it is negated.
  const bool is_left = hands[0].isRightHandedBasis();
  const double sign = is_left ? 1 : -1;
  const double share = 1.0 / hands.size();
  Eigen::Matrix4d orientations = Eigen::Matrix4d::Zero();
  PlacementBlock placement = PlacementBlock::Zero();
  Eigen::Matrix<double, 20, 1> angles = Eigen::Matrix<double, 20, 1>::Zero();
  for (const CapsuleHand& hand : hands) {
    if (hand.isRightHandedBasis() != is_left) return {};
    const Eigen::Vector4d q = Eigen::Quaterniond(Matrix3d(sign * hand.basis)).coeffs();
    // q and -q are the same rotation and give the same product, so their signs need no matching.
    orientations += q * q.transpose();
    placement += share * placementBlock(hand);
    angles += share * fingerAngleVector(hand);
  }
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix4d> axes(orientations);
  // The solver sorts eigenvalues in increasing order, so the last column belongs to the greatest.
  const Eigen::Vector4d mean = axes.eigenvectors().col(3);  // of the greatest eigenvalue

  CapsuleHand average;
  setPlacementBlock(average, placement);
  // Replaces the basis averaged entry by entry, whose axes need not be at right angles. The sign
  // restores the mirroring of right hands.
  average.basis = sign * vesk::geometry::quaternionToMatrix<double>(mean);
  average.armAngles = CapsuleHand::clampArmAngles(average.armAngles);
  for (int f = 0; f < CapsuleHand::kFingers; ++f)
    average.fingerAngles[f] = CapsuleHand::clampFingerAngles(f, angles.segment<4>(4 * f));
  average.update();
  return average;
}

double distanceBetweenHands(const CapsuleHand& a, const CapsuleHand& b, bool with_arm) {
  // The result is the root mean square over 27 pairs of points: 20 on the fingers, the palm's
  // centre, the wrist point and 5 palm corners. The arm adds one more.
  double sum = 0;
  int count = 0;
  const auto add = [&](const Vector3d& p, const Vector3d& q) {
    sum += (p - q).squaredNorm();
    ++count;
  };
  for (int f = 0; f < CapsuleHand::kFingers; ++f) {
    for (int i = 0; i < 3; ++i) add(a.fingers[f].bones[i].start, b.fingers[f].bones[i].start);
    add(a.fingers[f].bones[2].end(), b.fingers[f].bones[2].end());
  }
  add(a.position, b.position);
  add(a.wristPoint(), b.wristPoint());
  for (int i = 0; i < 5; ++i) add(a.palm.vertex(i), b.palm.vertex(i));

  if (with_arm) {
    // A finger's length behind the wrist.
    const auto on_arm = [](const CapsuleHand& hand) -> Vector3d {
      double length = 0;
      for (const Capsule& bone : hand.fingers[1].bones) length += bone.length();
      // The half axis points from elbow to wrist, so subtracting goes up the arm.
      return hand.wrist() - length * hand.forearm.halfAxisB.normalized();
    };
    add(on_arm(a), on_arm(b));
  }
  return std::sqrt(sum / count);
}

bool isInsideHand(const CapsuleHand& hand, const Vector3d& point, double factor) {
  for (int i = 0; i <= kForearmIndex; ++i) {
    const RadialSolid& solid = solidOrForearm(hand, i);
    // A factor of 1 tests against the solid's own radius, 2 against twice that.
    if (isWithin(solid, point, factor * solid.radius)) return true;
  }
  return false;
}

bool handsIntersect(const CapsuleHand& hand, const CapsuleHand& other, double factor) {
  // Points of `hand` are tried against the solids of `other`, so swapping the two can change the
  // answer. The factor widens only the solids of `other`.
  const auto hits = [&](const Vector3d& p) { return isInsideHand(other, p, factor); };
  for (const Capsoodle& finger : hand.fingers) {
    for (const Capsule& bone : finger.bones)
      if (hits(bone.start)) return true;
    if (hits(finger.bones[2].end())) return true;
  }
  if (hits(hand.position)) return true;
  for (int i = 0; i < 5; ++i)
    if (hits(hand.palm.vertex(i))) return true;

  const RoundedRectangle& arm = hand.forearm;
  // Steps of 0.25 are exact in binary, so the loop does reach 1: nine places from elbow to wrist,
  // on both long edges.
  for (double along = -1; along <= 1; along += 0.25)
    for (int edge : {-1, 1})
      if (hits(arm.center + along * arm.halfAxisB + edge * arm.halfAxisA)) return true;
  return false;
}

bool fingersIntersect(const CapsuleHand& hand) {
  // Each pair of fingers is tested once, with three points on every bone of the later one against
  // the whole earlier one.
  for (int f = 1; f < CapsuleHand::kFingers; ++f)
    for (const Capsule& bone : hand.fingers[f].bones)
      for (const Vector3d& point : {bone.start, bone.center(), bone.end()})
        for (int earlier = 0; earlier < f; ++earlier) {
          const Capsoodle& finger = hand.fingers[earlier];
          // Adding both radii makes this a test of surfaces, although just points on the axis are
          // sampled.
          if (isWithin(finger, point, finger.radius + bone.radius)) return true;
        }
  return false;
}

bool armTouchesCamera(const CapsuleHand& hand, double baseline, double factor) {
  for (int side : {1, -1}) {
    // The cameras sit on the world's x axis, evenly about the origin: a baseline of 64 puts them
    // at 32 and -32.
    const Vector3d camera(side * baseline / 2, 0, 0);
    if (isWithin(hand.forearm, camera, factor * hand.forearm.radius) ||
        isWithin(hand.upperArm, camera, factor * hand.upperArm.radius))
      return true;
  }
  return false;
}

bool armTouchesHand(const CapsuleHand& hand, const CapsuleHand& other, bool only_aligned) {
  // The other hand's fingers point along its -z axis. A cosine of 0.7 lets the forearm deviate
  // from that by about 45 degrees.
  if (only_aligned && hand.forearm.halfAxisB.normalized().dot(-other.basis.col(2)) <= 0.7) return false;

  const auto hits = [&](const Vector3d& p) {
    return isWithin(hand.forearm, p, 2 * hand.forearm.radius) ||
           isWithin(hand.upperArm, p, 2 * hand.upperArm.radius);
  };
  return hits(other.position) ||
         std::any_of(other.fingers.begin(), other.fingers.end(),
                     [&](const Capsoodle& finger) { return hits(finger.bones[0].start); });
}

bool rayHitsHand(const CapsuleHand& hand, const Vector3d& origin, const Vector3d& direction) {
  for (int i = 0; i <= kForearmIndex; ++i)
    if (solidOrForearm(hand, i).intersectsLine(origin, direction)) return true;
  return false;
}

int nearestSolidOnRay(const CapsuleHand& hand, const Vector3d& origin, const Vector3d& direction,
                      double& best_distance, const std::vector<int>& skip) {
  // The caller's `best_distance` is a limit on entry and the distance found on return. Passing the
  // same variable on for a second hand finds the nearest solid of both. Without a hit the result
  // is -1 and the distance stays.
  int nearest = -1;
  for (int i = 0; i <= kForearmIndex; ++i) {
    if (std::find(skip.begin(), skip.end(), i) != skip.end()) continue;
    const RadialSolid& solid = solidOrForearm(hand, i);
    const RadialSolid::LinePoints closest = solid.closestPoint(origin, direction);
    const double distance = (closest.line - origin).norm();
    // Distance runs to the line's closest point to the core, not to where it enters the surface.
    // Of equally distant solids the first wins.
    if ((closest.line - closest.core).norm() >= solid.radius || distance >= best_distance) continue;
    best_distance = distance;
    nearest = i;
  }
  return nearest;
}

double largestFingerCurl(const CapsuleHand& hand) {
  // Starting at 0 keeps fingers that are bent backwards from giving a negative result. Unlike
  // `curlSum`, this includes the thumb.
  double largest = 0;
  for (const CapsuleHand::Angles& angles : hand.fingerAngles)
    largest = std::max(largest, angles[kMiddleJoint] + angles[kBaseJoint] + angles[kEndJoint]);
  return largest;
}

void makeFist(CapsuleHand& hand, int finger) {
  // The limits are those of the built-in finger, so each hand closes to the same angles. The thumb
  // has fixed ones instead.
  const CapsuleHand::Angles& most = CapsuleHand::defaultFinger(finger).upperLimits;
  if (finger == 0)
    setAnglesAndPlace(hand, finger, 0.8, -0.1, 0.8);
  else
    setAnglesAndPlace(hand, finger, most[kMiddleJoint], most[kBaseJoint], 0.5);
}

void stretchFinger(CapsuleHand& hand, int finger) {
  if (finger == 0)
    setAnglesAndPlace(hand, finger, -0.1, 0, 0.1);
  else
    setAnglesAndPlace(hand, finger, 0, 0, 0.5);
}

/// Wide fingers are taken to be long ones: each width w predicts a length of 2.1457 w + 31.
void setLengthDivisorFromWidths(CapsuleHand& hand) {
  // Leaves out `radiusFactor` and places nothing; the new divisor shows after the next `update`.
  const double middle = 2 * hand.scale * CapsuleHand::defaultFinger(2).radius;
  const double ring = 2 * hand.scale * CapsuleHand::defaultFinger(3).radius;
  const auto predicted_length = [](double width) { return 2.1457 * width + 31; };
  constexpr double kMiddleWeight = 0.5;  // the ring finger weighs as much as it is wide
  // Predicted length grows more slowly than width because of the fixed 31, so larger hands get
  // larger divisors: the ring finger's term is 0.975 for a width of 16 and 1.077 for 20.
  hand.lengthDivisor = (middle / predicted_length(middle) * 4.29676 * kMiddleWeight +
                        ring / predicted_length(ring) * 3.98035 * ring) /
                       (kMiddleWeight + ring);
}
