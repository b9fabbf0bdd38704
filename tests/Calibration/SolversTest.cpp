/*
 * Tests two numeric solvers: a simplex search for the minimum of a function of six variables, and
 * the roots of a cubic. Both are checked on answers known beforehand and on input that could
 * mislead them, such as NaN, a flat function or a missing cubic term.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <complex>

#include "Calibration/CubicRoots.h"
#include "Calibration/NelderMead.h"

namespace vesk {
namespace {

using testing::DoubleNear;
using testing::Pointwise;

TEST(NelderMeadSimplex, FindsTheMinimum) {
  const NelderMeadSimplex::Point minimum = (NelderMeadSimplex::Point() << 3, -1, 0, 0.5, 20, -7).finished();
  NelderMeadSimplex minimiser;
  // Outside its domain the objective is NaN, which must never count as an improvement.
  minimiser.SetObjective([&](const NelderMeadSimplex::Point& p) {
    // The quartic term is zero at the minimum too, so it bends the bowl without moving its lowest
    // point.
    return p[4] > 25 ? std::nan("") : (p - minimum).squaredNorm() + std::pow(p[0] - 3, 4);
  });
  EXPECT_LT(minimiser.Minimize(NelderMeadSimplex::Point::Zero(), 1.5), 1e-12);
  EXPECT_LT((minimiser.Best() - minimum).norm(), 1e-6);
  EXPECT_LT(minimiser.iterations(), 1000);
}

TEST(NelderMeadSimplex, KeepsTheFirstOfEqualVertices) {
  NelderMeadSimplex minimiser;
  minimiser.SetObjective([](const auto&) { return 1.0; });
  minimiser.Minimize(NelderMeadSimplex::Point::Constant(1), 2);
  EXPECT_EQ(minimiser.iterations(), 0);
  // As all values are equal, the search ends at once with its first vertex, 1 + 2 * corner.
  // Undoing that below gives back a corner at distance 1 from the centre.
  const std::array<double, 6> firstCorner{-0.763763, -0.440959, -0.311805, -0.241523, -0.197203, -0.166667};
  EXPECT_THAT((minimiser.Best().array() - 1) / 2, Pointwise(DoubleNear(1e-6), firstCorner));
}

TEST(FindPolynomialRoots, FindsThemAll) {
  struct Case {
    std::array<double, 4> coefficients;
    std::vector<std::complex<double>> roots;
  };
  const double h = std::sqrt(0.75);
  // Coefficients run from the constant term up: {0, 2, -3, 1} is 2x - 3x^2 + x^3 = x(x - 1)(x -
  // 2).
  const std::vector<Case> cases{
      {{1, -1.75, 0.875, -0.125}, {1, 2, 4}},
      {{0, 0, 0, 1}, {0, 0, 0}},
      {{0, 2, -3, 1}, {0, 1, 2}},
      {{1, 0, 0, 1}, {{0.5, h}, {0.5, -h}, -1}},
      {{1e-15, -1, 1e6, 0.5}, {1e-15, 1e-6, -2e6}},
      // Two roots nearly equal in modulus, with opposite signs.
      {{-0.9975, -0.9975, 1, 1}, {std::sqrt(0.9975), -std::sqrt(0.9975), -1}},
  };
  for (const Case& c : cases) {
    std::array<double, 3> real{}, imaginary{};
    ASSERT_EQ(FindPolynomialRoots(c.coefficients, real, imaginary), 3)
        << testing::PrintToString(c.coefficients);
    for (const auto& root : c.roots) {
      const auto matches = [&](int i) {
        const bool sameKind = (imaginary[i] == 0) == (root.imag() == 0);
        // The error is relative, so a root of 0 must be met exactly and 1e-15 is held as strictly
        // as -2e6.
        return sameKind &&
               std::abs(root - std::complex<double>(real[i], imaginary[i])) <= 1e-6 * std::abs(root);
      };
      EXPECT_TRUE(matches(0) || matches(1) || matches(2)) << root;
    }
  }
}

TEST(FindPolynomialRoots, AnswersForWhatIsNoCubic) {
  std::array<double, 3> real{}, imaginary{};
  EXPECT_EQ(FindPolynomialRoots({1, 2, 3, 0}, real, imaginary), -1);
  for (const double odd : {std::nan(""), HUGE_VAL, 1e300})
    for (int i = 0; i < 4; ++i) {
      std::array<double, 4> coefficients{1, -2, 3, 1};
      coefficients[i] = odd;
      // The result arrays have three places, so a larger count would lead a caller past their end.
      EXPECT_LE(FindPolynomialRoots(coefficients, real, imaginary), 3);  // and returns
    }
}

}  // namespace
}  // namespace vesk
