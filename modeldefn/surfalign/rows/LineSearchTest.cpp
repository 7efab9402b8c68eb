/*
 * Runs the line searches on a flat surface and a half cylinder, where the answers follow from
 * plain geometry, and the vector helpers on one vector that passes through all three.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/LineSearch.h"

namespace surfalign::test {
namespace {

TEST(LineSearch, MeetsTheSurfaceOrItsNearestEdge) {
  const OwnedSurface surface = surfaceLike(plane);
  // The second line reaches z = 0 at (30, 20) only by going back 2.5 times along D. The last two
  // miss the surface and land on an edge and on a corner.
  const struct {
    double P[3], D[3], u, v;
  } cases[] = {{{30, 20, 5}, {0, 0, -1}, 0.3, 0.25},
               {{35, 20, 5}, {2, 0, 2}, 0.3, 0.25},  // behind the point
               {{130, 21, 5}, {0, 0, 7}, 1, 21.0 / 80},
               {{-9, -9, 5}, {0, 0, 1}, 0, 0}};
  for (const auto& c : cases) {
    double uv[2];
    ASSERT_EQ(zs_srf_project_pt_along_dir(c.P, c.D, surface, 1e-5, uv), 0);
    EXPECT_NEAR(uv[0], c.u, 1e-9);
    EXPECT_NEAR(uv[1], c.v, 1e-9);
  }
  const double P[3] = {0, 0, 5}, alongEdge[3] = {1, 0, 0};
  double uv[2];
  EXPECT_EQ(zs_srf_edge_closest_to_line(P, alongEdge, surface, 0, 0, 1, uv), 1);
}

// Seen from the line, the rim bends away faster than its tangent tells.
TEST(LineSearch, FindsTheNearestPlaceOfARoundRimThatTheLineMisses) {
  const OwnedSurface wall = cylinder(50, kPi, 20);
  // The line at y = -40 lies beyond the half circle, so the rim's end at angle 0 is nearest. In
  // the last case only the best sample's tangent is parallel to the line, not its neighbours', so
  // the search goes on.
  const struct {
    double P[3], D[3], angle;
  } cases[] = {{{300 * std::cos(1.1), 300 * std::sin(1.1), 5}, {0, 0, 3}, 1.1},
               {{-300, 40, 5}, {0, 0, 1}, std::atan2(40, -300)},
               {{300, -40, 5}, {0, 0, 1}, 0},
               {{0, 300, 0}, {1, 0, 0}, kPi / 2}};  // along the tangent there
  for (const auto& c : cases) {
    double uv[2];
    ASSERT_EQ(zs_srf_edge_closest_to_line(c.P, c.D, wall, 0, 0, kPi, uv), 0) << c.angle;
    const Vec nearest = 50 * Vec(std::cos(c.angle), std::sin(c.angle), 0);
    EXPECT_LT(distance(pointAt(wall, uv[0], uv[1]), nearest), 1e-6) << c.angle;
  }
}

TEST(LineSearch, PartsOfVectors) {
  const double A[3] = {1, 0, 0}, B[3] = {3, 0, 0};
  double V[3] = {2, 3, 4};
  zs_vec_scale_perp_part(V, B, 2, 3);
  EXPECT_EQ(Vec(V), Vec(2, 6, 8));
  zs_vec_flip_along_part(V, B, 3);
  EXPECT_EQ(Vec(V), Vec(-2, 6, 8));
  // V lies at -3 from A along x, so it moves by 8 to x = 6.
  zs_CV_set_arm_along_dir(A, B, V, 5, 3);
  EXPECT_EQ(Vec(V), Vec(6, 6, 8));
}

}  // namespace
}  // namespace surfalign::test
