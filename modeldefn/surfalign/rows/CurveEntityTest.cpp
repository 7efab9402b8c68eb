/*
 * Tests entities where a plain search or evaluation is not enough: derivatives through a surface,
 * feet in space instead of the parameter plane, and runs of points whose nearest branch or end
 * changes.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/CurveEntity.h"

namespace surfalign::test {
namespace {

TEST(CurveEntity, DerivativesOnASurfaceMatchDifferences) {
  const OwnedSurface surface = surfaceLike(hill, 5);
  const OwnedCurve uv(nq_crv_bs(shapes::bezier(2, {{0.1, 0.1}, {0.9, 0.2}, {0.6, 0.9}}).release()));
  const zs_crvEntity entity = entityOf(uv, surface);
  double P[3], D1[3], D2[3];
  ASSERT_EQ(zs_crvEntity_eval(&entity, 0.4, 2, P, D1, D2), 0);
  const CurvePoint before = evaluate(entity, 0.4 - 1e-5), after = evaluate(entity, 0.4 + 1e-5);
  EXPECT_LT(distance(Vec(D1), (after.point - before.point) / 2e-5), 1e-6);
  EXPECT_LT(distance(Vec(D2), (after.derivative - before.derivative) / 2e-5), 1e-5);
  // Parameter 2 lies beyond the path's domain, and three derivatives are more than there are.
  EXPECT_EQ(zs_crvEntity_eval(&entity, 2, 0, P, nullptr, nullptr), -1);
  EXPECT_EQ(zs_crvEntity_eval(&entity, 0.4, 3, P, D1, D2), -1);
}

TEST(CurveEntity, RefinementFindsTheFootInSpace) {
  const OwnedSurface surface = surfaceLike(plane);
  const OwnedCurve diagonal = uvLine(0, 0, 1, 1);
  zs_crvEntity entity = entityOf(diagonal, surface);
  // On a plane of 100 by 80 the corner's foot is halfway along the diagonal in the parameter
  // plane, but at 10000 / 16400, about 0.61, in space.
  EXPECT_NEAR(project(entity, {100, 0, 3})->t, 0.5, 1e-9);
  entity.refineSteps = kRefineSteps;
  EXPECT_NEAR(project(entity, {100, 0, 3})->t, 1e4 / (1e4 + 6400), 1e-9);
}

TEST(CurveEntity, TrackerLeavesABranchThatIsNoLongerTheNearest) {
  const shapes::Spline hairpin = shapes::bezier(3, {{0, 0, 0}, {90, 0, 0}, {90, 9, 0}, {0, 9, 0}});
  FootTracker feet(entityOf(hairpin));
  // The distance to the nearer leg grows to 4.5 midway and shrinks again. Staying on the first leg
  // would give 9.
  for (double y : Interval{0, 9}.divide(18)) feet.follow({0, y, 0});
  EXPECT_NEAR(feet.largest(), 4.5, 1e-9);
}

TEST(CurveEntity, TrackerKeepsToTheNearerEndOfAStretchOfACircle) {
  const OwnedSpline circle = arc(50, 2 * kPi);
  FootTracker feet(entityOf(circle), {0, 0.8 * domainOf(circle).t1});
  // The arc back to the start is 50 * 0.01 = 0.5, while the stretch ends a fifth of a turn away.
  feet.follow({50 * std::cos(0.01), -50 * std::sin(0.01), 0});  // on the rest, beside the start
  EXPECT_NEAR(feet.largest(), 0.5, 1e-3);
}

}  // namespace
}  // namespace surfalign::test
