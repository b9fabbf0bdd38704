/// Scalar helpers: limits, angle units, falloff curves, the chi-squared distribution, combinations of lists.
///
/// Free functions without state, for float and double alike.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <limits>
#include <stdexcept>
#include <utility>
#include <vector>

namespace vesk::geometry {

/// `value` held between the bounds. The lower one wins when they cross; NaN passes through.
template <typename T>
T clampValue(T value, T lower, T upper) {
  if (lower >= value) return lower;
  return value >= upper ? upper : value;
}

template <typename T>
T degToRad(T degrees) {
  return degrees * static_cast<T>(0.017453292519943295);
}

template <typename T>
T radToDeg(T radians) {
  return radians * static_cast<T>(57.29577951308232);
}

template <typename T>
bool isFiniteValue(T x) {
  return std::isfinite(x);
}

template <typename T>
bool isNearOne(T x) {
  return std::abs(1 - x) < static_cast<T>(sizeof(T) == sizeof(float) ? 1e-6 : 1e-10);
}

/// 6x^5 - 15x^4 + 10x^3: rises from 0 to 1 over [0, 1] with level ends. x is not clamped.
template <typename T>
T smootherstep(T x) {
  return ((6 * x - 15) * x + 10) * x * x * x;
}

/// (1 - x^3)^3: falls from 1 at 0 to 0 at 1, and stays there outside.
template <typename T>
T tricubeFalloff(T x) {
  if (x <= 0) return 1;
  x = std::min(x, T(1));
  const T rest = 1 - x * x * x;
  return rest * rest * rest;
}

/// Gamma(s, x), the integral of t^(s-1) e^-t from x to infinity, for x >= 0.
///
/// Near zero it is what the series of the lower function leaves of Gamma(s):
///   x^s e^-x (1/s + x/(s(s+1)) + x^2/(s(s+1)(s+2)) + ...)
/// Further out the continued fraction with numerators n(s - n) and denominators x - s + 1 + 2n is quicker,
/// and near zero it would be wrong. Both end when a step no longer changes the result.
template <typename T>
T upperIncompleteGamma(T x, T s) {
  constexpr int kMostSteps = 10000;
  constexpr T kEpsilon = std::numeric_limits<T>::epsilon();
  const T scale = std::pow(x, s) * std::exp(-x);

  if (s > 0 && x < s + 1) {
    T term = 1 / s;
    T sum = term;
    for (int n = 1; n < kMostSteps && term > sum * kEpsilon; ++n) {
      term *= x / (s + n);
      sum += term;
    }
    return std::tgamma(s) - scale * sum;
  }

  T denominator = x - s + 1;
  T fraction = 1 / denominator;
  T d = fraction;                       // B(n-1) / B(n) of the convergents A(n) / B(n)
  T c = std::numeric_limits<T>::max();  // A(n) / A(n-1)
  for (int n = 1; n < kMostSteps; ++n) {
    const T numerator = n * (s - n);
    denominator += 2;
    d = 1 / (numerator * d + denominator);
    c = denominator + numerator / c;
    fraction *= c * d;
    if (std::abs(c * d - 1) <= kEpsilon) break;
  }
  return scale * fraction;
}

/// The probability that a chi-squared variable with this many degrees of freedom is at most x.
template <typename T>
T chiSquaredCdf(T x, T degrees_of_freedom) {
  const T s = degrees_of_freedom / 2;
  return 1 - upperIncompleteGamma(x / 2, s) / std::tgamma(s);
}

/// Appends every way to take one value of each list, the first list varying slowest.
template <typename T>
void cartesianProduct(std::vector<std::vector<T>>& out, const std::vector<std::vector<T>>& lists) {
  if (lists.empty()) return;
  for (const auto& list : lists)
    if (list.empty()) return;

  std::size_t count = 1;
  for (const auto& list : lists) {
    if (count > out.max_size() / list.size()) throw std::length_error("too many combinations");
    count *= list.size();
  }

  out.reserve(out.size() + count);
  for (std::size_t i = 0; i < count; ++i) {
    std::vector<T> combination(lists.size());
    std::size_t rest = i;
    for (std::size_t k = lists.size(); k-- > 0; rest /= lists[k].size())
      combination[k] = lists[k][rest % lists[k].size()];
    out.push_back(std::move(combination));
  }
}

/// The first of the combinations whose values lie closest together; empty when there is none.
template <typename T>
std::vector<T> tightestCombination(const std::vector<std::vector<T>>& lists) {
  std::vector<std::vector<T>> combinations;
  cartesianProduct(combinations, lists);
  if (combinations.empty()) return {};

  const auto spread = [](const std::vector<T>& values) {
    const auto [least, greatest] = std::minmax_element(values.begin(), values.end());
    return *greatest - *least;
  };
  return *std::min_element(combinations.begin(), combinations.end(),
                           [&](const auto& a, const auto& b) { return spread(a) < spread(b); });
}

}  // namespace vesk::geometry
