/*
 * Checks that the sine between directions stays exact for tiny angles, and that a point past the
 * seam of a closed surface is found again.
 */
#include <gtest/gtest.h>

#include "modeldefn/nqvalues/Geometry.h"

namespace nqv {
namespace {

TEST(Geometry, SinesOfTinyAnglesAreExact) {
  for (double angle : {1e-2, 1e-9, 1e-15})
    for (double sign : {1, -1}) {
      // At 1e-9 the cosine rounds to 1, so only the sine still carries the angle. The negated
      // vector must give the same positive sine.
      const Vec turned = sign * Vec(std::cos(angle), std::sin(angle), 0);
      EXPECT_DOUBLE_EQ(sineBetween(Vec::xAxis, turned), std::sin(angle));
      EXPECT_DOUBLE_EQ(sineOrUpright(Vec::xAxis, turned), std::sin(angle));
    }
  // A zero vector has no direction, and counts as upright: sine 1.
  EXPECT_EQ(sineOrUpright(Vec::xAxis, Vec()), 1);
}

TEST(Geometry, AClosedSurfaceGoesRoundBeyondItsSeam) {
  const OwnedSurface ball(nq_srf_sph(Triple({1, 2, 3}), 5, nullptr));
  const int round = ball->formu > 0 ? 0 : 1;
  Vec place(domainOf(ball, 0).at(0.3), domainOf(ball, 1).at(0.3), 0);
  const SurfacePoint inside = *evalSurface(ball, Triple(place), 2);
  place[round] += domainOf(ball, round).length();
  const SurfacePoint beyond = evaluate(ball, place.x, place.y, 2);
  EXPECT_LT(distance(beyond.P, inside.P), 1e-12);
  EXPECT_LT(distance(beyond.Suv, inside.Suv), 1e-12);
  // Radius 5 gives curvature 1/5 = 0.2; its sign depends on the normal's side.
  EXPECT_NEAR(std::abs(*beyond.normalCurvature(beyond.Su, beyond.P)), 0.2, 1e-12);
}

}  // namespace
}  // namespace nqv
