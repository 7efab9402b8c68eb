/*
 * Lifts a plane by 8 at its edge and checks the height of each row in one column, and the reported
 * move, for several blend settings.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/RowBlend.h"

namespace surfalign::test {
namespace {

TEST(RowBlend, RowsBehindTheAlignedOnesFollow) {
  // Continuity 1 aligns rows 0 and 1 of six, so at most 4 can follow. Keeping 3 leaves one
  // follower, which at power 2 rises by (1 - 1/2)^2 * 8 = 2.
  const struct {
    int on, rows, keep;
    double power;
    std::vector<double> heights;
    double move;
  } cases[] = {{0, 3, 0, 1, {8, 8, 0, 0, 0, 0}, 8},
               {1, 3, 0, 1, {8, 8, 6, 4, 2, 0}, 6},
               {1, 9, 0, 0, {8, 8, 8, 8, 8, 8}, 8},
               {1, 0, 3, 2, {8, 8, 2, 0, 0, 0}, 2}};
  for (const auto& c : cases) {
    const OwnedSurface surface = surfaceLike(plane);
    const OwnedSurface aligned =
        surfaceLike([](double u, double v) { return plane(u, v) + Vec(0, 0, 8); });
    nq_srf_add_knu(0.3, 2, aligned, NQ_tol_knot);  // each has knots that the other lacks
    nq_srf_add_knu(0.6, 1, surface, NQ_tol_knot);
    // The lift is along z, at right angles to this direction, so it counts in full.
    const double x[3] = {1, 0, 0};
    double move;
    zs_align_update_CVs_then_blend(surface, aligned, c.on, c.rows, c.keep, c.power, 1, 1, x, &move);
    EXPECT_NEAR(move, c.move, 1e-12);
    for (int j = 0; j < 6; ++j) EXPECT_NEAR(ControlNet(surface).point(4, j).z, c.heights[j], 1e-12);
  }
}

}  // namespace
}  // namespace surfalign::test
