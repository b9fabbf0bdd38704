/*
 * Fits radial sets that undo or convert a given one, and finds how far a set can be evaluated.
 * `FitRadialSet` samples the source, then has a Nelder-Mead search match the reciprocal of the new
 * factor to the samples.
 */
#include "Calibration/RadialSet.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "Calibration/CubicRoots.h"
#include "Calibration/NelderMead.h"

namespace vesk {
namespace {

using Set = std::array<double, 6>;

/// The fitted set shall have the factor 1 / y at the squared radius x.
struct Sample {
  double x;
  double y;
};

Sample sampleAt(const Set& source, RadialFit target, double rho) {
  const double factor = RadialFactor(source, rho);
  if (target == RadialFit::RP) return {factor * factor * rho, factor};
  if (target == RadialFit::Damped) return {factor * factor * rho, factor * (4 - rho) / 4};

  // With tan(theta) = factor sqrt(rho), this scales a point to 2 tan(theta / 2). For factor 1 and
  // rho = 3, theta is 60 degrees and the result 2 / (2 + 1) = 0.667; SP then gets x = 1.333, y =
  // 0.667.
  const double stereographic = factor * 2 / (std::sqrt(factor * factor * rho + 1) + 1);
  if (target == RadialFit::PS) return {rho, 1 / stereographic};
  return {stereographic * stereographic * rho, stereographic};
}

/// Samples the source across the field of view, up to where the image radius stops growing.
std::vector<Sample> sampleAll(const Set& source, RadialFit target) {
  std::vector<Sample> samples;
  for (int i = 0; i < 32; ++i) {
    // |u| acts as a cosine and rho as the squared tangent: 0.02 at i = 0, 5.57 at i = 30. The last
    // step gives 6.30 and is cut off.
    const double u = 0.02 * i - 0.99;
    const double rho = 1 / (u * u) - 1;
    const Sample sample = sampleAt(source, target, rho);
    const bool shrinks = !samples.empty() && samples.back().x > sample.x;
    // Once x falls, one x would call for two different factors. For `Damped`, y reaches 0 at rho =
    // 4.
    if (shrinks || sample.y < 0 || sample.x > 50 || rho > (target == RadialFit::Damped ? 4 : 6)) break;
    samples.push_back(sample);
  }
  return samples;
}

/// The fit works on the differences of numerator and denominator: z = (a - b, b).
Set setOf(const NelderMeadSimplex::Point& z) {
  return {z[0] + z[3], z[1] + z[4], z[2] + z[5], z[3], z[4], z[5]};
}

}  // namespace

float RadialLimit(const RadialSet& set) {
  std::array<double, 3> real;
  std::array<double, 3> imaginary;
  const int roots = FindPolynomialRoots({1, set[3], set[4], set[5]}, real, imaginary);

  float limit = std::numeric_limits<float>::max();
  // Stays 1% short of the smallest real root of the denominator, so a root at 2 gives 1.98.
  // Without such a root the limit is the largest float.
  for (int i = 0; i < roots; ++i)
    if (imaginary[i] == 0 && real[i] >= 0) limit = std::min(limit, static_cast<float>(real[i]) * 0.99F);
  return limit;
}

/// Minimises the sum of x (1 / F(x) - y)^2 over an even number of samples.
RadialSet FitRadialSet(const RadialSet& source, RadialFit target) {
  Set wide;
  std::copy(source.begin(), source.end(), wide.begin());
  std::vector<Sample> samples = sampleAll(wide, target);
  if (samples.size() % 2 != 0) samples.pop_back();

  NelderMeadSimplex minimiser;
  minimiser.SetMaxIterations(2000);
  minimiser.SetTolerance(1e-17);
  minimiser.SetObjective([&samples](const NelderMeadSimplex::Point& z) {
    const Set set = setOf(z);
    double sum = 0;
    for (const auto& [x, y] : samples) {
      const double error = RadialDenominator(set, x) / RadialNumerator(set, x) - y;
      sum += x * error * error;
    }
    return sum;
  });

  NelderMeadSimplex::Point start = NelderMeadSimplex::Point::Zero();
  // The inverse to first order: a source with a1 = 0.1 and b1 = 0 starts the search around 1 - 0.1
  // x.
  if (target == RadialFit::RP) start[0] = source[3] - source[0];
  minimiser.Minimize(start, 1.5);

  const Set best = setOf(minimiser.Best());
  RadialSet fitted;
  std::copy(best.begin(), best.end(), fitted.begin());
  return fitted;
}

// Here the first three numbers are a - b, both in the source and in the result: d1 = 0.25 with b1
// = 0.5 means a1 = 0.75.
RadialSet FitRadialSetFromDifference(const RadialSet& source, RadialFit target) {
  const auto [d1, d2, d3, b1, b2, b3] = source;
  const auto [a1, a2, a3, c1, c2, c3] = FitRadialSet({d1 + b1, d2 + b2, d3 + b3, b1, b2, b3}, target);
  return {a1 - c1, a2 - c2, a3 - c3, c1, c2, c3};
}

}  // namespace vesk
