/*
 * Fits fillets and measures the results against the tolerances, then checks the repair of joints
 * and the joining of pieces on small splines made by hand. The rolled cases go through the whole
 * fit: a corner is rolled, the fillet is measured against its sides, and its surfaces are scanned
 * for kinks at their inner knots. The made-up cases need no rolling, so their expected control
 * points can be worked out on paper. Repairs and joins change their splines in place, so the order
 * of checks on one spline matters.
 */
#include <cstdlib>

#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/fit/BezierSpans.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/fit/JoinPieces.h"
#include "modeldefn/fillet/fit/JointRepair.h"
#include "modeldefn/fillet/fit/SectionSpline.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "nq/nq_curve.h"

namespace msf::test {
namespace {

// The largest sine between the normals on both sides of a knot.
double worstKink(const nq_surface* srf) {
  double worst = 0;
  const std::vector<double> knots = distinctKnotsInU(srf);
  // The outermost knots are left out, as the surface has only one side there. A surface of one
  // span therefore gives 0.
  for (size_t i = 1; i + 1 < knots.size(); ++i)
    for (double v : {0.1, 0.3, 0.5, 0.7, 0.9}) {
      Triple before, behind;
      nq_eval2_normal(knots[i], v, srf, 2, before);
      nq_eval2_normal(knots[i], v, srf, 1, behind);
      worst = std::max(worst, sineBetween(Vector(before.xyz), Vector(behind.xyz)));
    }
  return worst;
}

TEST(BezierSpans, MeetTheSidesAndEachOther) {
  const LeakWatch watch;
  const double centralK[] = {0.5, 0.5};
  const struct {
    int type, degree, mode;
  } cases[] = {{0, 3, 0}, {0, 2, 0}, {2, 5, 0}, {2, 7, 0}, {0, 5, 3}, {0, 3, 2}, {0, 3, 1}};
  for (const auto& [type, degree, mode] : cases) {
    SCOPED_TRACE(testing::Message() << type << " " << degree << " " << mode);
    Corner c = curvedCorner();
    RollingInput in = c.input(2);
    in.shape = {type, centralK};
    in.fit = {mode, 2, 0.1, 10, 100, degree, 1, 1};
    ASSERT_EQ(c.roll(in), 1);
    const FilletMeasure m = measure(c.header.get(), 2);
    EXPECT_LT(m.gap(), 1.2 * kTol);
    EXPECT_LT(m.sine(), 1.2 * kAngleTol);
    // Curvature is held to a limit for type 2 only; the other cases have to meet positions and
    // normals.
    EXPECT_TRUE(type != 2 || std::max(m.sides[0].curvature, m.sides[1].curvature) < 0.01);
    for (const nq_surface* srf : surfacesOf(c.header->filSrf)) {
      // Neighbouring spans share the row of control points at their knot: degree 3 with 5 distinct
      // knots has 4 spans and 4 * 3 + 1 = 13 rows.
      EXPECT_EQ(srf->nsu, (nq_n_spu_in_srf(srf) - 1) * degree + 1);
      // A quadratic span has a single inner row, which cannot serve the tangents at both of its
      // ends, so degree 2 is excused.
      EXPECT_TRUE(degree < 3 || worstKink(srf) < 1.1 * kAngleTol) << worstKink(srf);
    }
  }
}

TEST(BezierSpans, ASpanWithFewSectionsPassesThroughThem) {
  Corner c = curvedCorner();
  ASSERT_EQ(c.roll(c.input(2)), 1);
  dropSurfaces(c.header.get());
  // With half as many spans as sections, a span sees about three sections, fewer than the six
  // control points of degree 5.
  const int spans = c.header->xsections->count / 2;
  ASSERT_EQ(fitSurfaces(c.header.get(), {kSplitEvenly, spans, 0, 1, 0, 5, 1, 99}, true, nullptr),
            1);
  EXPECT_LT(measure(c.header.get(), 2).gap(), kTol);
}

// Bezier spans of straight sections that start at the points and run along y.
Spline strip(int degree, const std::vector<Vector>& row) {
  // The row must hold a multiple of `degree` points and one more: 7 points of degree 3 make 2
  // spans. The 6 numbers of a node are two points.
  Spline S(nq_bld_bs(6, nullptr, nullptr, 0, degree, int(row.size() - 1) / degree, 0));
  nq_bs_Bez_spans(S);
  nq_cnd* node = S->first;
  for (const Vector& P : row) {
    store(P, node->crd);
    store(P + Vector(0, 1, 0), node->crd + 3);
    node = node->next;
  }
  return S;
}

OwnedHeader wallHeader() {
  OwnedHeader header = newHeader();
  header->fillet_kind = kRailWall;
  return header;
}

TEST(JointRepair, EvensOutTangentsAndFromDegreeFiveCurvatures) {
  const OwnedHeader header = wallHeader();
  const Spline kinked =
      strip(3, {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 1}, {5, 0, 2}, {6, 0, 3}});
  EXPECT_EQ(zs_msf_fit_repair_joints(0, 0.1, header.get(), kinked), 0);
  EXPECT_EQ(zs_msf_fit_repair_joints(2, 0.1, header.get(), kinked), 1);
  // The joint at x = 3 has the legs (1, 0, 0) and (1, 0, 1). Their mean is (1, 0, 0.5), and the
  // point before the joint lies that far back, at (2, 0, -0.5). The next call finds nothing left
  // to do.
  EXPECT_TRUE(near(Vector(kinked->first->next->next->crd), {2, 0, -0.5}));
  EXPECT_EQ(zs_msf_fit_repair_joints(2, 0.1, header.get(), kinked), 0);

  std::vector<Vector> row;
  // The joint is point 5 and the first raised point is 7, so both legs at the joint are (1, 0, 0).
  // Only the second difference jumps, from 0 to 0.001, which mode 1 doesn't look at.
  for (int i = 0; i <= 10; ++i) row.emplace_back(i, 0, i > 6 ? 0.001 : 0);
  const Spline bent = strip(5, row);
  EXPECT_EQ(zs_msf_fit_repair_joints(1, 0.1, header.get(), bent), 0);
  // The variable has to act at the time of the call, as the same spline is left alone with it and
  // repaired without it. It belongs to the whole process, so it is removed again before the next
  // check.
  setenv("VINDO_G2_INFINITY_TOL", "100.5", 1);
  EXPECT_EQ(zs_msf_fit_repair_joints(2, 0.1, header.get(), bent), 0);
  unsetenv("VINDO_G2_INFINITY_TOL");
  EXPECT_EQ(zs_msf_fit_repair_joints(2, 0.1, header.get(), bent), 1);
  EXPECT_EQ(zs_msf_fit_repair_joints(2, 1e-9, header.get(), bent), 0);
}

// Sections that reach from y = 0 to 3 `width`, for x from x0 on; they rise from z0 to z1.
Spline piece(double x0, double z0, double z1, double width = 1) {
  Spline S(nq_Bez_get(2, 0, 0, 12));
  // The parameter equals x, so a piece from 0 and one from 2 follow each other without a break.
  nq_bs_chv_ln(S, x0, x0 + 2);
  int i = 0;
  for (nq_cnd* node = S->first; node; node = node->next, ++i)
    for (int k = 0; k < 4; ++k)
      store({x0 + i, width * k, Interval{z0, z1}.at(i / 2.0)}, node->crd + 3 * k);
  return S;
}

TEST(JoinPieces, SmoothsAKinkByAFewTolerancesAtMost) {
  const OwnedHeader header = newHeader(kFreeRails, 0);
  const struct {
    int mode;
    double rise, joint;
  } cases[] = {{1, 0.004, 0.001}, {1, 0.1, 0.005}, {0, 0.1, 0}, {1, 1e-4, 0}};
  for (const auto& c : cases) {
    const Spline A = piece(0, 0, 0), B = piece(2, 0, c.rise);
    zs_msf_join_fit_pieces(c.mode, header.get(), 0, A, B);
    EXPECT_TRUE(near(Vector(B->first->crd), {2, 0, c.joint}, 2e-4)) << c.rise;
    EXPECT_TRUE(near(Vector(B->first->crd), Vector(nq_cnd_bs_right(A)->crd)));
  }
}

TEST(JoinPieces, SmoothingKeepsANarrowFilletOnItsSides) {
  const OwnedHeader header = newHeader(kFreeRails, 0);
  const Surface floor = plane();
  nq_ob* const srfs[] = {floor};
  const int flips[] = {0};
  addSideSurfaces(header.get(), 0, {1, srfs, flips});
  zs_msf_multiSrf_srf* entry = header->multiSrf[0]->first;
  const double uv[] = {2, 0}, points[12] = {};
  for (double u : {1.0, 2.0})
    zs_msf_add_xsection(
        header.get(), zs_msf_new_xsection(u, 1, 3, entry, entry, uv, uv, nullptr, points), nullptr);
  const double width = 0.05;
  const Spline A = piece(0, 0, 0, width), B = piece(2, 0, 0.1, width);
  zs_msf_join_fit_pieces(1, header.get(), 1, A, B);
  const double foot = B->first->crd[2], tip = B->first->crd[5];
  EXPECT_GT(foot, 0);
  EXPECT_LT(foot, header->dist_tol);
  // The second control point is `width` from the foot, so the difference in height over `width` is
  // the tilt against the floor. On so narrow a section, a shift far below the distance tolerance
  // can already break the angle.
  EXPECT_LT(std::abs(tip - foot), 1.1 * header->angle_tol * width);
}

}  // namespace
}  // namespace msf::test
