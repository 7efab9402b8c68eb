#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/EdgeDeviation.h"

namespace surfalign::test {
namespace {

TEST(EdgeDeviation, GapAngleAndOverhang) {
  const OwnedSurface master = surfaceLike(plane);
  for (int edge = 0; edge < 4; ++edge) {
    const OwnedSurface slave = surfaceLike([](double u, double v) {
      return Vec(20 + 50 * u, 80 + 4 * v, 0.5 + 3 * v);  // above the master's edge 2, tilted
    });
    zs_srf_undo_map_edgeNo_to_edge0(edge, slave);
    double gap, angle;
    zs_srf_align_careful_fit_check(master, slave, edge, 1, 2, nullptr, 0.7, 0.2, nullptr, &gap,
                                   &angle);
    EXPECT_NEAR(gap, 0.5, 1e-7);
    EXPECT_NEAR(angle, 0.6, 1e-9);
    OwnedCurve contact = uvLine(0.2, 1, 0.6, 1);
    zs_srf_align_careful_fit_check(master, slave, edge, 0, 2, nullptr, 0.7, 0.2, contact.address(),
                                   &gap, &angle);
    EXPECT_NEAR(gap, std::hypot(10, 0.5), 1e-7);
    EXPECT_EQ(angle, 0);
  }
}

TEST(EdgeDeviation, CommonStructureNeedsKnotsAndPlainWeightsOnBoth) {
  const OwnedSurface a = surfaceLike(hill, 3, 4, 3), b = surfaceLike(plane, 3, 5, 3);
  EXPECT_EQ(zs_align_srf_edge_common_structure(a, b, 0), 0);
  EXPECT_EQ(zs_align_srf_edge_common_structure(a, b, 1), 1);
  EXPECT_EQ(zs_align_srf_edge_common_structure(a, a, 4), 0);
  const OwnedSurface round = cylinder(10, 1, 5), plain(zs_srf_drop_rational(round));
  EXPECT_EQ(zs_align_srf_edge_common_structure(plain, round, 0), 0);
  EXPECT_EQ(zs_align_srf_edge_common_structure(plain, round, 3), 1);
}

}  // namespace
}  // namespace surfalign::test
