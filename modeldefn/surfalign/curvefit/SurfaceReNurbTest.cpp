/*
 * Rebuilds surfaces through both ways, the exact one and the pulling, and compares the results
 * with the old surface or with places worked out by hand. One helper makes the calls and checks
 * that a result comes with code 0 and none with -1.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/curvefit/SurfaceReNurb.h"

namespace surfalign::test {
namespace {

// Only the modes in u vary; v keeps its sides, takes its knots from the surface and has three
// spans.
OwnedSurface rebuilt(const nq_surface* surface, int matchV0, int matchV1, int knots, int degree,
                     int spans, const nq_spline* refV0 = nullptr) {
  OwnedSurface result;
  const int code =
      zs_srf_reNURB(surface, matchV0, matchV1, 0, 0, knots, degree, spans, kKnotsOfSurface, degree,
                    3, refV0, nullptr, nullptr, nullptr, 1e-4, 0, result.address());
  EXPECT_EQ(code, result ? 0 : -1);
  return result;
}

TEST(SurfaceReNurb, ExactOnFinerKnotsAndCloseOnOthers) {
  const OwnedSurface surface = surfaceLike(hill), round = cylinder(100, kPi / 2, 40);
  EXPECT_LT(shapes::distance(surface.get(), rebuilt(surface, 1, 1, kKnotsOfSurface, 3, 8).get()),
            1e-12);
  // The modes 0 and 2 differ, so this goes through the pulling, although neither side is shifted.
  const OwnedSurface result = rebuilt(round, 0, 2, kEqualKnots, 5, 6);
  EXPECT_EQ(domainOf(result, 1).t1, 40);
  EXPECT_LT(gap(result, round), 1e-3);
}

TEST(SurfaceReNurb, SidesFollowTheirReference) {
  const OwnedSurface surface = surfaceLike(plane);
  const OwnedSpline reference = curveLike([](double t) { return Vec(0, t + t * t, 0); }, 3, 2);
  // The reference runs from y = 0 to 2 and is at 0.4 + 0.16 = 0.56 for t = 0.4, a share of 0.28.
  // On a plane 100 wide that is x = 28 instead of 40.
  const double x = 100 * at(reference, 0.4).y / 2;
  for (int top : {kSideAsItIs, kSideLikeOpposite}) {
    const OwnedSurface result =
        rebuilt(surface, kSideLikeReference, top, kKnotsOfFirstReference, 3, 4, reference);
    EXPECT_NEAR(at(result, 0.4, 0).x, x, 1e-4);
    EXPECT_NEAR(at(result, 0.4, 1).x, top == kSideAsItIs ? 40 : x, 1e-4);
  }
  // The three refusals are a match without its reference, a knot source whose reference is null,
  // and a mode past the last one.
  EXPECT_FALSE(rebuilt(surface, kSideLikeReference, 0, kEqualKnots, 3, 4));
  EXPECT_FALSE(rebuilt(surface, 0, 0, kKnotsOfSecondReference, 3, 4, reference));
  EXPECT_FALSE(rebuilt(surface, 4, 0, kEqualKnots, 3, 4));
}

}  // namespace
}  // namespace surfalign::test
