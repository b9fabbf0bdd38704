#pragma once

#include <Eigen/Core>
#include <array>
#include <functional>
#include <limits>

namespace vesk {

/// Finds a minimum of a function of six numbers without its derivatives: the Nelder-Mead method with the
/// adaptive coefficients for six dimensions.
///
/// One minimiser serves one thread. Set the objective, run `Minimize` as often as needed, and read `Best` and
/// `iterations` of the last run. A run allocates nothing.
class NelderMeadSimplex {
 public:
  using Point = Eigen::Matrix<double, 6, 1>;
  using Objective = std::function<double(const Point&)>;

  void SetObjective(Objective objective) { objective_ = std::move(objective); }

  /// A run ends when the values of the simplex differ by no more than this.
  void SetTolerance(double tolerance) { tolerance_ = tolerance; }
  void SetMaxIterations(int iterations) { maxIterations_ = iterations; }

  /// Returns the lowest value found from `start`, beginning with a simplex of the radii `steps`.
  double Minimize(const Point& start, const Point& steps);
  double Minimize(const Point& start, double step) { return Minimize(start, Point::Constant(step)); }

  /// The point of the value that `Minimize` returned.
  const Point& Best() const { return simplex_.front().point; }
  int iterations() const { return iterations_; }

 private:
  struct Vertex {
    Point point;
    double value;
  };

  Vertex evaluate(const Point& point) const { return {point, objective_(point)}; }
  void sort();
  void replaceWorst();
  void shrink();

  Objective objective_;
  double tolerance_ = std::numeric_limits<double>::epsilon();
  int maxIterations_ = 1000;
  int iterations_ = 0;
  std::array<Vertex, 7> simplex_{};
};

}  // namespace vesk
