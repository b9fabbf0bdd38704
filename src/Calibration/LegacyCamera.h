#pragma once

#include <Eigen/Core>
#include <array>
#include <iosfwd>

#include "Calibration/Calibration.h"

namespace vesk {

/// The radial distortion F(rho) = (1 + a1 rho + a2 rho^2 + a3 rho^3) / (1 + b1 rho + b2 rho^2 + b3 rho^3) of
/// a squared radius rho, as (a1, a2, a3, b1, b2, b3).
using RadialSet = std::array<float, 6>;

/// Between the planes R and S. Points of S a quarter turn or more off the axis have no place in R; they map
/// far out.
Point2 RectilinearToStereographic(const Point2& r);
Point2 StereographicToRectilinear(const Point2& s);

/// Evenly spaced points: column j, row i stands for origin + (j, i) step.
struct Grid {
  Point2 origin;
  Point2 step;
};

/// The centres of columns x rows cells that fill the rectangle between two corners. With `wholeRange` the
/// step is the whole extent, so that one step leads from edge to edge.
Grid GridSpec(const Point2& corner, const Point2& opposite, float columns, float rows, bool wholeRange);

/// How `LegacyCamera::MapGrid` maps and what it writes for each point.
enum GridFlags : unsigned {
  kWriteX = 0,
  kWriteY = 1,
  kWriteXY = 2,
  kWriteYX = 3,
  kFromPixels = 0,
  kToPixels = 4,
};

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
  float f = 0;                                         ///< focal length of P
  Point2 offset = Point2::Zero();                      ///< principal point of P
  std::array<float, 2> tangential{};                   ///< p1, p2
  RadialSet radial{};                                  ///< P to R
  float extrinsicF = 0;                                ///< focal length of the rectified camera
  float x0 = 0;                                        ///< principal point of the rectified camera
  float y0 = 0;                                        ///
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
  /// Derives the other three radial sets from `radial`. Takes milliseconds.
  void FitInverseSets();

  Point2 MapPS(const Point2& p) const;
  Point2 MapPR(const Point2& p) const;
  Point2 MapRP(const Point2& r) const;
  Point2 MapSP(const Point2& s) const;

  /// Maps every point of `input`, row by row, and writes it in steps from the origin of `output`. `flags` is
  /// one direction and one layout of `GridFlags`; with `space` set, the side that isn't P consists of
  /// directions: stereographic when written, (x, 1, y) in the legacy device frame when read.
  void MapGrid(unsigned flags, float* buffer, const Grid& input, int columns, int rows, bool space,
               const Grid& output) const;
};

/// Compares what the calibration gave and what is derived from it, but neither `position` nor the limits. A
/// camera with a NaN differs from itself.
bool operator==(const LegacyCamera& a, const LegacyCamera& b);

/// Ten lines for people to read.
std::ostream& operator<<(std::ostream& stream, const LegacyCamera& camera);

/// Keeps a map below the first pole of a set: the largest squared radius at which to evaluate it.
float RadialLimit(const RadialSet& set);

/// What a fitted set maps, given the one from P to R.
enum class RadialFit { RP, SP, PS };
RadialSet FitRadialSet(const RadialSet& source, RadialFit target);

}  // namespace vesk
