#pragma once

#include <Eigen/Core>

class CapsuleHand;
class Capsoodle;

/// The 28 joints of one hand in millimetres, in the order in which the networks give them.
///
/// Points 0 to 3 are the thumb: base, two joints and tip. Each other finger f has its carpal point at 5f - 1
/// and then base, two joints and tip. Points 24 to 27 lie on the edges of the forearm, the first two near the
/// wrist.
struct HandJoints {
  static constexpr int kCount = 28;

  static constexpr int carpalPoint(int finger) { return 5 * finger - 1; }  ///< of fingers 1 to 4
  static constexpr int base(int finger) { return 5 * finger; }
  static constexpr int tip(int finger) { return 5 * finger + 3; }
  static constexpr int armPoint(int i) { return 24 + i; }

  Eigen::Vector3d operator[](int joint) const { return points.col(joint).cast<double>(); }

  Eigen::Matrix<float, 3, kCount> points = Eigen::Matrix<float, 3, kCount>::Zero();

  /// Gives the hand the placement and the angles that match the joints best. `scale` is the size of the hand
  /// (1 for a width of 84.25 mm); its finger bones are shortened by `length_divisor`.
  ///
  /// Returns false, and leaves the hand as it was, when a number isn't finite or a size isn't positive.
  bool fitCapsuleHand(CapsuleHand& hand, bool is_left, double scale, double length_divisor) const;

  /// Fits the hand, then lays its finger bones along the joints themselves. The next `CapsuleHand::update`
  /// would replace them by the model's. With `keep_shape` only the arm is fitted.
  bool updateCapsuleHand(CapsuleHand& hand, bool is_left, double scale, bool keep_shape) const;
};

/// The angles of a finger whose joints stand here: the ends of its first two bones, and its tip. The finger's
/// base is the hand's own.
Eigen::Vector4d fingerAnglesFromJoints(const CapsuleHand& hand, int finger, const Eigen::Vector3d& end_1,
                                       const Eigen::Vector3d& end_2, const Eigen::Vector3d& tip);
Eigen::Vector4d fingerAnglesFromSolid(const CapsuleHand& hand, int finger, const Capsoodle& solid);
