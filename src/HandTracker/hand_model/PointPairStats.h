#pragma once

#include <Eigen/Core>

/// Finds the rotation, the scale and the translation that take one set of points closest to another.
///
/// Add the pairs, call `fit`, read the results.
struct PointPairStats {
  void add(const Eigen::Vector3d& a, const Eigen::Vector3d& b, double weight = 1);

  /// Without any weight the results are those of no motion. Pairs that aren't finite leave the results as
  /// they were.
  void fit();

  Eigen::Matrix3d crossSum = Eigen::Matrix3d::Zero();  ///< of w a b'
  Eigen::Vector3d sumA = Eigen::Vector3d::Zero();
  Eigen::Vector3d sumB = Eigen::Vector3d::Zero();
  double squaredSumA = 0;  ///< of w a a
  double weight = 0;

  Eigen::Matrix3d rotation = Eigen::Matrix3d::Identity();
  Eigen::Vector3d translation = Eigen::Vector3d::Zero();        ///< b = rotation a + translation
  Eigen::Vector3d scaledTranslation = Eigen::Vector3d::Zero();  ///< b = scale rotation a + scaledTranslation
  double scale = 1;
};
