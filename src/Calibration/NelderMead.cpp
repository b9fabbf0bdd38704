#include "Calibration/NelderMead.h"

#include <cmath>

namespace vesk {
namespace {

// 1, 1 + 2/n, 3/4 - 1/(2n) and 1 - 1/n for n = 6 dimensions.
constexpr double kReflection = 1.0;
constexpr double kExpansion = 4.0 / 3;
constexpr double kContraction = 2.0 / 3;
constexpr double kShrink = 5.0 / 6;

/// The corners of a regular simplex around the origin with circumradius 1.
std::array<NelderMeadSimplex::Point, 7> regularSimplex() {
  std::array<NelderMeadSimplex::Point, 7> corners;
  corners.fill(NelderMeadSimplex::Point::Zero());
  for (int k = 1; k <= 6; ++k) {
    // The simplex of the dimensions so far shrinks and moves down to make room for the new corner at the top.
    for (int j = 0; j < k; ++j) {
      corners[j].head(k - 1) *= std::sqrt(1 - 1.0 / (k * k));
      corners[j][k - 1] = -1.0 / k;
    }
    corners[k][k - 1] = 1;
  }
  return corners;
}

}  // namespace

double NelderMeadSimplex::Minimize(const Point& start, const Point& steps) {
  iterations_ = 0;
  const auto corners = regularSimplex();
  for (size_t j = 0; j < simplex_.size(); ++j) simplex_[j] = evaluate(start + steps.cwiseProduct(corners[j]));

  for (; iterations_ < maxIterations_; ++iterations_) {
    sort();
    if (simplex_.back().value - simplex_.front().value <= tolerance_) break;
    replaceWorst();
  }
  return simplex_.front().value;
}

/// A stable insertion sort: equal values keep their order, and a NaN neither moves nor lets others pass.
void NelderMeadSimplex::sort() {
  for (size_t i = 1; i < simplex_.size(); ++i)
    for (size_t j = i; j > 0 && simplex_[j].value < simplex_[j - 1].value; --j)
      std::swap(simplex_[j], simplex_[j - 1]);
}

/// One step of the sorted simplex. A NaN compares false with everything and so never counts as better.
void NelderMeadSimplex::replaceWorst() {
  const Vertex& best = simplex_.front();
  const Vertex& secondWorst = simplex_[5];
  Vertex& worst = simplex_.back();

  Point centroid = Point::Zero();
  for (int j = 0; j < 6; ++j) centroid += simplex_[j].point / 6;

  const Vertex reflected = evaluate((centroid - worst.point) * kReflection + centroid);
  const Point outwards = reflected.point - centroid;
  if (reflected.value < best.value) {
    const Vertex expanded = evaluate(outwards * kExpansion + centroid);
    worst = expanded.value < reflected.value ? expanded : reflected;
  } else if (reflected.value < secondWorst.value) {
    worst = reflected;
  } else {
    const bool outside = reflected.value < worst.value;
    const Vertex contracted = evaluate(centroid + outwards * (outside ? kContraction : -kContraction));
    if (contracted.value < (outside ? reflected.value : worst.value)) {
      worst = contracted;
    } else {
      shrink();
    }
  }
}

void NelderMeadSimplex::shrink() {
  const Point& best = simplex_.front().point;
  for (size_t j = 1; j < simplex_.size(); ++j)
    simplex_[j] = evaluate((simplex_[j].point - best) * kShrink + best);
}

}  // namespace vesk
