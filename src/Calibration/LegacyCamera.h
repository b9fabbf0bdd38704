#pragma once

#include <Eigen/Core>
#include <array>
#include <iosfwd>

#include "Calibration/Calibration.h"
#include "Calibration/RadialSet.h"

namespace vesk {

/// One camera of the legacy model: maps points between three planes.
///
/// - P, the pixels of the calibrated camera;
/// - R, rectified and rectilinear: a ray at angle theta from the axis lies at distance tan(theta);
/// - S, rectified and stereographic: the same ray lies at distance 2 tan(theta / 2).
///
/// Fill in what the calibration gives, then call `Prepare` and `FitInverseSets`. From then on it is only
/// read, from any thread. The maps take single precision and allocate nothing.
struct LegacyCamera {
  // Given by the calibration.
  float f = 0;                        ///< focal length of P
  Point2 offset = Point2::Zero();     ///< principal point of P
  std::array<float, 2> tangential{};  ///< p1, p2
  RadialSet radial{};                 ///< P to R; all zero when P itself is stereographic, as images are that
                                      ///< the service has undistorted
  float extrinsicF = 0;               ///< focal length of the rectified camera
  float x0 = 0;                       ///< principal point of the rectified camera, with y0
  float y0 = 0;
  std::array<float, 3> rotation{};                     ///< rectifies the camera; last angle first
  Eigen::Vector3f position = Eigen::Vector3f::Zero();  ///< in the legacy device frame

  // Fitted to `radial`.
  RadialSet radialPS{};
  RadialSet radialRP{};
  RadialSet radialSP{};
  float limitPS = 0;  ///< the largest squared radius at which the set is evaluated
  float limitRP = 0;
  float limitSP = 0;

  // Prepared.
  float limitPR = 0;
  float invF = 0;
  Eigen::Matrix3f M = Eigen::Matrix3f::Zero();   ///< turns undistorted points of P into R
  Eigen::Matrix3f N = Eigen::Matrix3f::Zero();   ///< the inverse of M
  Eigen::Matrix3f Ms = Eigen::Matrix3f::Zero();  ///< M for points of S
  Eigen::Matrix3f Ns = Eigen::Matrix3f::Zero();  ///< N for points of S

  /// `shift` moves the principal point of the rectified camera along the baseline.
  void Prepare(double shift);
  /// Derives the other three radial sets from `radial`: three searches for a minimum.
  void FitInverseSets();

  Point2 MapPS(const Point2& p) const;
  Point2 MapPR(const Point2& p) const;
  Point2 MapRP(const Point2& r) const;
  Point2 MapSP(const Point2& s) const;
};

/// Compares what the calibration gave and what is derived from it, but neither `position` nor the limits. A
/// camera with a NaN differs from itself.
bool operator==(const LegacyCamera& a, const LegacyCamera& b);

/// Ten lines for people to read.
std::ostream& operator<<(std::ostream& stream, const LegacyCamera& camera);

}  // namespace vesk
