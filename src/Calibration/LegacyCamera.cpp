#include "Calibration/LegacyCamera.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <ostream>
#include <tuple>
#include <vector>

#include "Calibration/CubicRoots.h"
#include "Calibration/NelderMead.h"

namespace vesk {
namespace {

// The radial sets are floats in the maps and doubles in the fits.
template <typename Set, typename T>
T numerator(const Set& set, T rho) {
  return 1 + rho * (set[0] + rho * (set[1] + rho * set[2]));
}

template <typename Set, typename T>
T denominator(const Set& set, T rho) {
  return 1 + rho * (set[3] + rho * (set[4] + rho * set[5]));
}

template <typename Set, typename T>
T factor(const Set& set, T rho) {
  return numerator(set, rho) / denominator(set, rho);
}

/// T(x, y, q) = (2 p1 x y + p2 (q + 2 x^2), p1 (q + 2 y^2) + 2 p2 x y) with the squared radius q
Point2 tangentialTerm(const std::array<float, 2>& tangential, const Point2& point, float q) {
  const auto [p1, p2] = tangential;
  const float x = point.x();
  const float y = point.y();
  return {2 * p1 * x * y + p2 * (q + 2 * x * x), p1 * (q + 2 * y * y) + 2 * p2 * x * y};
}

/// Undoes the distortion of a point of P: n = (p - offset) / f, F(rho) n + T(n, rho). The squared radius is
/// limited, the coordinates are not. Here and below, std::min(rho, limit) keeps a NaN.
Point2 undistort(const LegacyCamera& camera, const RadialSet& set, float limit, const Point2& p) {
  const Point2 n = (p - camera.offset) * camera.invF;
  const float rho = std::min(n.squaredNorm(), limit);
  return factor(set, rho) * n + tangentialTerm(camera.tangential, n, rho);
}

/// Turns the stereographic image s of a direction with the stereographic form of a rotation.
Point2 rotateStereographic(const Eigen::Matrix3f& form, const Point2& s) {
  const Eigen::Vector3f rotated = form * Eigen::Vector3f(s.x(), s.y(), 4 - s.squaredNorm());
  return rotated.head<2>() / (rotated.z() + 8);
}

/// The form of a rotation A that `rotateStereographic` takes. The direction of s is (4 sx, 4 sy, 4 - |s|^2),
/// of length 4 + |s|^2; all is doubled so that the length becomes 8 - (4 - |s|^2).
Eigen::Matrix3f stereographicForm(const Eigen::Matrix3f& a) {
  Eigen::Matrix3f form;
  form << 8 * a(0, 0), 8 * a(0, 1), 2 * a(0, 2),  //
      8 * a(1, 0), 8 * a(1, 1), 2 * a(1, 2),      //
      4 * a(2, 0), 4 * a(2, 1), a(2, 2) - 1;
  return form;
}

bool sameBytes(const Eigen::Matrix3f& a, const Eigen::Matrix3f& b) {
  return std::memcmp(a.data(), b.data(), sizeof(a)) == 0;
}

/// Where a fitted set has to have the factor 1 / y.
struct Sample {
  double x;
  double y;
};

/// Samples the source along the field of view, up to where its radius stops growing.
std::vector<Sample> sampleFactor(const RadialSet& source, RadialFit target) {
  std::vector<Sample> samples;
  double previousX = 0;
  for (int i = 0; i < 32; ++i) {
    const double u = 0.02 * i - 0.99;
    const double rho = 1 / (u * u) - 1;
    double y = factor(source, rho);
    if (target != RadialFit::RP) y *= 2 / (std::sqrt(y * y * rho + 1) + 1);
    Sample sample{y * y * rho, y};
    if (target == RadialFit::PS) sample = {rho, 1 / y};

    if (previousX > sample.x || sample.y < 0 || sample.x > 50 || rho > 6) break;
    samples.push_back(sample);
    previousX = sample.x;
  }
  return samples;
}

/// The fit works on the differences between numerator and denominator: z = (a - b, b).
template <typename T>
std::array<T, 6> fromDifferences(const NelderMeadSimplex::Point& z) {
  const NelderMeadSimplex::Point set =
      (NelderMeadSimplex::Point() << z.head<3>() + z.tail<3>(), z.tail<3>()).finished();
  std::array<T, 6> result;
  std::copy(set.begin(), set.end(), result.begin());
  return result;
}

}  // namespace

Point2 RectilinearToStereographic(const Point2& r) { return 2 / (std::sqrt(r.squaredNorm() + 1) + 1) * r; }

Point2 StereographicToRectilinear(const Point2& s) { return 4 / std::max(4 - s.squaredNorm(), 0.01F) * s; }

/// M = C R turns rays into the rectified camera: R is the rectifying rotation, and C moves the principal
/// point (x0 + shift, y0) onto the axis.
void LegacyCamera::Prepare(double shift) {
  const auto [rot2, rot1, rot0] = rotation;
  const Eigen::Quaterniond rectify(1, -rot2 / 2, rot1 / 2, -rot0 / 2);
  Eigen::Matrix3d centre = Eigen::Matrix3d::Identity();
  centre(0, 2) = (x0 + shift) / extrinsicF;
  centre(1, 2) = static_cast<double>(y0) / extrinsicF;
  const Eigen::Matrix3d turn = centre * rectify.normalized().toRotationMatrix();

  M = turn.cast<float>();
  N = turn.inverse().cast<float>();
  Ms = stereographicForm(M);
  Ns = stereographicForm(N);
  invF = 1 / f;
  limitPR = RadialLimit(radial);
}

void LegacyCamera::FitInverseSets() {
  if (radial == RadialSet{}) {
    // Without distortion only the way from the rectilinear to the stereographic plane is left.
    radialPS = {0.4407F, 0.02229F, 6.825e-5F, 0.6877F, 0.07742F, 0.001012F};
    radialRP = radialSP = {};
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
  return rotateStereographic(Ms, undistort(*this, radialPS, limitPS, p));
}

Point2 LegacyCamera::MapPR(const Point2& p) const {
  return (M * undistort(*this, radial, limitPR, p).homogeneous()).hnormalized();
}

Point2 LegacyCamera::MapRP(const Point2& r) const {
  const Point2 u = (N * r.homogeneous()).hnormalized();
  const float m = factor(radialRP, std::min(u.squaredNorm(), limitRP));
  const Point2 a = m * u;
  return f * (a - m * tangentialTerm(tangential, a, a.squaredNorm())) + offset;
}

/// The radial factor is taken twice: once to find the tangential term, then at the point freed from it.
Point2 LegacyCamera::MapSP(const Point2& s) const {
  const auto radialFactor = [this](const Point2& point) {
    return factor(radialSP, std::min(point.squaredNorm(), limitSP));
  };
  const Point2 u = rotateStereographic(Ns, s);
  const Point2 a = radialFactor(u) * u;
  const Point2 v = u - tangentialTerm(tangential, a, a.squaredNorm());
  return f * radialFactor(v) * v + offset;
}

void LegacyCamera::MapGrid(unsigned flags, float* buffer, const Grid& input, int columns, int rows,
                           bool space, const Grid& output) const {
  const auto map = [&](const Point2& q) -> Point2 {
    // The x axis of the device frame runs against that of the planes.
    if (flags & kToPixels) return MapSP(RectilinearToStereographic(space ? Point2(-q.x(), q.y()) : q));
    return space ? MapPS(q) : StereographicToRectilinear(MapPS(q));
  };

  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      const Point2 point = map(input.origin + Point2(column, row).cwiseProduct(input.step));
      const Point2 out = (point - output.origin).cwiseQuotient(output.step);
      const unsigned layout = flags & 3;
      if (layout != kWriteY) *buffer++ = layout == kWriteYX ? out.y() : out.x();
      if (layout != kWriteX) *buffer++ = layout == kWriteYX ? out.x() : out.y();
    }
  }
}

Grid GridSpec(const Point2& corner, const Point2& opposite, float columns, float rows, bool wholeRange) {
  const Point2 extent = opposite - corner;
  const Point2 cell = extent.cwiseQuotient(Point2(columns, rows));
  return {corner + cell / 2, wholeRange ? extent : cell};
}

bool operator==(const LegacyCamera& a, const LegacyCamera& b) {
  const auto values = [](const LegacyCamera& c) {
    return std::tie(c.f, c.offset, c.tangential, c.radial, c.extrinsicF, c.x0, c.y0, c.rotation, c.radialPS,
                    c.radialRP, c.radialSP, c.invF);
  };
  return values(a) == values(b) && sameBytes(a.M, b.M) && sameBytes(a.N, b.N) && sameBytes(a.Ns, b.Ns);
}

std::ostream& operator<<(std::ostream& stream, const LegacyCamera& camera) {
  const auto writeLine = [&stream](const char* label, auto... values) {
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

float RadialLimit(const RadialSet& set) {
  std::array<double, 3> real;
  std::array<double, 3> imaginary;
  const int roots = FindPolynomialRoots({1, set[3], set[4], set[5]}, real, imaginary);

  float limit = std::numeric_limits<float>::max();
  for (int i = 0; i < roots; ++i)
    if (imaginary[i] == 0 && real[i] >= 0) limit = std::min(limit, static_cast<float>(real[i]) * 0.99F);
  return limit;
}

RadialSet FitRadialSet(const RadialSet& source, RadialFit target) {
  std::vector<Sample> samples = sampleFactor(source, target);
  if (samples.size() % 2 != 0) samples.pop_back();

  NelderMeadSimplex minimiser;
  minimiser.SetMaxIterations(2000);
  minimiser.SetTolerance(1e-17);
  minimiser.SetObjective([&samples](const NelderMeadSimplex::Point& z) {
    const auto set = fromDifferences<double>(z);
    double sum = 0;
    for (const auto& [x, y] : samples) {
      const double error = denominator(set, x) / numerator(set, x) - y;
      sum += x * error * error;
    }
    return sum;
  });

  NelderMeadSimplex::Point start = NelderMeadSimplex::Point::Zero();
  if (target == RadialFit::RP) start[0] = source[3] - source[0];
  minimiser.Minimize(start, 1.5);
  return fromDifferences<float>(minimiser.Best());
}

}  // namespace vesk
