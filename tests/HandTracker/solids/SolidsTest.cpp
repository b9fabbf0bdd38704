#include <gmock/gmock.h>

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

std::vector<Case> everySolid() {
  auto rectangle = std::make_shared<RoundedRectangle>();
  rectangle->radius = 1;
  rectangle->setAxes({4, 0, 0}, {0, 2, 0});
  const auto in_rectangle = [](double s, double t) -> Vector3d { return {8 * s - 4, 4 * t - 2, 0}; };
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
         const double tangent = std::acos(3 / 10.0);  // from the way back to the start, at the end's centre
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
  std::mt19937 random(7);
  std::uniform_real_distribution<double> place(-15, 15);
  const Matrix3d turn = Eigen::AngleAxisd(0.7, Vector3d(1, 2, 3).normalized()).toRotationMatrix();
  const Vector3d shift(3, -2, 1);

  for (const auto& [name, solid, core] : everySolid()) {
    solid->transform(turn, shift);
    std::vector<Vector3d> samples;
    for (int i = 0; i <= 200; ++i)
      for (int j = 0; j <= 200; ++j) samples.push_back(turn * core(i / 200.0, j / 200.0) + shift);

    for (int i = 0; i < 100; ++i) {
      // The samples of the one solid core that isn't flat lie in its plane z = 0, so the questions do, too.
      const Vector3d p = turn * Vector3d(place(random), place(random),
                                         name == std::string("bicapsule") ? 0 : place(random)) +
                         shift;
      double least = 1e9;
      for (const Vector3d& sample : samples) least = std::min(least, (p - sample).norm());
      if (least < 0.2) continue;  // perhaps inside the core
      EXPECT_NEAR(std::sqrt(solid->squaredDistanceToCore(p)), least, 0.02)
          << name << " from " << p.transpose();
      EXPECT_LE(std::sqrt(solid->squaredDistanceToCore(p)), least + 1e-9) << name;
      EXPECT_NEAR(solid->distanceToSurface(p), std::abs(least - 1), 0.02) << name;
    }
  }
}

}  // namespace
