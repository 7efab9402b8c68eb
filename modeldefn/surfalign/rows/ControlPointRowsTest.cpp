/*
 * Checks the functions for rows of control points against one another and against the shapes they
 * come from, on small surfaces and curves made from formulas. Where an edge number matters, the
 * tests run over edges 0 to 3, since each edge has its own direction and its own side to count
 * depth from. Several of the functions work in place, so a test copies its surface or builds it
 * twice to have something to compare with.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"

namespace surfalign::test {
namespace {

TEST(ControlPointRows, RowsOfEveryEdgeAreThoseOfEdge0AfterTurning) {
  const OwnedSurface original = surfaceLike(hill);
  for (int edge = 0; edge < 4; ++edge) {
    const OwnedSurface turned(nq_srf_copy(original));
    zs_srf_map_edgeNo_to_edge0(edge, turned);
    const ControlNet net(turned);
    // After the turn the edge lies along u, so depth counts rows in v here, whichever way the edge
    // ran before.
    for (int depth = 0; depth < net.count(1); ++depth) {
      const auto row = controlPoints(OwnedSpline(zs_get_CV_row_from_srf(original, edge, depth)));
      ASSERT_EQ(int(row.size()), net.count(0));
      for (int k = 0; k < net.count(0); ++k)
        EXPECT_LT(distance(row[k], net.point(k, depth)), 1e-12);
    }
    EXPECT_FALSE(zs_get_CV_row_from_srf(original, edge, net.count(1)));
    zs_srf_undo_map_edgeNo_to_edge0(edge, turned);
    EXPECT_EQ(nq_compare(turned, original), 0) << edge;
  }
  EXPECT_FALSE(zs_get_CV_row_from_srf(original, 4, 0));
  EXPECT_FALSE(zs_get_CV_row_from_srf(nullptr, 0, 0));
}

TEST(ControlPointRows, ARefinedRowBringsItsKnotsAndMovesOnlyItself) {
  for (int edge = 0; edge < 4; ++edge) {
    const OwnedSurface surface = surfaceLike(hill), before = surfaceLike(hill);
    const OwnedSpline row(zs_get_CV_row_from_srf(surface, edge, 1));
    // Two more knots at 0.1 leave the curve as it is, so handing the row back must refine `before`
    // without moving its shape.
    nq_bs_add_knot(0.1, 2, row, NQ_tol_knot);
    zs_set_srf_CV_row_from_bs(before, row, edge, 1);
    EXPECT_LT(shapes::distance(before.get(), surface.get()), 1e-12);
    // The shift by (0, 3, 4) has length 5. By now `before` has the additional knots too, so the
    // two surfaces correspond point by point once `surface` has received the row.
    addPolynomial(row, {Vec(0, 3, 4)});
    zs_set_srf_CV_row_from_bs(surface, row, edge, 1);
    for (int depth : {0, 1, 2})
      EXPECT_NEAR(zs_srf_measure_CV_movment(surface, before, edge, depth), depth == 1 ? 5 : 0,
                  1e-12);
  }
}

TEST(ControlPointRows, AStretchOfAnEdgeBecomesEdge0) {
  const OwnedSurface surface = surfaceLike(hill), reference = cylinder(1, 1, 1);
  // The second stretch runs against the parameter, so its piece has to start at 1 and end at 0.4.
  for (int edge = 0; edge < 4; ++edge)
    for (const Interval stretch : {Interval{0.2, 0.7}, Interval{1, 0.4}}) {
      const OwnedSurface piece(
          zs_srf_edge_interval_to_edge_0(surface, reference, edge, stretch.t0, stretch.t1));
      double start[2], end[2];
      zs_srf_edge_uv_ends(surface, edge, stretch.t0, stretch.t1, start, end);
      EXPECT_LT(distance(at(piece, 0, 0), pointAt(surface, start[0], start[1])), 1e-12);
      EXPECT_LT(distance(at(piece, 1, 0), pointAt(surface, end[0], end[1])), 1e-12);
      EXPECT_EQ(domainOf(piece, 0).t1, domainOf(reference, 0).t1);
    }
  EXPECT_FALSE(zs_srf_edge_interval_to_edge_0(surface, reference, 0, 0.5, 0.5));
}

TEST(ControlPointRows, SumsNeedMatchingPointsAndZeroMeansOppositeThings) {
  const OwnedSurface a = surfaceLike(hill), small = surfaceLike(hill, 3, 1, 1);
  // This must do nothing for want of points; otherwise the difference taken next, with sign 0,
  // would not vanish.
  zs_srf_add_or_sub_srf(a, small, 1);
  zs_srf_add_or_sub_srf(a, surfaceLike(hill), 0);
  EXPECT_EQ(at(a, 0.3, 0.6), Vec());
  const OwnedSpline c = curveLike(wave, 3, 4);
  zs_bs_add_or_sub_bs(c, curveLike(wave, 3, 2), 1);
  zs_bs_add_or_sub_bs(c, curveLike(wave, 3, 4), 0);
  EXPECT_EQ(at(c, 1), 2 * wave(1));
}

TEST(ControlPointRows, DroppingWeightsKeepsThePoints) {
  // Without its weights the surface is no longer round, so the control points are compared and not
  // places on it.
  const OwnedSurface rational = cylinder(10, 2, 5), plain(zs_srf_drop_rational(rational));
  EXPECT_FALSE(plain->ratu);
  EXPECT_EQ(ControlNet(plain).points(), ControlNet(rational).points());
}

}  // namespace
}  // namespace surfalign::test
