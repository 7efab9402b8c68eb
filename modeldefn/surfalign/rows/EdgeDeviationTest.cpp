/*
 * Places a slave at known gaps and angles beside a master and checks what the measurement reports.
 * The masters are a plane of 100 by 80 and a closed cylinder, so the expected values follow from
 * the slaves' formulas. Folded joints, near poles and seams have tests of their own, and the last
 * test covers the comparison of knots and weights.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/EdgeDeviation.h"

namespace surfalign::test {
namespace {

TEST(EdgeDeviation, GapAngleAndOverhang) {
  const OwnedSurface master = surfaceLike(plane);
  for (int edge = 0; edge < 4; ++edge) {
    // Across the edge it climbs 3 for every 4, so the sine is 3 / 5 = 0.6. Along it x runs from 20
    // to 70, which is the master's stretch from 0.7 to 0.2 taken backwards.
    const OwnedSurface slave = surfaceLike([](double u, double v) {
      return Vec(20 + 50 * u, 80 + 4 * v, 0.5 + 3 * v);  // above the master's edge 2, tilted
    });
    zs_srf_undo_map_edgeNo_to_edge0(edge, slave);
    double gap, angle;
    zs_srf_align_careful_fit_check(master, slave, edge, 1, 2, nullptr, 0.7, 0.2, nullptr, &gap,
                                   &angle);
    EXPECT_NEAR(gap, 0.5, 1e-7);
    EXPECT_NEAR(angle, 0.6, 1e-9);
    // The contact curve ends at x = 60 and the edge at 70, so the overhang of 10 joins the height
    // of 0.5. The stretch passed along with it must have no effect.
    OwnedCurve contact = uvLine(0.2, 1, 0.6, 1);
    zs_srf_align_careful_fit_check(master, slave, edge, 0, 2, nullptr, 0.7, 0.2, contact.address(),
                                   &gap, &angle);
    EXPECT_NEAR(gap, std::hypot(10, 0.5), 1e-7);
    EXPECT_EQ(angle, 0);
  }
}

TEST(EdgeDeviation, ASlaveThatTurnsOverIsNotTangent) {
  const OwnedSurface master = surfaceLike(plane);
  // Its v direction shrinks from 10 to 0 at u = 0.5 and then points back over the master. Both lie
  // in one plane, so only the count of opposite normals can show the fold.
  const OwnedSurface slave = surfaceLike(
      [](double u, double v) { return Vec(100 * u, 80 + v * (10 - 20 * u), 0); }, 1, 1, 1);
  double gap, angle;
  zs_srf_align_careful_fit_check(master, slave, 0, 1, 2, nullptr, 0, 1, nullptr, &gap, &angle);
  EXPECT_EQ(angle, 1);
}

TEST(EdgeDeviation, APoleButForRounding) {
  const OwnedSurface master = surfaceLike(plane);
  // At u = 0 nothing but the rise of 1e-5 is left across the edge. Taken as a direction it would
  // stand at a right angle to the master.
  const OwnedSurface slave = surfaceLike(
      [](double u, double v) { return Vec(100 * u, 80 + 30 * u * v, 1e-5 * v * (1 - u)); });
  double gap, angle;
  zs_srf_align_careful_fit_check(master, slave, 0, 1, 2, nullptr, 0, 1, nullptr, &gap, &angle);
  EXPECT_LT(angle, 0.01);
}

TEST(EdgeDeviation, EdgesFromTheSeamOfTheMaster) {
  const OwnedSurface master = copyOnUnitSquare(cylinder(50, 2 * kPi, 40));
  const OwnedSurface slave = copyOnUnitSquare(cylinder(50.01, kPi, 40));
  const double origin[3] = {}, z[3] = {0, 0, 1};
  constexpr double kBeyond = 1e-6;
  // The slave's start lies just before the master's seam, so the foot of its first point is across
  // the seam from the path. The paths run both towards the seam and away from it.
  nq_rotate(slave, origin, z, -kBeyond);  // the end lies across the seam
  for (double seam : {0, 1}) {
    for (auto [from, to] : {std::pair(seam, 0.5), {0.5, seam}}) {
      SCOPED_TRACE(testing::Message() << from << " to " << to);
      double gap, angle;
      zs_srf_align_careful_fit_check(master, slave, 0, 1, 0, uvLine(from, 0, to, 0), 0, 1, nullptr,
                                     &gap, &angle);
      EXPECT_NEAR(gap, 0.01, 1e-6);
      EXPECT_LT(angle, 1e-6);
    }
    // Together with the first turn this makes 180 degrees and kBeyond, so now the slave's other
    // end lies just past the seam, on the half from 0.5 to 1.
    nq_rotate(slave, origin, z, 180 + 2 * kBeyond);
  }
}

TEST(EdgeDeviation, CommonStructureNeedsKnotsAndPlainWeightsOnBoth) {
  // The span counts differ in u, 4 against 5, and agree in v. Edge 0 runs along u and edge 1 along
  // v.
  const OwnedSurface a = surfaceLike(hill, 3, 4, 3), b = surfaceLike(plane, 3, 5, 3);
  EXPECT_EQ(zs_align_srf_edge_common_structure(a, b, 0), 0);
  EXPECT_EQ(zs_align_srf_edge_common_structure(a, b, 1), 1);
  EXPECT_EQ(zs_align_srf_edge_common_structure(a, a, 4), 0);
  // The weights vary around the arc, which is edge 0, but not along the straight edge 3.
  const OwnedSurface round = cylinder(10, 1, 5), plain(zs_srf_drop_rational(round));
  EXPECT_EQ(zs_align_srf_edge_common_structure(plain, round, 0), 0);
  EXPECT_EQ(zs_align_srf_edge_common_structure(plain, round, 3), 1);
}

}  // namespace
}  // namespace surfalign::test
