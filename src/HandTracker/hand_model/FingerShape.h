#pragma once

#include <Eigen/Core>

/// The flexions and the spread of a finger, in the order in which every list of angles holds them.
enum FingerAngle {
  kMiddleJoint,  ///< flexion between the first and the second bone
  kBaseJoint,    ///< flexion of the first bone, towards the palm
  kSpread,       ///< where the finger stands in its sideways range: 0 and 1 are the ends
  kEndJoint      ///< flexion between the second and the third bone
};

/// The build of one finger of the hand that the system knows by heart: a left one of 84.25 mm width.
///
/// x runs from the pinky towards the thumb, y out of the back of the hand, the fingers point along -z.
/// Lengths are in millimetres, angles in radians.
template <typename T>
struct FingerShape {
  Eigen::Vector3<T> base;       ///< the knuckle; the thumb's first joint
  Eigen::Vector3<T> direction;  ///< of the stretched finger
  Eigen::Vector3<T> normal;     ///< out of the back of the finger
  Eigen::Vector3<T> boneLengths;
  T radius;
  Eigen::Vector4<T> angles;  ///< of the hand at rest
  Eigen::Vector4<T> lowerLimits;
  Eigen::Vector4<T> upperLimits;
  T metacarpalLength;  ///< from the carpal point to the base; the thumb has none
};
