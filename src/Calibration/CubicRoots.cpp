#include "Calibration/CubicRoots.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <initializer_list>
#include <utility>
#include <vector>

namespace vesk {
namespace {

// The machine constants of the published algorithm (ACM TOMS 493), whose letters the code keeps.
constexpr double kEta = 2.22e-16;
constexpr double kInfinity = 3.4e38;
constexpr double kSmallest = 1.2e-38;
constexpr double kLow = kSmallest / kEta;

constexpr double kRotationDegrees = 94;
constexpr int kFixedShiftStages = 20;

// Polynomials stand with their leading coefficient first.
using Cubic = std::array<double, 4>;
using Quadratic = std::array<double, 3>;
using Root = std::complex<double>;

/// Up to three roots in the order found.
struct Roots {
  std::array<Root, 3> found{};
  std::size_t count = 0;

  Roots() = default;
  Roots(std::initializer_list<Root> roots) { append(roots); }
  void append(std::initializer_list<Root> roots) {
    for (const Root& root : roots) found[count++] = root;
  }
};

template <class Polynomial>
double evaluate(const Polynomial& p, double x) {
  double value = 0;
  for (double coefficient : p) value = value * x + coefficient;
  return value;
}

/// Divides by x - s: the quotient, then the remainder.
template <class Polynomial>
Polynomial divideByLinear(const Polynomial& p, double s) {
  Polynomial q = p;
  for (size_t i = 1; i < q.size(); ++i) q[i] += q[i - 1] * s;
  return q;
}

/// Divides by x^2 + u x + v: the quotient, then b and a of the remainder b (x + u) + a.
template <class Polynomial>
Polynomial divideByQuadratic(const Polynomial& p, double u, double v) {
  Polynomial q = p;
  q[1] -= q[0] * u;
  for (size_t i = 2; i < q.size(); ++i) q[i] -= q[i - 1] * u + q[i - 2] * v;
  return q;
}

/// The roots of a x^2 + b x + c, the smaller one first, without overflow.
std::pair<Root, Root> solveQuadratic(double a, double b, double c) {
  if (c == 0) return {0, -b / a};

  const double half = b / 2;
  const bool largeConstant = std::abs(half) < std::abs(c);
  const double e =
      largeConstant ? half * (half / std::abs(c)) - (c < 0 ? -a : a) : 1 - (a / half) * (c / half);
  const double d = std::sqrt(std::abs(e)) * (largeConstant ? std::sqrt(std::abs(c)) : std::abs(half));
  if (e < 0) {
    const Root root(-half / a, std::abs(d / a));
    return {root, std::conj(root)};
  }
  const double larger = (-half + (half >= 0 ? -d : d)) / a;
  return {larger != 0 ? (c / larger) / a : 0, larger};
}

/// Scales by a power of two when the coefficients are so large or small that the search could over- or
/// underflow.
void scale(Cubic& p) {
  double largest = 0;
  double smallest = kInfinity;
  for (double coefficient : p) {
    const double modulus = std::abs(coefficient);
    if (modulus > largest) largest = modulus;
    if (modulus != 0 && modulus < smallest) smallest = modulus;
  }
  double factor = kLow / smallest;
  if (factor > 1 ? kInfinity / factor < largest : largest < 10) return;
  if (factor == 0) factor = kSmallest;
  const int exponent = static_cast<int>(std::log2(factor) + 0.5);
  for (double& coefficient : p) coefficient = std::ldexp(coefficient, exponent);
}

/// A lower bound of the moduli of the roots: the positive root of |p0| x^3 + |p1| x^2 + |p2| x - |p3|.
double lowestModulus(const Cubic& p) {
  const Cubic cauchy{std::abs(p[0]), std::abs(p[1]), std::abs(p[2]), -std::abs(p[3])};
  double x = std::exp((std::log(-cauchy[3]) - std::log(cauchy[0])) / 3);
  if (cauchy[2] != 0) x = std::min(x, -cauchy[3] / cauchy[2]);
  while (evaluate(cauchy, x * 0.1) > 0) x *= 0.1;

  for (double dx = x; std::abs(dx / x) > 0.005;) {
    const double slope = (3 * cauchy[0] * x + 2 * cauchy[1]) * x + cauchy[2];
    dx = evaluate(cauchy, x) / slope;
    x -= dx;
  }
  return x;
}

/// Searches a cubic whose constant term isn't 0 for a real root or a factor x^2 + u x + v. The auxiliary
/// polynomial K is refined step by step until either can be read from it.
class FactorSearch {
 public:
  explicit FactorSearch(const Cubic& p) : p_(p) {}

  /// Gives the one or two roots found, or none.
  Roots run() {
    const double bound = lowestModulus(p_);
    const Quadratic start = noShiftSteps();
    const Root rotation = std::polar(1.0, kRotationDegrees * std::acos(-1.0) / 180);
    Root shift(0.70710678, -0.70710678);
    for (int stage = 1; stage <= kFixedShiftStages; ++stage) {
      shift *= rotation;
      k_ = start;
      factor_ = {-2 * bound * shift.real(), bound * bound};
      const auto roots = fixedShiftSteps(20 * stage);
      if (roots.count != 0) return roots;
    }
    return {};
  }

  /// The cubic divided by what was found; the remainder stands behind the quotient.
  const Cubic& quotient() const { return qp_; }

 private:
  struct Factor {
    double u, v;
  };

  /// How fast an estimate settles from step to step.
  struct Estimate {
    double value;
    double change = 1;
    double trend = 1;
    double required = 0.25;

    void follow(double next, bool comparable) {
      const double nextChange = comparable && next != 0 ? std::abs((next - value) / next) : 1;
      trend = nextChange < change ? nextChange * change : 1;
      change = nextChange;
      value = next;
    }
    bool settled() const { return trend < required; }
  };

  enum class Outcome { Found, Failed, NearDoubleRoot };

  /// K begins as the derivative of p and takes five steps that bring out the smallest roots.
  Quadratic noShiftSteps() const {
    Quadratic k{p_[0], 2 * p_[1] / 3, p_[2] / 3};
    bool vanishes = k[2] == 0;
    for (int step = 0; step < 5; ++step) {
      if (vanishes) {
        k = {0, k[0], k[1]};
        vanishes = k[2] == 0;
      } else {
        const double t = -p_[3] / k[2];
        k = {p_[0], t * k[0] + p_[1], t * k[1] + p_[2]};
        vanishes = std::abs(k[2]) <= std::abs(p_[2]) * kEta * 10;
      }
    }
    return k;
  }

  Roots fixedShiftSteps(int steps) {
    Estimate root{-factor_.u / 2};
    Estimate product{factor_.v};
    computeScalars();
    for (int step = 0; step < steps; ++step) {
      nextK();
      computeScalars();
      const Factor factor = nextFactor();
      const bool comparable = step > 0 && !factorDividesK_;
      root.follow(k_[2] != 0 ? -p_[3] / k_[2] : 0, comparable);
      product.follow(factor.v, comparable);
      if (!root.settled() && !product.settled()) continue;

      const FactorSearch before = *this;
      const auto roots = variableShiftSteps(factor, root, product);
      if (roots.count != 0) return roots;
      *this = before;
    }
    return {};
  }

  /// Follows the estimate that settles faster, then the other one. Each failure makes its estimate wait
  /// longer before the next attempt.
  Roots variableShiftSteps(Factor factor, Estimate& root, Estimate& product) {
    const Quadratic k = k_;
    const bool rootSettled = root.settled();
    const bool productSettled = product.settled();
    const bool rootFirst = rootSettled && (!productSettled || root.trend < product.trend);
    if (!rootFirst) {
      product.required *= 0.25;
      const auto roots = findFactor(factor);
      if (roots.count != 0 || !rootSettled) return roots;
      k_ = k;
    }

    root.required *= 0.25;
    double s = root.value;
    const Outcome outcome = findRealRoot(s);
    if (outcome == Outcome::Found) return {s};
    if (outcome == Outcome::NearDoubleRoot) {
      factor = {-2 * s, s * s};
    } else if (rootFirst && productSettled) {
      k_ = k;
    } else {
      return {};
    }
    product.required *= 0.25;
    return findFactor(factor);
  }

  /// Gives the roots of a quadratic factor when they are complex or nearly equal in modulus.
  Roots findFactor(Factor factor) {
    factor_ = factor;
    bool nudged = false;
    double previousError = 0;
    double relativeStep = 0;
    for (int iteration = 1; iteration <= 21; ++iteration) {
      const auto [smaller, larger] = solveQuadratic(1, factor_.u, factor_.v);
      const double modulus = std::abs(larger.real());
      if (std::abs(std::abs(smaller.real()) - modulus) > 0.01 * modulus) return {};

      computeScalars();
      // The values of p at both roots of the factor.
      const double error = std::max(std::abs(a_ - smaller.real() * b_), std::abs(a_ - larger.real() * b_)) +
                           std::abs(smaller.imag() * b_);
      if (error <= 20 * factorRoundingError(smaller.real())) return {smaller, larger};

      if (iteration >= 2 && relativeStep <= 0.01 && error >= previousError && !nudged) {
        // Stalled at a cluster of roots: five steps with the shift held close to it.
        relativeStep = std::sqrt(std::max(relativeStep, kEta));
        factor_ = {factor_.u - factor_.u * relativeStep, factor_.v + factor_.v * relativeStep};
        for (int step = 0; step < 5; ++step) {
          computeScalars();
          nextK();
        }
        nudged = true;
        iteration = 0;
      }
      previousError = error;

      computeScalars();
      nextK();
      computeScalars();
      const Factor next = nextFactor();
      if (next.v == 0) return {};
      relativeStep = std::abs((next.v - factor_.v) / next.v);
      factor_ = next;
    }
    return {};
  }

  /// A bound of the rounding error made when p is evaluated at a root of the factor.
  double factorRoundingError(double root) const {
    const double z = std::sqrt(std::abs(factor_.v));
    const double t = -root * b_;
    const double sum =
        ((2 * std::abs(qp_[0]) * z + std::abs(qp_[1])) * z + std::abs(qp_[2])) * z + std::abs(a_ + t);
    return kEta * (9 * sum - 7 * (std::abs(a_ + t) + std::abs(b_) * z) + 2 * std::abs(t));
  }

  /// Moves s onto a real root of p.
  Outcome findRealRoot(double& s) {
    double step = 0;
    double previousError = 0;
    for (int iteration = 1; iteration <= 11; ++iteration) {
      qp_ = divideByLinear(p_, s);
      const double value = qp_[3];
      const double error = std::abs(value);
      double bound = std::abs(qp_[0]) / 2;
      for (int i = 1; i <= 3; ++i) bound = bound * std::abs(s) + std::abs(qp_[i]);
      if (error <= 20 * kEta * (2 * bound - error)) return Outcome::Found;

      const bool stalled = std::abs(step) <= 0.001 * std::abs(s - step) && error > previousError;
      if (iteration >= 2 && stalled) return Outcome::NearDoubleRoot;
      previousError = error;

      const Quadratic qk = divideByLinear(k_, s);
      if (std::abs(qk[2]) <= std::abs(k_[2]) * 10 * kEta) {
        k_ = {0, qk[0], qk[1]};
      } else {
        const double t = -value / qk[2];
        k_ = {qp_[0], t * qk[0] + qp_[1], t * qk[1] + qp_[2]};
      }
      const double slope = evaluate(k_, s);
      step = std::abs(slope) > std::abs(k_[2]) * 10 * kEta ? -value / slope : 0;
      s += step;
    }
    return Outcome::Failed;
  }

  /// Divides p and K by the factor and prepares the next K and the next factor from the remainders
  /// b (x + u) + a and d (x + u) + c, dividing by the larger of c and d.
  void computeScalars() {
    const auto [u, v] = factor_;
    qp_ = divideByQuadratic(p_, u, v);
    qk_ = divideByQuadratic(k_, u, v);
    a_ = qp_[3];
    b_ = qp_[2];
    const double c = qk_[2];
    const double d = qk_[1];
    factorDividesK_ =
        std::abs(c) <= std::abs(k_[2]) * 100 * kEta && std::abs(d) <= std::abs(k_[1]) * 100 * kEta;
    if (factorDividesK_) return;

    const double h = v * b_;
    if (std::abs(d) < std::abs(c)) {
      const double e = a_ / c;
      const double f = d / c;
      const double g = u * e;
      a1_ = b_ - a_ * f;
      a3_ = a_ * e + (h / c + g) * b_;
      a4_ = a_ + u * b_ + h * f;
      a5_ = c + (u + v * f) * d;
      a7_ = a_ + g * d + h * f;
      a1Scale_ = std::abs(b_);
    } else {
      const double e = a_ / d;
      const double f = c / d;
      const double g = u * b_;
      a1_ = b_ * f - a_;
      a3_ = (a_ + g) * e + h * (b_ / d);
      a4_ = (a_ + g) * f + h;
      a5_ = (f + u) * c + v * d;
      a7_ = (f + u) * a_ + h;
      a1Scale_ = std::abs(a_);
    }
  }

  void nextK() {
    if (factorDividesK_) {
      k_ = {0, 0, qk_[0]};
    } else if (std::abs(a1_) <= a1Scale_ * kEta * 10) {
      k_ = {0, -a7_ * qp_[0], a3_ * qk_[0] - a7_ * qp_[1]};
    } else {
      const double t3 = a3_ / a1_;
      const double t7 = a7_ / a1_;
      k_ = {qp_[0], qp_[1] - t7 * qp_[0], t3 * qk_[0] - t7 * qp_[1] + qp_[2]};
    }
  }

  Factor nextFactor() const {
    if (factorDividesK_) return {0, 0};
    const auto [u, v] = factor_;
    const double b1 = -k_[2] / p_[3];
    const double b2 = -(k_[1] + b1 * p_[2]) / p_[3];
    const double c2 = b1 * a7_;
    const double c3 = b1 * b1 * a3_;
    const double c4 = v * b2 * a1_ - c2 - c3;
    const double divisor = a5_ + b1 * a4_ - c4;
    if (divisor == 0) return {0, 0};
    return {u - (u * (c3 + c2) + v * (b1 * a1_ + b2 * a7_)) / divisor, v * (1 + c4 / divisor)};
  }

  Cubic p_;
  Quadratic k_{};
  Factor factor_{};

  // What `computeScalars` leaves for `nextK` and `nextFactor`.
  Cubic qp_{};
  Quadratic qk_{};
  bool factorDividesK_ = false;
  double a_ = 0, b_ = 0, a1_ = 0, a3_ = 0, a4_ = 0, a5_ = 0, a7_ = 0, a1Scale_ = 0;
};

}  // namespace

int FindPolynomialRoots(const std::array<double, 4>& coefficients, std::array<double, 3>& real,
                        std::array<double, 3>& imaginary) {
  if (coefficients[3] == 0) return -1;

  Roots roots;
  std::vector<double> rest(coefficients.rbegin(), coefficients.rend());
  for (; rest.back() == 0; rest.pop_back()) roots.append({0});

  if (rest.size() == 4) {
    Cubic p{rest[0], rest[1], rest[2], rest[3]};
    scale(p);
    FactorSearch search(p);
    roots = search.run();
    if (roots.count == 0) return 0;
    rest.assign(search.quotient().begin(), search.quotient().end() - roots.count);
  }
  if (rest.size() == 3) {
    const auto [smaller, larger] = solveQuadratic(rest[0], rest[1], rest[2]);
    roots.append({smaller, larger});
  } else if (rest.size() == 2) {
    roots.append({-rest[1] / rest[0]});
  }

  for (std::size_t i = 0; i < roots.count; ++i) {
    real[i] = roots.found[i].real();
    imaginary[i] = roots.found[i].imag();
  }
  return static_cast<int>(roots.count);
}

}  // namespace vesk
