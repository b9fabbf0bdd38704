#pragma once

#include <array>

namespace vesk {

/// The radial distortion F(rho) = (1 + a1 rho + a2 rho^2 + a3 rho^3) / (1 + b1 rho + b2 rho^2 + b3 rho^3) of
/// a squared radius rho, as (a1, a2, a3, b1, b2, b3). A map multiplies a point by F.
using RadialSet = std::array<float, 6>;

template <typename T>
T RadialNumerator(const std::array<T, 6>& set, T rho) {
  return 1 + rho * (set[0] + rho * (set[1] + rho * set[2]));
}

template <typename T>
T RadialDenominator(const std::array<T, 6>& set, T rho) {
  return 1 + rho * (set[3] + rho * (set[4] + rho * set[5]));
}

template <typename T>
T RadialFactor(const std::array<T, 6>& set, T rho) {
  return RadialNumerator(set, rho) / RadialDenominator(set, rho);
}

/// Keeps a map below the first pole of its set: the largest squared radius at which to evaluate it.
float RadialLimit(const RadialSet& set);

/// What a fitted set maps when its source maps pixels to rectilinear points: R to P, S to P, P to S (the
/// planes of `LegacyCamera`), or R to P with less weight on the margin.
enum class RadialFit { RP, SP, PS, Damped };

/// Searches the set that comes closest across the field of view.
RadialSet FitRadialSet(const RadialSet& source, RadialFit target);

/// The same for sets in the form (a1 - b1, a2 - b2, a3 - b3, b1, b2, b3).
RadialSet FitRadialSetFromDifference(const RadialSet& source, RadialFit target);

}  // namespace vesk
