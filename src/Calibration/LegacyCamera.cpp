/*
 * Maps points of one camera between raw pixels (P), rectified rays (R) and the stereographic plane
 * (S). `Prepare` derives the matrices and the limit for `radial`, and `FitInverseSets` derives the
 * other three radial sets with their limits. `MapPR` needs the first alone, the other maps need
 * both, and a change to the parameters calls for running them again.
 */
#include "Calibration/LegacyCamera.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <cstring>
#include <ostream>
#include <tuple>

#include "Calibration/LegacyMapSteps.h"

namespace vesk {
namespace {

/// The form of a rotation A that `TurnStereographic` takes. With r = 4 - |s|^2, the point s stands for the
/// direction (4 sx, 4 sy, r) of length 8 - r, and (X, Y, Z) = A (4 sx, 4 sy, r) lies at 2 (X, Y) / (8 - r +
/// Z).
Eigen::Matrix3f stereographicForm(const Eigen::Matrix3f& a) {
  Eigen::Matrix3f form;
  // The first two rows give the numerator and the last the denominator without its constant 8. For
  // the identity the form is diag(8, 8, 0), and 8 s / 8 returns s.
  form << 8 * a(0, 0), 8 * a(0, 1), 2 * a(0, 2),  //
      8 * a(1, 0), 8 * a(1, 1), 2 * a(1, 2),      //
      4 * a(2, 0), 4 * a(2, 1), a(2, 2) - 1;
  return form;
}

bool sameBytes(const Eigen::Matrix3f& a, const Eigen::Matrix3f& b) {
  // Bytes are stricter than values: 0 and -0 differ, while a NaN equals its own copy.
  return std::memcmp(a.data(), b.data(), sizeof(a)) == 0;
}

}  // namespace

/// M = C R turns rays into the rectified camera: R is the rectifying rotation, and C moves the principal
/// point (x0 + shift, y0) onto the axis.
void LegacyCamera::Prepare(double shift) {
  const auto [rot2, rot1, rot0] = rotation;
  // Half angles make a quaternion for small rotations: an angle of 0.02 gives a component of 0.01.
  // Normalizing makes it a true rotation.
  const Eigen::Quaterniond rectify(1, -rot2 / 2, rot1 / 2, -rot0 / 2);
  Eigen::Matrix3d centre = Eigen::Matrix3d::Identity();
  centre(0, 2) = (x0 + shift) / extrinsicF;
  centre(1, 2) = static_cast<double>(y0) / extrinsicF;
  const Eigen::Matrix3d turn = centre * rectify.normalized().toRotationMatrix();

  M = turn.cast<float>();
  // Inverted in double and narrowed afterwards, so that the rounding of `M` does not enter `N`.
  N = turn.inverse().cast<float>();
  Ms = stereographicForm(M);
  Ns = stereographicForm(N);
  invF = 1 / f;
  limitPR = RadialLimit(radial);
}

void LegacyCamera::FitInverseSets() {
  if (radial == RadialSet{}) {
    // Here the pixel plane itself counts as stereographic: P and S need no radial terms between
    // them, and R to P takes the R to S factor, 2 / (2 + 1) = 0.667 at rho = 3.
    radialPS = radialSP = {};
    radialRP = {0.4407F, 0.02229F, 6.825e-5F,
                0.6877F, 0.07742F, 0.001012F};  // R to S: 2 / (sqrt(1 + rho) + 1)
  } else {
    radialPS = FitRadialSet(radial, RadialFit::PS);
    radialRP = FitRadialSet(radial, RadialFit::RP);
    radialSP = FitRadialSet(radial, RadialFit::SP);
  }
  limitPS = RadialLimit(radialPS);
  limitRP = RadialLimit(radialRP);
  limitSP = RadialLimit(radialSP);
}

Point2 LegacyCamera::MapPS(const Point2& p) const {
  return TurnStereographic(Ms, Undistort(*this, radialPS, limitPS, Normalize(*this, p))).hnormalized();
}

Point2 LegacyCamera::MapPR(const Point2& p) const {
  return (M * Undistort(*this, radial, limitPR, Normalize(*this, p)).homogeneous()).hnormalized();
}

Point2 LegacyCamera::MapRP(const Point2& r) const {
  const Point2 u = (N * r.homogeneous()).hnormalized();
  const float m = RadialFactor(radialRP, LimitedRadius(u, limitRP));
  const Point2 a = m * u;
  // The tangential term is taken at `a`, after the radial factor, and subtracted once without
  // iterating.
  return f * (a - m * TangentialTerm(tangential, a, a.squaredNorm())) + offset;
}

Point2 LegacyCamera::MapSP(const Point2& s) const {
  // Unlike in `MapRP`, the tangential part goes first and the radial factor follows.
  const Point2 v = RemoveTangential(*this, TurnStereographic(Ns, s).hnormalized());
  return f * RadialFactor(radialSP, LimitedRadius(v, limitSP)) * v + offset;
}

bool operator==(const LegacyCamera& a, const LegacyCamera& b) {
  const auto values = [](const LegacyCamera& c) {
    return std::tie(c.f, c.offset, c.tangential, c.radial, c.extrinsicF, c.x0, c.y0, c.rotation, c.radialPS,
                    c.radialRP, c.radialSP, c.invF);
  };
  // `Ms` and the limits are left out because they are derived from values compared here.
  return values(a) == values(b) && sameBytes(a.M, b.M) && sameBytes(a.N, b.N) && sameBytes(a.Ns, b.Ns);
}

std::ostream& operator<<(std::ostream& stream, const LegacyCamera& camera) {
  const auto writeLine = [&stream](const char* label, auto... values) {
    // The bracket serves as the first separator, so 1 and 2 print as [1, 2].
    const char* separator = "[";
    stream << "    " << label;
    ((stream << separator << values, separator = ", "), ...);
    stream << "]\n";
  };
  const auto writeSet = [&](const char* label, const RadialSet& set) {
    writeLine(label, set[0], set[1], set[2], set[3], set[4], set[5]);
  };
  const auto [rot2, rot1, rot0] = camera.rotation;

  stream << "  Intrinsics:\n"
         << "    f           " << camera.f << '\n';
  writeLine("offset      ", camera.offset.x(), camera.offset.y());
  writeLine("tangential  ", camera.tangential[0], camera.tangential[1]);
  writeSet("radial P->R ", camera.radial);
  writeSet("radial P->S ", camera.radialPS);
  writeSet("radial R->P ", camera.radialRP);
  writeSet("radial S->P ", camera.radialSP);
  stream << "  Extrinsics:\n";
  writeLine("rotation    ", rot0, rot1, rot2);
  return stream;
}

}  // namespace vesk
