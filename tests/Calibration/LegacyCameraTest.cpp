/*
 * Tests where a lens's radial terms stop being usable, and how well local approximations follow
 * its coordinate maps. The exact maps of one distorted lens are the reference for the affine and
 * quadratic versions.
 */
#include <gmock/gmock.h>

#include "Calibration/LegacyCameraTools.h"

namespace vesk {
namespace {

LegacyCamera distortedCamera() {
  LegacyCamera camera;
  camera.f = camera.extrinsicF = 250;
  camera.offset = {3, -2};
  camera.radial = {0.1F, 0.02F, 0, -0.15F, 0, 0.002F};
  camera.Prepare(0);
  camera.FitInverseSets();
  return camera;
}

TEST(RadialSet, EndsBeforeTheFirstPole) {
  // The last three terms form 1 - 1.75x + 0.875x^2 - 0.125x^3 = -(x - 1)(x - 2)(x - 4) / 8, and
  // the limit stays one percent below the first root.
  EXPECT_FLOAT_EQ(RadialLimit({0, 0, 0, -1.75F, 0.875F, -0.125F}), 0.99F);  // poles at 1, 2 and 4
  EXPECT_EQ(RadialLimit({0, 0, 0, -1, 0, 0}), std::numeric_limits<float>::max());
}

TEST(LegacyCameraTools, ApproximatesTheMapsNearAPoint) {
  const LegacyCamera camera = distortedCamera();
  const struct {
    AffineMap (*linearize)(const LegacyCamera&, const Point2&);
    Point2 (LegacyCamera::*map)(const Point2&) const;
    Point2 point;
    float step;
  } cases[] = {{LinearizePR, &LegacyCamera::MapPR, {90, -130}, 1},
               {LinearizePS, &LegacyCamera::MapPS, {90, -130}, 1},
               {LinearizeRP, &LegacyCamera::MapRP, {0.4F, -0.6F}, 0.004F},
               {LinearizeSP, &LegacyCamera::MapSP, {0.4F, -0.6F}, 0.004F}};
  for (const auto& c : cases) {
    const AffineMap near = c.linearize(camera, c.point);
    const Point2 image = (camera.*c.map)(c.point);
    for (const Point2& side : {Point2(0, 0), Point2(c.step, 0), Point2(0, c.step)}) {
      const Point2 moved = (camera.*c.map)(c.point + side);
      // A and b apply to the point itself, not to its distance from c.point. With side (0, 0)
      // nothing moves, so only 1e-4 of error is allowed.
      EXPECT_LE((near.A * (c.point + side) + near.b - moved).norm(), 0.02 * (moved - image).norm() + 1e-4)
          << &c - cases << " at " << side.transpose();
    }
  }

  const Point2 s(0.4F, -0.6F);
  const QuadraticMap curved = QuadraticSP(camera, s);
  const Point2 q = s + Point2(0.1F, 0.05F);
  const Point2 approximated = Point2(q.dot(curved.Hx * q), q.dot(curved.Hy * q)) + curved.A * q + curved.b;
  EXPECT_LT((approximated - camera.MapSP(q)).norm(), 0.1);
}

}  // namespace
}  // namespace vesk
