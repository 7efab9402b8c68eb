/*
 * Checks on cone patches that poles are found, that projection follows edits and limits, and that
 * fitting leaves its source alone. The cones differ in their top radius: one nearly closes to a
 * point, one is a cylinder and one is cut off. An empty surface closes the series, as the case in
 * which validity, projection and fitting must all say no.
 */
#include <gtest/gtest.h>

#include "krLinear/operations.h"
#include "modelbase/entity/TestEntities.h"
#include "modeldefn/curves/TestCurves.h"
#include "modeldefn/fit/point_projector.h"

namespace krModelDefn {
namespace {

using krLinear::Normal;
using krLinear::Point2;

TEST(b_spline_surface, FindsPolesAndTurnsOnlyItsNormal) {
  const auto cone = conePatch(5, 1e-8);
  EXPECT_EQ(cone->isSingular(0, 1, 1e-9), b_spline_surface::kGreatestV);
  EXPECT_EQ(cone->isSingular(0, 0, 1e-9), 0);
  // A corner: kLeastU, 1, and kGreatestV, 8, together.
  EXPECT_EQ(cone->onDomainEdge(0, 1, 1e-9), 9);
  const Normal outward = cone->evalNormal(0, 0.5);
  // At right angles to a side that goes 5 inward over a height of 10: 2 * -5 + 1 * 10 = 0.
  EXPECT_TRUE(equivalent(outward, Normal(2, 0, 1), 1e-7));
  cone->setOrientation(false);
  EXPECT_EQ(cone->evalNormal(0, 0.5), -outward);
}

TEST(b_spline_surface, ProjectionFollowsAReplacementAndHeedsTheLimit) {
  const auto cone = conePatch(5, 5);
  const auto projector = createSurfacePointProjector(cone.get());
  double u, v;
  ASSERT_TRUE(projector->project({0, 7, 4}, u, v, 8.5, 0));
  // Exact equality works because projectWithin moves a result near a knot onto it.
  EXPECT_EQ(u, 9);
  projector->setMaxDistance(1);
  // The point is 7 from the axis and so 2 from the cylinder of radius 5, beyond the limit of 1.
  EXPECT_FALSE(projector->project({0, 7, 4}, u, v));
  reparameterise(cone.get(), 0, 360, 0, 10);
  // Finds the point again: the projector's limit doesn't stick to the shared tree.
  ASSERT_TRUE(cone->project({0, 7, 4}, u, v));
  EXPECT_LT(distance(Point2(u, v), Point2(90, 4)), 1e-9);
}

TEST(b_spline_surface, FitsACopyOrNothing) {
  const auto cone = conePatch(5, 2);
  const std::string before = listingOf(*cone);
  const auto table = tableWithTolerance(0.01);
  surface_fitter fitter(table.get());
  fitter.setUDegree(1);
  EXPECT_FALSE(fitter.fitSurface(cone.get()));
  EXPECT_EQ(fitter.getUDegree(), 1);
  fitter.setUDegree(-1);
  fitter.setVDegree(3);
  ASSERT_TRUE(fitter.fitSurface(cone.get()));
  EXPECT_EQ(std::pair(fitter.getSurface(0)->getUDegree(), fitter.getSurface(0)->getVDegree()),
            std::pair(2, 3));
  // Raising the degree must not move the surface.
  EXPECT_LT(distance(fitter.getSurface(0)->evalPoint(1.3, 0.7), cone->evalPoint(1.3, 0.7)), 1e-12);
  EXPECT_EQ(listingOf(*cone), before);
  table->setAllowRationalSurfaces(false);
  EXPECT_FALSE(fitter.fitSurface(cone.get()));

  const auto empty = create_b_spline_surface({}, GeneralSurface, false);
  double u, v;
  EXPECT_FALSE(empty->valid(nullptr) || empty->project({}, u, v) || fitter.fitSurface(empty.get()));
}

}  // namespace
}  // namespace krModelDefn
