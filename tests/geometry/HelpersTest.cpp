/*
 * Checks the small helpers for numbers, vectors, camera rays and colours. Expected values come
 * from tables, from simple cases worked out by hand, or from the helpers themselves, where a
 * mapping is undone by its inverse or a derivative is compared with finite differences.
 */
#include <gmock/gmock.h>

#include "geometry/CameraRays.h"
#include "geometry/Colours.h"
#include "geometry/Numbers.h"
#include "geometry/Vectors.h"

namespace vesk::geometry {
namespace {

using Eigen::Vector2d;
using Eigen::Vector2f;
using Eigen::Vector3d;
using testing::ElementsAre;

TEST(Numbers, ChiSquaredMatchesPublishedTables) {
  struct Row {
    double x, degrees_of_freedom, probability;
  };
  // Critical values as statistics handbooks print them, then figures from the tails.
  for (const auto& [x, k, probability] :
       {Row{3.841, 1, 0.95}, Row{6.635, 1, 0.99}, Row{0.0158, 1, 0.10}, Row{5.991, 2, 0.95},
        Row{7.815, 3, 0.95}, Row{0.115, 3, 0.01}, Row{11.070, 5, 0.95}, Row{0.554, 5, 0.01},
        Row{18.307, 10, 0.95}, Row{3.940, 10, 0.05}, Row{43.773, 30, 0.95}, Row{129.561, 100, 0.975},
        Row{0, 3, 0}, Row{0.01, 3, 0.000265}, Row{2, 2, 0.632121}}) {
    // Mostly relative, as the tables are rounded, with a small absolute part for the tail:
    // 0.000265 may be off by about 1.8e-6, and the zero by 1e-6.
    const double tolerance = 3e-3 * probability + 1e-6;
    EXPECT_NEAR(chiSquaredCdf(x, k), probability, tolerance) << x << ", " << k;
    if (k < 50) {  // the gamma function of more leaves the range of float
      EXPECT_NEAR(chiSquaredCdf<float>(x, k), probability, tolerance) << x << ", " << k;
    }
  }
}

TEST(Numbers, ClampAndFallOff) {
  // The bounds are the wrong way round here, low 3 and high 1. The low one is tested first: 2 is
  // below 3 and gives 3, while 5 is not and falls to 1.
  EXPECT_EQ(clampValue(2, 3, 1), 3);
  EXPECT_EQ(clampValue(5, 3, 1), 1);
  EXPECT_EQ(tricubeFalloff(-1.0), 1);
  // (1 - 0.5^3)^3 = 0.875^3, which binary fractions hold exactly. Arguments below zero count as
  // zero, and beyond one nothing is left.
  EXPECT_EQ(tricubeFalloff(0.5), 0.669921875);
  EXPECT_EQ(tricubeFalloff(2.0), 0);
  EXPECT_EQ(smootherstep(0.5), 0.5);
}

TEST(Numbers, CombinesLists) {
  std::vector<std::vector<double>> combinations;
  // An empty list leaves nothing to combine, and no lists at all add nothing either, not one empty
  // combination.
  cartesianProduct(combinations, {{1, 2}, {}});
  cartesianProduct(combinations, {});
  EXPECT_TRUE(combinations.empty());
  cartesianProduct(combinations, {{1, 2}, {3, 4, 5}});
  EXPECT_THAT(combinations, ElementsAre(ElementsAre(1, 3), ElementsAre(1, 4), ElementsAre(1, 5),
                                        ElementsAre(2, 3), ElementsAre(2, 4), ElementsAre(2, 5)));
  // Picks one number from each list with the least spread. 1 and 2 lie as close together as 10 and
  // 9, and the earlier combination wins.
  EXPECT_THAT(tightestCombination<double>({{1, 10}, {9, 2}}), ElementsAre(1, 2));
}

TEST(Vectors, TurnAndMeasure) {
  const Vector3d x = Vector3d::UnitX(), y = Vector3d::UnitY();
  // A third of a quarter turn is 30 degrees.
  EXPECT_TRUE(slerpDirection(x, y, 1.0 / 3).isApprox(Vector3d(std::cos(M_PI / 6), 0.5, 0)));
  EXPECT_EQ(anyPerpendicular(Vector3d(1, 2, 3)).dot(Vector3d(1, 2, 3)), 0);
  // Removes from the second vector its part along the first.
  EXPECT_TRUE(rejectFrom(x, Vector3d(1, 2, 3)).isApprox(Vector3d(0, 2, 3)));
  EXPECT_TRUE(areParallel<double>(x, -2 * x));
  EXPECT_FALSE(areParallel(x, y));

  Vector3d cross;
  double angle;
  // The sign follows the order: the product is y cross x, which points along -z, and the angle is
  // negative to match.
  EXPECT_DOUBLE_EQ(crossProductAngle(x, y, cross, angle), -M_PI / 2);
  EXPECT_EQ(cross, -Vector3d::UnitZ());
  EXPECT_TRUE(isUnitNorm(x));
  EXPECT_FALSE(isUnitNorm(Eigen::MatrixXd()));
}

TEST(Vectors, FindTheCircleThroughThreePoints) {
  double radius = -1;
  Vector3d centre, normal;
  EXPECT_FALSE(circleThroughPoints<double>({0, 0, 0}, {1, 1, 1}, {2, 2, 2}, radius, centre, normal));
  // Points on one line have no circle, and the radius passed in must stay untouched.
  EXPECT_EQ(radius, -1);
  EXPECT_TRUE(circleThroughPoints<double>({1, 0, 5}, {0, 1, 5}, {-1, 0, 5}, radius, centre, normal));
  EXPECT_DOUBLE_EQ(radius, 1);
  EXPECT_TRUE(centre.isApprox(Vector3d(0, 0, 5)));
  EXPECT_TRUE(normal.isApprox(Vector3d::UnitZ()));
}

TEST(CameraRays, MappingsAndTheirDerivativesAgree) {
  const Vector3d ray(0.3, 1.2, -0.4);
  const Vector2f point = rayToRectilinear(ray);
  // Depth is measured along y, and the returned ray has depth 1, so scaling by the ray's y
  // restores it.
  EXPECT_TRUE((rectilinearToRay<double>(point) * ray.y()).isApprox(ray, 1e-6));
  const Vector2d stereographic = rectilinearToStereographic<double>(point.cast<double>());
  EXPECT_TRUE(stereographic.isApprox(rayToStereographic(ray).cast<double>(), 1e-6));
  EXPECT_TRUE(stereographicToRectilinear(stereographic).isApprox(point.cast<double>(), 1e-6));
  EXPECT_EQ(stereographicToRectilinear({2, 0}), Vector2d(800, 0));

  constexpr double kStep = 1e-2;
  for (int i = 0; i < 3; ++i) {
    const Vector3d step = kStep * Vector3d::Unit(i);
    // A central difference. The return type matters: with plain auto, Eigen would return an
    // unevaluated expression referring to temporaries that are already gone.
    const auto slope = [&](const auto& map) -> Vector2f {
      return (map(ray + step) - map(ray - step)) / (2 * kStep);
    };
    EXPECT_TRUE(slope(rayToRectilinear<double>).isApprox(rayToRectilinearJacobian(ray).col(i), 1e-3));
    EXPECT_TRUE(slope(rayToStereographic).isApprox(rayToStereographicJacobian(ray).col(i), 1e-3));
  }
}

TEST(Colours, ThereAndBack) {
  double r, g, b, h, s, v;
  // Steps of 7 degrees reach all six sectors of the colour circle. Saturation stays above zero, as
  // a grey could not give its hue back.
  for (double hue = 0; hue < 360; hue += 7) {
    hsvToRgb(hue, 0.6, 0.8, r, g, b);
    rgbToHsv(r, g, b, h, s, v);
    EXPECT_THAT((std::vector{h, s, v}), testing::Pointwise(testing::DoubleNear(1e-9), {hue, 0.6, 0.8}));
  }
  hsvToRgb(360.0, 1.0, 1.0, r, g, b);
  EXPECT_THAT((std::vector{r, g, b}), ElementsAre(1, 0, 0));
  hsvToRgb(90.0, 0.0, 1.0, r, g, b);
  EXPECT_THAT((std::vector{r, g, b}), ElementsAre(0, 0, 0));
  // Grey has no hue, and zero is reported for it.
  rgbToHsv(0.5, 0.5, 0.5, h, s, v);
  EXPECT_THAT((std::vector{h, s, v}), ElementsAre(0, 0, 0.5));
}

}  // namespace
}  // namespace vesk::geometry
