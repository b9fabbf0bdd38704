#pragma once

#include "Calibration/LegacyCamera.h"

/// What work on calibrations needs beyond the maps of a `LegacyCamera`: their approximations near a point,
/// four points at a time, and points of the device frame. The service itself calls none of it.
namespace vesk {

/// out ~ A q + b
struct AffineMap {
  Eigen::Matrix2f A;
  Point2 b;
};

/// out ~ (q Hx q, q Hy q) + A q + b
struct QuadraticMap {
  Eigen::Matrix2f Hx;
  Eigen::Matrix2f Hy;
  Eigen::Matrix2f A;
  Point2 b;
};

/// The maps near a point, exact at the point itself. Their slopes leave out how the perspective changes, and
/// on the way to P also the tangential distortion.
AffineMap LinearizePR(const LegacyCamera& camera, const Point2& p);
AffineMap LinearizePS(const LegacyCamera& camera, const Point2& p);
AffineMap LinearizeRP(const LegacyCamera& camera, const Point2& r);
AffineMap LinearizeSP(const LegacyCamera& camera, const Point2& s);
QuadraticMap QuadraticSP(const LegacyCamera& camera, const Point2& s);

/// Four points, one in each row.
using Points4 = Eigen::Matrix<float, 4, 2>;

Points4 MapPS4(const LegacyCamera& camera, const Points4& p);
Points4 MapPR4(const LegacyCamera& camera, const Points4& p);
Points4 MapRP4(const LegacyCamera& camera, const Points4& r);
Points4 MapSP4(const LegacyCamera& camera, const Points4& s);

/// The squared length of a point on its way from P to S, before it is rectified.
float DistortedRadiusSquaredPS(const LegacyCamera& camera, const Point2& p);
Eigen::Vector4f DistortedRadiusSquaredPS4(const LegacyCamera& camera, const Points4& p);

/// Four points of the legacy device frame, one in each row, on the camera's planes: rectilinear and
/// stereographic.
Points4 ProjectToPlane4(const LegacyCamera& camera, const Eigen::Matrix<float, 4, 3>& points);
Points4 StereographicOfPoint4(const LegacyCamera& camera, const Eigen::Matrix<float, 4, 3>& points);

/// The direction on the rectilinear plane in which a ray misses a point of the device frame; zero when it
/// doesn't.
Point2 RayError(const LegacyCamera& camera, const Eigen::Vector3d& ray, const Eigen::Vector3d& point);

}  // namespace vesk
