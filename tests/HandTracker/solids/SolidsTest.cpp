/*
 * Checks the geometry of the solids a hand is made of, where a solid is a core, such as a segment,
 * arc or plate, with a radius around it. everySolid() pairs each solid with an independent formula
 * for points of its core, and the first test compares the solids' distance queries with a plain
 * search over such points. The other tests use cases worked out by hand: lines, extents, bending,
 * reaching with a fingertip and picking surface points.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <random>

#include "HandTracker/solids/BiCapsule.h"
#include "HandTracker/solids/Capsoodle.h"
#include "HandTracker/solids/Capsule.h"
#include "HandTracker/solids/Noodle.h"
#include "HandTracker/solids/RadialDisc.h"
#include "HandTracker/solids/RadialPoint.h"
#include "HandTracker/solids/RoundedRectangle.h"

namespace {

using Eigen::Matrix3d;
using Eigen::Vector3d;

const Vector3d kX = Vector3d::UnitX(), kY = Vector3d::UnitY(), kZ = Vector3d::UnitZ();

/// A solid and a way to its core that shares nothing with its queries: s and t in [0, 1] run over all of it.
struct Case {
  const char* name;
  std::shared_ptr<RadialSolid> solid;
  std::function<Vector3d(double s, double t)> core;
};

// The order counts, because KnowTheirExtent picks solids by index; add new ones at the end. Each
// call builds new solids, so a test may transform its own without touching another's.
std::vector<Case> everySolid() {
  auto rectangle = std::make_shared<RoundedRectangle>();
  rectangle->radius = 1;
  rectangle->setAxes({4, 0, 0}, {0, 2, 0});
  const auto in_rectangle = [](double s, double t) -> Vector3d { return {8 * s - 4, 4 * t - 2, 0}; };
  // Three bones of 5, 4 and 3 with a quarter turn at both joints: from the origin to (5, 0, 0),
  // (5, -4, 0) and (2, -4, 0). The return type is written out because a deduced Eigen expression
  // would refer to locals that are gone after the return.
  const auto chain = [](double s, double) -> Vector3d {
    const Vector3d first = 5 * kX, second = first - 4 * kY, third = second - 3 * kX;
    if (s < 0.4) return s / 0.4 * first;
    if (s < 0.7) return first + (s - 0.4) / 0.3 * (second - first);
    return second + (s - 0.7) / 0.3 * (third - second);
  };
  const double quarter = M_PI / 2;
  return {
      {"capsule", std::make_shared<Capsule>(Vector3d::Zero(), 10 * kX, 1),
       [](double s, double) -> Vector3d { return 10 * s * kX; }},
      // The outline of the end ball and of the cone, seen from the side: the sampled points lie in the plane
      // z = 0.
      {"bicapsule", std::make_shared<BiCapsule>(Vector3d::Zero(), 10 * kX, 1, 4),
       [](double s, double t) -> Vector3d {
         // The core is what remains when the radius 1 is taken off: a point at the start, and a
         // ball of radius 4 - 1 = 3 around the end, 10 away. A tangent meets the ball's radius at
         // a right angle, so the cosine is 3 / 10 and the angle about 1.27.
         const double tangent = std::acos(3 / 10.0);  // from the way back to the start, at the end's centre
         // Runs from one tangent point, at about 1.88, through 0 on the far side to the other at
         // about -1.88. Scaling by s from the start then fills the whole outline.
         const double angle = M_PI - tangent + (2 * tangent - 2 * M_PI) * t;
         return s * (10 * kX + 3 * (std::cos(angle) * kX + std::sin(angle) * kY));
       }},
      {"capsoodle",
       std::make_shared<Capsoodle>(Vector3d::Zero(), kX, kY, Vector3d(5, 4, 3), quarter, quarter,
                                   Vector3d::Ones()),
       chain},
      {"rectangle", rectangle, in_rectangle},
      {"polygon", std::make_shared<RadialPolygon<4>>(rectangle->toPolygon()), in_rectangle},
      {"noodle", std::make_shared<Noodle>(5 * kX, kY, kX, 5 * 2.5, 2.5, 1),
       [](double s, double) -> Vector3d { return 5 * (std::cos(2.5 * s) * kX + std::sin(2.5 * s) * kY); }},
      {"point", std::make_shared<RadialPoint>(kX, 1), [](double, double) -> Vector3d { return kX; }},
      {"disc", std::make_shared<RadialDisc>(Vector3d::Zero(), 2 * kZ, 3, 1),
       [](double s, double t) -> Vector3d {
         return 3 * s * (std::cos(2 * M_PI * t) * kX + std::sin(2 * M_PI * t) * kY);
       }},
  };
}

TEST(Solids, FindTheNearestPointOfTheirCoreWhereverTheyStand) {
  // A fixed seed gives the same points on every run with the same library.
  std::mt19937 random(7);
  std::uniform_real_distribution<double> place(-15, 15);
  const Matrix3d turn = Eigen::AngleAxisd(0.7, Vector3d(1, 2, 3).normalized()).toRotationMatrix();
  const Vector3d shift(3, -2, 1);

  for (const auto& [name, solid, core] : everySolid()) {
    // Moves the solid in place; the samples and the query points get the same turn and shift, so
    // the formulas for the cores can stay in their simple position.
    solid->transform(turn, shift);
    std::vector<Vector3d> samples;
    for (int i = 0; i <= 200; ++i)
      for (int j = 0; j <= 200; ++j) samples.push_back(turn * core(i / 200.0, j / 200.0) + shift);

    for (int i = 0; i < 100; ++i) {
      // Of the only thick core just the section at z = 0 is sampled.
      const Vector3d p = turn * Vector3d(place(random), place(random),
                                         name == std::string("bicapsule") ? 0 : place(random)) +
                         shift;
      double least = 1e9;
      for (const Vector3d& sample : samples) least = std::min(least, (p - sample).norm());
      if (least < 0.2) continue;  // perhaps inside the core
      EXPECT_NEAR(std::sqrt(solid->squaredDistanceToCore(p)), least, 0.02)
          << name << " from " << p.transpose();
      // The samples lie on the core, so the true distance cannot exceed the least one found. This
      // side therefore gets only a margin for rounding, while the other allows for the gaps
      // between samples.
      EXPECT_LE(std::sqrt(solid->squaredDistanceToCore(p)), least + 1e-9) << name;
      // The solids in the list have radius 1. The distance is unsigned: a point 0.4 from the core
      // lies 0.6 below the surface and gives 0.6.
      EXPECT_NEAR(solid->distanceToSurface(p), std::abs(least - 1), 0.02) << name;
    }
  }
}

TEST(Solids, MeetLines) {
  const Capsule capsule(Vector3d::Zero(), 10 * kX, 1);
  // Only the first joint is bent, so the second and third bones both run along -y from (5, 0, 0).
  const Capsoodle finger(Vector3d::Zero(), kX, kY, {5, 4, 3}, M_PI / 2, 0, Vector3d::Ones());
  RoundedRectangle plate;
  plate.setAxes({2, 0, 0}, {0, 1, 0});
  plate.radius = 1;
  const RadialPolygon<4> polygon = plate.toPolygon();
  // Length 12.5 over a bend of 2.5 gives an arc of radius 5 about the origin, starting at (5, 0,
  // 0) towards y.
  const Noodle noodle(5 * kX, kY, kX, 5 * 2.5, 2.5, 1);
  const BiCapsule thenar(Vector3d::Zero(), 10 * kX, 1, 4);

  struct Row {
    const char* name;
    const RadialSolid& solid;
    // The line through p along d, whose length need not be 1, and the expected nearest points on
    // the line and on the core.
    Vector3d p, d, line, core;
  };
  // Where a parallel line leaves many equally near pairs, the rows fix which is chosen: the start
  // of the capsule's axis, but the middle of the plate's edge. The polygon measures to its edges
  // even when the line passes through its inside, so x = 1.8 leads to the edge at x = 2. The last
  // row gets back p itself and the solid's start.
  for (const Row& row : {
           Row{"across", capsule, {4, 5, 2}, {0, 2, 0}, {4, 0, 2}, {4, 0, 0}},
           Row{"beyond the end", capsule, {14, 5, 0}, {0, 0, 2}, {14, 5, 0}, {10, 0, 0}},
           Row{"along the axis", capsule, {14, 5, 0}, {2, 0, 0}, {0, 5, 0}, {0, 0, 0}},
           Row{"second bone", finger, {9, -2, 3}, {1, 0, 0}, {5, -2, 3}, {5, -2, 0}},
           Row{"through the plate", plate, {1, 0.5, 9}, {0, 0, 1}, {1, 0.5, 0}, {1, 0.5, 0}},
           Row{"along an edge", plate, {9, 5, 0}, {1, 0, 0}, {0, 5, 0}, {0, 1, 0}},
           Row{"only the polygon's edges", polygon, {1.8, 0.5, 9}, {0, 0, 1}, {1.8, 0.5, 0}, {2, 0.5, 0}},
           Row{"through the arc", noodle, {0, 5, 9}, {0, 0, 1}, {0, 5, 0}, {0, 5, 0}},
           Row{"no lines", thenar, {3, 4, 5}, {0, 0, 1}, {3, 4, 5}, {0, 0, 0}},
       }) {
    const RadialSolid::LinePoints points = row.solid.closestPoint(row.p, row.d);
    EXPECT_LT((points.line - row.line).norm(), 1e-9) << row.name << ": " << points.line.transpose();
    EXPECT_LT((points.core - row.core).norm(), 1e-9) << row.name << ": " << points.core.transpose();
  }
  EXPECT_FALSE(capsule.intersectsLine({4, 1, 0}, kZ)) << "only touches";
  EXPECT_TRUE(capsule.intersectsLine({4, 0.99, 0}, kZ));

  const auto distance = [](const Capsule& a, const Capsule& b) {
    return std::sqrt(squaredAxisDistance(a, b));
  };
  // The second axis runs from (4, -1, 3) to (4, 4, 3) and crosses over the first at a height of 3;
  // the radii do not count.
  EXPECT_NEAR(distance(capsule, {{4, -1, 3}, {0, 5, 0}, 1}), 3, 1e-9);
  // For parallel axes the usual equations for the nearest points have no single solution and a
  // zero divisor, so the result must be kept from becoming NaN or infinite.
  EXPECT_TRUE(std::isfinite(distance(capsule, {{4, 3, 0}, {5, 0, 0}, 1}))) << "parallel";
}

TEST(Solids, KnowTheirExtent) {
  const auto solids = everySolid();
  // Box and sphere are those of the core, without the radius around it: the capsule of length 10
  // ends at 0 and 10, not at -1 and 11.
  const auto expect = [&](int i, const Vector3d& low, const Vector3d& high, const Vector3d& center,
                          double radius) {
    const Eigen::AlignedBox3d box = solids[i].solid->boundingBox();
    const RadialSolid::Sphere sphere = solids[i].solid->boundingSphere();
    EXPECT_LT((box.min() - low).norm() + (box.max() - high).norm(), 1e-9) << solids[i].name;
    EXPECT_LT((sphere.center - center).norm(), 1e-9) << solids[i].name;
    EXPECT_NEAR(sphere.radius, radius, 1e-9) << solids[i].name;
  };
  expect(0, {0, 0, 0}, {10, 0, 0}, {5, 0, 0}, 5);
  expect(1, {0, 0, 0}, {13, 0, 0}, {5, 0, 0}, 5);
  // The sphere sits at the middle of the second bone and is wider than needed: the farthest point
  // of the core, its start, is only √29, about 5.4, away.
  expect(2, {0, -4, 0}, {5, 0, 0}, {5, -2, 0}, 7);
  expect(3, {-4, -2, 0}, {4, 2, 0}, {0, 0, 0}, std::sqrt(20));
  expect(4, {-4, -2, 0}, {4, 2, 0}, {0, 0, 0}, 1);
  expect(7, {-3, -3, 0}, {3, 3, 0}, {0, 0, 0}, 3);
}

TEST(Noodle, KeepsItsLengthWhenBent) {
  // A bend of 0 would need an infinite radius, so it is raised to 0.01.
  Noodle noodle(kX, kY, kX, 3, 0, 1);
  EXPECT_NEAR(noodle.bendAngle(), 0.01, 1e-9);
  // A negative bend is reported as a positive angle, with the centre on the opposite side. The
  // length stays 3, so the radius becomes 3 / (π / 2), about 1.91.
  noodle.setBend(-M_PI / 2);
  EXPECT_NEAR(noodle.bendAngle(), M_PI / 2, 1e-9);
  EXPECT_NEAR(noodle.arcLength(), 3, 1e-9);
  EXPECT_GT(noodle.center.x(), 1) << "it bends the other way";
}

TEST(Capsoodle, ReachesWithItsTip) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> place(-60, 60);
  const Capsoodle finger(Vector3d::Zero(), kX, kY, {40, 25, 18}, 0, 0, Vector3d::Ones());
  int reached = 0;
  for (int i = 0; i < 200; ++i) {
    const Vector3d target(place(random), place(random), place(random));
    // One target can have several solutions. Each is checked by building a finger with these
    // angles and looking where its tip ends up; the fourth number is not used here.
    for (const Eigen::Vector4d& angles : finger.reachAngles(target, kX, kY, kZ)) {
      const double bend = angles[0], pitch = angles[1], yaw = angles[2];
      // Yaw turns the finger from x towards z, then pitch tips it towards -y. Both directions
      // passed on stay perpendicular and of length 1.
      const Vector3d level = std::cos(yaw) * kX + std::sin(yaw) * kZ;
      const Capsoodle posed(Vector3d::Zero(), std::cos(pitch) * level - std::sin(pitch) * kY,
                            std::sin(pitch) * level + std::cos(pitch) * kY, {40, 25, 18}, bend, bend,
                            Vector3d::Ones());
      // Stretched out, the finger reaches 40 + 25 + 18 = 83. Targets outside the range are
      // skipped, since the tip cannot be expected to meet them; clamp returns a value inside it
      // unchanged, so the exact comparison holds.
      const double distance = std::clamp(target.norm(), 28.0, 83.0);
      if (target.norm() != distance) continue;
      ++reached;
      EXPECT_LT((posed.bones[2].end() - target).norm(), 1e-6)
          << target.transpose() << " by " << angles.transpose();
    }
  }
  // Keeps the loop from passing without having checked anything. More than 200 hits from 200
  // targets also means that some targets had more than one solution.
  EXPECT_GT(reached, 200);
}

TEST(Capsoodle, BlendsSurfacePointsWithAHint) {
  const Capsoodle finger(Vector3d::Zero(), kX, kY, {4, 4, 4}, 0, 0, {2, 1, 1});
  // The nearest core point is (2, 0, 0) on the first bone, whose radius is 2. A hint pointing away
  // leaves surfacePointFacing on the near side, while surfacePointToward goes 2 along the hint, to
  // y = -2 or z = 2.
  const Vector3d above(2, 5, 0);
  EXPECT_EQ(finger.nearestSurfacePoint(above).point, Vector3d(2, 2, 0));
  EXPECT_EQ(finger.surfacePointFacing(above, -kY).point, Vector3d(2, 2, 0));
  EXPECT_EQ(finger.surfacePointToward(above, -kY).point, Vector3d(2, -2, 0));
  EXPECT_EQ(finger.surfacePointToward(above, kZ).point, Vector3d(2, 0, 2));
  EXPECT_EQ(finger.nearestBone({4, 3, 0}), 0) << "of two equally near ones the first";
  // Three bones of 4 and the last radius of 1 put the far end of the surface at x = 13.
  EXPECT_EQ(finger.extentAlong({1, 0, 0}, kX), 13);
}

}  // namespace
