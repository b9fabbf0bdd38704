#include "HandTracker/hand_model/PointPairStats.h"

#include <Eigen/LU>
#include <Eigen/SVD>
#include <cmath>
#include <limits>

#include "log/Log.h"

using Eigen::Matrix3d;
using Eigen::Vector3d;

void PointPairStats::add(const Vector3d& a, const Vector3d& b, double w) {
  crossSum += w * a * b.transpose();
  sumA += w * a;
  sumB += w * b;
  squaredSumA += w * a.squaredNorm();
  weight += w;
}

/// With the covariance U S V' the best rotation is V D U'. D is the identity, but mirrors the weakest axis
/// where V U' would be a reflection.
void PointPairStats::fit() {
  if (weight <= 0) {
    rotation.setIdentity();
    translation.setZero();
    scaledTranslation.setZero();
    scale = 1;
    return;
  }

  const Matrix3d covariance = (crossSum - sumA / weight * sumB.transpose()) / weight;
  if (!covariance.allFinite()) {
    VESK_LOG_WARN(console, "DEBUG[121] MathUtil<FTYPE>::IsFinite(covariance) was false");
    return;
  }

  const Eigen::JacobiSVD<Matrix3d> svd(covariance, Eigen::ComputeFullU | Eigen::ComputeFullV);
  Vector3d d = Vector3d::Ones();
  if ((svd.matrixV() * svd.matrixU().transpose()).determinant() < 0) d.z() = -1;
  rotation = svd.matrixV() * d.asDiagonal() * svd.matrixU().transpose();

  const double variance = squaredSumA - sumA.squaredNorm() / weight;
  scale = std::abs(variance) > std::numeric_limits<double>::epsilon()
              ? svd.singularValues().dot(d) * weight / variance
              : 1;
  translation = (sumB - rotation * sumA) / weight;
  scaledTranslation = (sumB - scale * rotation * sumA) / weight;
}
