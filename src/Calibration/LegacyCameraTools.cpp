/*
 * Approximates the maps of a camera near a point by affine or quadratic functions, and maps points
 * four at a time. A linearisation repeats the steps of its map, multiplies their slopes by the
 * chain rule and leaves the constant term to `around`. The two ways out of P share
 * `undistortSlope`; both approximations from S to P rest on `StepsSP`. The camera must be prepared
 * and its sets fitted before that, because its matrices and limits are read here.
 */
#include "Calibration/LegacyCameraTools.h"

#include "Calibration/LegacyMapSteps.h"
#include "geometry/CameraRays.h"

namespace vesk {
namespace {

/// F(rho) with its derivatives F' = (N' - D' F) / D and F'' = (N'' - D'' F - 2 D' F') / D.
struct RadialSlopes {
  RadialSlopes(const RadialSet& set, float rho) : factor(RadialFactor(set, rho)) {
    const auto [a1, a2, a3, b1, b2, b3] = set;
    const float denominator = RadialDenominator(set, rho);
    const float denominatorSlope = b1 + rho * (2 * b2 + rho * 3 * b3);
    // `second` is computed from `first`, and both from `factor`, so this order has to stay. With
    // b1 = 1, the other coefficients 0 and rho = 1, the denominator is 2, F = 0.5, F' = -0.25 and
    // F'' = 0.25.
    first = (a1 + rho * (2 * a2 + rho * 3 * a3) - denominatorSlope * factor) / denominator;
    second = (2 * a2 + 6 * a3 * rho - (2 * b2 + 6 * b3 * rho) * factor - 2 * denominatorSlope * first) /
             denominator;
  }

  float factor;
  float first;
  float second;
};

// The constant term makes A point + b equal `image`, however rough the slope is.
AffineMap around(const Point2& point, const Point2& image, const Eigen::Matrix2f& slope) {
  return {slope, image - slope * point};
}

/// How undistorting a point of P changes with the point.
Eigen::Matrix2f undistortSlope(const LegacyCamera& camera, const RadialSet& set, float limit,
                               const Point2& n) {
  const RadialSlopes radial(set, LimitedRadius(n, limit));
  const auto [p1, p2] = camera.tangential;
  // The tangential term enters only through this multiple of the identity. The outer product below
  // comes from F, since rho = |n|^2 has the derivative 2 n.
  const float diagonal = radial.factor + 2 * p1 * n.y() + 2 * p2 * n.x();
  return camera.invF * (diagonal * Eigen::Matrix2f::Identity() + 2 * radial.first * n * n.transpose());
}

/// The steps of the map from S to P near a point s: u is s turned back to the camera, J its derivative.
struct StepsSP {
  StepsSP(const LegacyCamera& camera, const Point2& s) {
    const Eigen::Vector3f turned = TurnStereographic(camera.Ns, s);
    const Point2 u = turned.hnormalized();
    // The quotient rule for X / (Z + 8), with the third input 4 - |s|^2 held constant.
    J = (camera.Ns.topLeftCorner<2, 2>() - u * camera.Ns.bottomLeftCorner<1, 2>()) / turned.z();
    g = 2 * J.transpose() * u;
    v = RemoveTangential(camera, u);
    // Taken from u, not from v: F' is evaluated here because g is the derivative of |u|^2, whereas
    // the factor itself is evaluated at the radius of v.
    rho = LimitedRadius(u, camera.limitSP);
    const float factor = RadialFactor(camera.radialSP, LimitedRadius(v, camera.limitSP));
    slope = camera.f * (factor * J + RadialSlopes(camera.radialSP, rho).first * v * g.transpose());
  }

  Eigen::Matrix2f J;
  Point2 g;  ///< the derivative of |u|^2
  Point2 v;
  float rho;
  Eigen::Matrix2f slope;
};

// Rows may have two or three columns; `map` gets each as a column vector and returns two numbers.
template <typename Points, typename Map>
Points4 mapRows(const Points& points, const Map& map) {
  Points4 result;
  for (int i = 0; i < 4; ++i) result.row(i) = map(points.row(i).transpose().eval()).transpose();
  return result;
}

}  // namespace

AffineMap LinearizePR(const LegacyCamera& camera, const Point2& p) {
  const Point2 n = Normalize(camera, p);
  const Eigen::Vector3f turned = camera.M * Undistort(camera, camera.radial, camera.limitPR, n).homogeneous();
  const Eigen::Matrix2f slope = undistortSlope(camera, camera.radial, camera.limitPR, n);
  // The depth `turned.z()` counts as constant, so only the upper left block of M acts on the
  // slope.
  return around(p, turned.hnormalized(), camera.M.topLeftCorner<2, 2>() * slope / turned.z());
}

AffineMap LinearizePS(const LegacyCamera& camera, const Point2& p) {
  const Point2 n = Normalize(camera, p);
  const Eigen::Vector3f turned =
      TurnStereographic(camera.Ms, Undistort(camera, camera.radialPS, camera.limitPS, n));
  const Eigen::Matrix2f slope = undistortSlope(camera, camera.radialPS, camera.limitPS, n);
  return around(p, turned.hnormalized(), camera.Ms.topLeftCorner<2, 2>() * slope / turned.z());
}

AffineMap LinearizeRP(const LegacyCamera& camera, const Point2& r) {
  const Eigen::Vector3f turned = camera.N * r.homogeneous();
  const Point2 u = turned.hnormalized();
  const Eigen::Matrix2f J = camera.N.topLeftCorner<2, 2>() / turned.z();
  const RadialSlopes radial(camera.radialRP, LimitedRadius(u, camera.limitRP));
  // The product rule for F(|u|^2) u, in which 2 J^T u is the derivative of |u|^2.
  return around(r, camera.MapRP(r),
                camera.f * (radial.factor * J + radial.first * u * (2 * J.transpose() * u).transpose()));
}

AffineMap LinearizeSP(const LegacyCamera& camera, const Point2& s) {
  return around(s, camera.MapSP(s), StepsSP(camera, s).slope);
}

QuadraticMap QuadraticSP(const LegacyCamera& camera, const Point2& s) {
  const StepsSP steps(camera, s);
  const RadialSlopes radial(camera.radialSP, steps.rho);
  const Eigen::Matrix2f G = 2 * steps.J.transpose() * steps.J;
  const Eigen::Matrix2f gg = steps.g * steps.g.transpose();
  // Half the second derivative of output i, with J constant, so that it goes into q H q without
  // another factor. Adding `Jg` and its transpose keeps it symmetric, which the gradient 2 H s
  // below relies on.
  const auto curvature = [&](int i) -> Eigen::Matrix2f {
    const Eigen::Matrix2f Jg = steps.J.row(i).transpose() * steps.g.transpose();
    return camera.f / 2 *
           (radial.second * steps.v[i] * gg + radial.first * (steps.v[i] * G + Jg + Jg.transpose()));
  };

  QuadraticMap map{curvature(0), curvature(1), steps.slope, {}};
  const Point2 Hxs = map.Hx * s;
  const Point2 Hys = map.Hy * s;
  // Expands f(s) + A (q - s) + (q - s) H (q - s) into powers of q. `b` needs the slope at s, so it
  // must be computed before the rows of A change. In one dimension, f = q^2 at s = 2 has H = 1 and
  // slope 4: b = 4 - 8 + 4 = 0, and A becomes 4 - 4 = 0.
  map.b = camera.MapSP(s) - map.A * s + Point2(s.dot(Hxs), s.dot(Hys));
  map.A.row(0) -= 2 * Hxs.transpose();
  map.A.row(1) -= 2 * Hys.transpose();
  return map;
}

Points4 MapPS4(const LegacyCamera& camera, const Points4& p) {
  return mapRows(p, [&](const Point2& point) { return camera.MapPS(point); });
}

Points4 MapPR4(const LegacyCamera& camera, const Points4& p) {
  return mapRows(p, [&](const Point2& point) { return camera.MapPR(point); });
}

Points4 MapRP4(const LegacyCamera& camera, const Points4& r) {
  return mapRows(r, [&](const Point2& point) { return camera.MapRP(point); });
}

Points4 MapSP4(const LegacyCamera& camera, const Points4& s) {
  return mapRows(s, [&](const Point2& point) { return camera.MapSP(point); });
}

float DistortedRadiusSquaredPS(const LegacyCamera& camera, const Point2& p) {
  return Undistort(camera, camera.radialPS, camera.limitPS, Normalize(camera, p)).squaredNorm();
}

Eigen::Vector4f DistortedRadiusSquaredPS4(const LegacyCamera& camera, const Points4& p) {
  Eigen::Vector4f result;
  for (int i = 0; i < 4; ++i) result[i] = DistortedRadiusSquaredPS(camera, p.row(i).transpose());
  return result;
}

Points4 ProjectToPlane4(const LegacyCamera& camera, const Eigen::Matrix<float, 4, 3>& points) {
  return mapRows(points, [&](const Eigen::Vector3f& point) {
    // Only the position is taken off; the camera's rotation plays no part.
    return geometry::rayToRectilinear<float>(point - camera.position);
  });
}

Points4 StereographicOfPoint4(const LegacyCamera& camera, const Eigen::Matrix<float, 4, 3>& points) {
  return mapRows(points, [&](const Eigen::Vector3f& point) {
    return geometry::rayToStereographic((point - camera.position).cast<double>());
  });
}

Point2 RayError(const LegacyCamera& camera, const Eigen::Vector3d& ray, const Eigen::Vector3d& point) {
  const auto project = [](const Eigen::Vector3d& v) {
    return Eigen::Vector2d(-v.x() / v.y(), v.z() / v.y());
  };
  // `ray` is a direction, so the position is subtracted from the point alone. A ray (0, 1, 0) and
  // a point (1, 2, 0) from the camera give 0 - (-0.5) = 0.5 in x, hence (1, 0).
  const Eigen::Vector2d error = project(ray) - project(point - camera.position.cast<double>());
  return error.normalized().cast<float>();
}

}  // namespace vesk
