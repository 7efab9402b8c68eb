/*
 * Checks that transported curves and surface edges reach their targets, that shapes are kept where
 * possible, and that nearly closed shapes or targets are refused by the method that keeps the
 * shape.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/Transport.h"

namespace surfalign::test {
namespace {

TEST(Transport, CurvesLandOnBothPoints) {
  const OwnedSpline half = arc(5, kPi);  // from (5, 0, 0) to (-5, 0, 0)
  const double A[3] = {1, 2, 3};
  // The half circle's chord points along -x. The first target needs a quarter turn and doubles the
  // size; the second is about 3 degrees off, so the curve is sheared and no longer an exact
  // circle. The third would reverse the chord, and the last coincides with A.
  const struct {
    double B[3];
    bool rigid, exact;
  } cases[] = {{{1, 22, 3}, true, true},
               {{-19, 3, 3}, true, false},
               {{21, 2, 3}, false, false},
               {{1, 2, 3}, false, false}};
  for (const auto& c : cases) {
    EXPECT_EQ(bool(OwnedSpline(zs_transport_bs_to_end_pts(half, A, c.B, 0))), c.rigid);
    const OwnedSpline moved(transportToEnds(half, A, c.B));
    EXPECT_LT(distance(at(moved, 0), Vec(A)) + distance(at(moved, 1), Vec(c.B)), 1e-12);
    if (c.exact) {
      // The chord grows from 10 to 20, so the radius becomes 10 around the middle of A and B.
      EXPECT_NEAR(distance(at(moved, 0.3), mix(Vec(A), Vec(c.B), 0.5)), 10, 1e-12);
    }
  }
}

TEST(Transport, SurfacesFollowTheirEdge) {
  const OwnedSurface surface = surfaceLike(hill), target = surfaceLike(plane);
  const OwnedCurve line = uvLine(0.1, 0.1, 0.2, 0.9);
  const Vec A = plane(0.1, 0.1), B = plane(0.2, 0.9);
  for (int method : {0, 1}) {
    const OwnedSurface moved(zs_transport_srf_edge0_to_pcrv(surface, line, target, method));
    EXPECT_LT(distance(at(moved, 0, 0), A) + distance(at(moved, 1, 0), B), 1e-11);
    if (method == 0) continue;
    // The blend depends on u alone, so the fraction is 0.3 although the point is at v = 0.8.
    const Vec move = mix(A - hill(0, 0), B - hill(1, 0), 0.3);
    EXPECT_LT(distance(at(moved, 0.3, 0.8), at(surface, 0.3, 0.8) + move), 1e-11);
  }
}

// Ends that coincide but for rounding would shrink the shape to a point, and turn it anywhere.
TEST(Transport, TheGapOfAClosedEdgeIsNoDirection) {
  const OwnedSpline ring = arc(5, 2 * kPi);
  const double A[3] = {1, 2, 3}, B[3] = {1, 2 + 1e-7, 3};
  EXPECT_FALSE(OwnedSpline(zs_transport_bs_to_end_pts(ring, A, B, 0)));
  // The displacement is almost the same at both ends, so the ring keeps its size and its middle is
  // a diameter of 10 from A.
  EXPECT_NEAR(distance(at(OwnedSpline(transportToEnds(ring, A, B)), 0.5), Vec(A)), 10, 1e-6);

  const OwnedSurface hills = surfaceLike(hill), target = cylinder(5, 2 * kPi, 9);
  // The line runs once round the cylinder and stops just short of its start: a long way with a
  // tiny gap.
  const double end = domainOf(target, 0).t1;
  EXPECT_FALSE(OwnedSurface(
      zs_transport_srf_edge0_to_pcrv(hills, uvLine(0, 1, end * (1 - 1e-8), 1), target, 0)));
}

}  // namespace
}  // namespace surfalign::test
